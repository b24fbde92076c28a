/*
 * Exercises the telemetry repository against canned replies: usage reports, usage views, audit
 * exports, bug evidence and bug reports. Each fixture is one valid reply or request, and a refusal
 * case changes a single aspect of it, so the expected message points at that change. The fixtures
 * therefore have to stay consistent in themselves, with totals, days, paths and ids agreeing. Edge
 * calls are added to the table transport only in the tests that need them.
 */
import { expect, test } from 'vitest';
import { uuid } from '../support/testing/uuid.ts';
import { TelemetryRepository } from './telemetry.ts';
import { ORGANIZATION, OWNER } from './testing/rows.ts';
import { TableTransport } from './testing/transports.ts';

/**
 * Has the form of a SHA-256 in hex, but is not computed from any content in these tests.
 */
const HASH = 'a'.repeat(64);
const ENTITY = '00000000-0000-1000-8000-000000000001';
/**
 * Spans 24 hours from noon to noon and so touches two calendar days, which is why a valid report
 * needs two daily entries.
 */
const range = { from: '2025-03-01T12:00:00.000Z', to: '2025-03-02T12:00:00.000Z' };
/**
 * Called without replies, it serves the cases that must fail on their arguments alone.
 */
const answering = (...replies: unknown[]) => new TelemetryRepository(new TableTransport(...replies));

const day = (date: string) => ({ date, totalTokens: 1, finalCostUsd: '0.5' });
/**
 * The figures agree: 3 runs at 1 each make 3, and the breakdown adds 1 for input and 2 for output
 * to the same 3. Changes are spread last, so they win over the defaults.
 */
const cost = (changes: object = {}) => ({
  modelId: ENTITY,
  displayName: 'Taster',
  providerName: 'Provider',
  providerKey: 'provider',
  runs: 3,
  unpricedRuns: 0,
  totalCostUsd: '3',
  costPerRunUsd: '1',
  breakdown: { input: '1', output: '2', cacheRead: '0', cacheWrite: '0', unallocated: '0' },
  ...changes,
});
/**
 * Its type is 'skill', which a case below contradicts by listing it under task_template.
 */
const component = {
  activations: 1,
  activeInstances: 0,
  activePeople: 1,
  averageReviewScore: null,
  branchKind: 'personal',
  completions: 0,
  componentType: 'skill',
  eventCount: 1,
  instantiations: 0,
  libraryBranchId: ENTITY,
  lineageRootId: ENTITY,
  reviewCount: 0,
  starts: 0,
  title: 'Cupping',
};
/**
 * The totals match the single cost row with its 3 runs. Changes replace a top-level field whole
 * instead of merging into it, so a case that alters modelCosts has to give its totals again.
 */
const report = (changes: object = {}) => ({
  schemaVersion: 1,
  ...range,
  modelCosts: { totalRuns: 3, modelCount: 1, rows: [cost()] },
  daily: [day('2025-03-01'), day('2025-03-02')],
  achievements: [],
  connectors: [],
  library: [component],
  overview: {
    achievementUnlocks: 0,
    activePeople: 1,
    agentTemplateCompletions: { supervised: 0, unsupervised: 0 },
    llmCalls: 0,
    llmCompletedCalls: 0,
    llmFinalCostUsd: '0',
    llmTotalTokens: 0,
    mcpCalls: 0,
    mcpCompletedCalls: 0,
    reviews: { averageScore: null, count: 0 },
    skillInvocations: 0,
    tasks: { active: 0, cancelled: 0, completed: 0, needsReview: 0, total: 0 },
    taskTemplateCompletions: 0,
    workflows: { active: 0, archived: 0, total: 0 },
    workflowTemplateCompletions: 0,
  },
  people: [],
  policyGroups: [],
  ...changes,
});
const load = (reply: unknown) => answering(reply).loadUsageReport(ORGANIZATION, range);

test('a usage report covers every day of its range, with what each model cost', async () => {
  expect(await load(report())).toMatchObject({
    daily: [{ date: '2025-03-01' }, { date: '2025-03-02' }],
    library: [{ title: 'Cupping' }],
    modelCosts: { rows: [{ totalCostUsd: '3', costPerRunUsd: '1' }] },
  });
  // With one run unpriced, the row brings recordedCosts as well, and the mapped total is the
  // recorded 2 rather than the 3 beside it. The same row without recordedCosts is refused in the
  // cases below.
  const recorded = cost({ unpricedRuns: 1, recordedCosts: { totalCostUsd: '2', costPerRunUsd: '1' } });
  const partly = await load(report({ modelCosts: { totalRuns: 3, modelCount: 1, rows: [recorded] } }));
  expect(partly.modelCosts?.rows).toMatchObject([{ totalCostUsd: '2' }]);
  // The library may also arrive grouped by type. Setting library to undefined overrides the
  // fixture's flat list, so the one component found must come from the groups.
  const byType = { skill: [component], task_template: [], workflow_template: [] };
  expect((await load(report({ library: undefined, libraryByType: byType }))).library).toHaveLength(1);
});

// The daily cases cover a missing day and days out of order. In the population case the sums are
// right, 3 and 3 making 6 over 2 rows, which leaves the repeated model as the thing refused. A
// cost given as the number 3 fails because amounts must be text. The last two differ because null
// is valid JSON without being an object, while undefined is not JSON at all.
test.each([
  [{ daily: [day('2025-03-01')] }, 'an invalid daily.'],
  [{ daily: [day('2025-03-02'), day('2025-03-01')] }, 'an invalid daily date.'],
  [
    { modelCosts: { totalRuns: 3, modelCount: 1, rows: [cost({ unpricedRuns: 1 })] } },
    'an invalid model pricing coverage.',
  ],
  [
    { modelCosts: { totalRuns: 6, modelCount: 2, rows: [cost(), cost()] } },
    'an invalid model cost population.',
  ],
  [
    { modelCosts: { totalRuns: 3, modelCount: 1, rows: [cost({ totalCostUsd: 3 })] } },
    'an invalid totalCostUsd.',
  ],
  [
    { libraryByType: { skill: [], task_template: [component], workflow_template: [] } },
    'an invalid library component type.',
  ],
  [{ library: [{ ...component, title: '' }] }, 'an invalid title.'],
  [{ overview: null }, 'Usage report overview must be a JSON object.'],
  [{ overview: undefined }, 'Usage report overview is not valid JSON.'],
])('a usage report with %j is refused whole', async (changes, message) => {
  // A string given to toThrow needs to match only part of the message, so the table holds just the
  // telling end.
  await expect(load(report(changes))).rejects.toThrow(message);
});

const metrics = {
  activePeople: 0,
  itemsUsed: 0,
  eventCount: 0,
  activations: 0,
  instantiations: 0,
  starts: 0,
  completions: 0,
  calls: 0,
  completedCalls: 0,
  deniedCalls: 0,
  unsuccessfulCalls: 0,
  totalTokens: 0,
  finalCostUsd: '0',
  activeInstances: 0,
  reviewCount: 0,
  averageReviewScore: null,
};

// The request names no page, yet the reply must state the one it used: a limit of 50 is accepted
// and 20 is refused as another scope.
test('a view of the usage answers what was asked', async () => {
  const analytics = {
    reportKind: 'usage-costs',
    scope: { kind: 'user', id: OWNER, name: 'Ada' },
    summary: metrics,
    daily: [
      { date: '2025-03-01', metrics },
      { date: '2025-03-02', metrics },
    ],
    entities: [{ kind: 'user', id: OWNER, name: 'Ada', metrics }],
    entityTotal: 1,
    itemTotal: 1,
    offset: 0,
    limit: 50,
    lastConnectorIngestedAt: null,
  };
  // The changes reach only the analytics part, laid over an otherwise valid report. The scope is
  // that of the request, so altering it leaves the reply as it was.
  const view = (changes: object, scope = { kind: 'user', id: OWNER } as const) =>
    answering({ ...report(), analytics: { ...analytics, ...changes } }).loadUsageViewReport(
      ORGANIZATION,
      range,
      {
        reportKind: 'usage-costs',
        breakdown: 'users',
        scope,
      },
    );
  expect((await view({})).analytics.entities).toHaveLength(1);
  await expect(view({ limit: 20 })).rejects.toThrow('returned a different scope');
  // One entity is listed, so a total of 0 contradicts the list.
  await expect(view({ entityTotal: 0 })).rejects.toThrow('an invalid population');
  await expect(view({ summary: {} })).rejects.toThrow('an invalid response');
  // The reply is a good one here; the malformed id in the request is what fails.
  await expect(view({}, { kind: 'user', id: 'x' })).rejects.toThrow('scope or pagination is invalid');
});

// Covers a reversed range, an unreadable date and one that is too long. As 2024 is a leap year,
// the last range is 366 days plus one millisecond, just past the limit.
test.each([
  [{ from: range.to, to: range.from }],
  [{ from: 'soon', to: range.to }],
  [{ from: '2024-01-01T00:00:00.000Z', to: '2025-01-01T00:00:00.001Z' }],
])('the range %j is never asked for', async (wrong) => {
  await expect(answering().loadUsageReport(ORGANIZATION, wrong)).rejects.toThrow('no longer than 366 days');
});

/**
 * A completed receipt needs its result fields and a completion time. The event type filter and the
 * failure code are left out, which the parser reads as null. The path is built from the same ids
 * as the fields above it.
 */
const receipt = {
  schemaVersion: 1,
  id: uuid(1),
  organizationId: ORGANIZATION,
  requestedBy: OWNER,
  queryFrom: range.from,
  queryTo: range.to,
  status: 'completed',
  rowCount: 10,
  byteSize: 100,
  sha256: HASH,
  bucketId: 'admin-audit-exports',
  objectPath: `${ORGANIZATION}/${OWNER}/${uuid(1)}.csv`,
  expiresAt: range.to,
  createdAt: range.from,
  completedAt: range.from,
};

test('an audit export is downloaded once it is complete, from its own place', async () => {
  // The stub returns the requested path as the file's bytes, so the assertion below shows which
  // object was asked for.
  const transport = Object.assign(new TableTransport(receipt), {
    downloadAuditExport: async ({ objectPath }: { objectPath: string }) => Buffer.from(objectPath),
  });
  const telemetry = new TelemetryRepository(transport);
  const job = await telemetry.getAuditExportStatus(ORGANIZATION, uuid(1));
  expect(String(await telemetry.downloadAuditExport(job))).toBe(receipt.objectPath);
  // The job was valid when parsed and is altered afterwards, which shows that the download checks
  // the path again.
  const elsewhere = telemetry.downloadAuditExport({
    ...job,
    objectPath: `${uuid(5)}/${OWNER}/${uuid(1)}.csv`,
  });
  await expect(elsewhere).rejects.toThrow('Audit export path is invalid.');
  await expect(telemetry.downloadAuditExport({ ...job, status: 'processing' })).rejects.toThrow('not ready');
});

// The cases follow the parser's order: receipt, status, metadata, then consistency. A size of 0
// breaks the field's own bound, while 'queued' is a valid status that clashes with the result
// fields still present.
test.each([
  [{ extra: 1 }, 'an invalid receipt'],
  [{ organizationId: uuid(5) }, 'an invalid receipt'],
  [{ status: 'lost' }, 'an invalid status'],
  [{ byteSize: 0 }, 'invalid metadata'],
  [{ completedAt: null }, 'inconsistent metadata'],
  [{ status: 'queued' }, 'inconsistent metadata'],
  [{ objectPath: `${uuid(5)}/${OWNER}/${uuid(1)}.csv` }, 'inconsistent metadata'],
])('an export receipt with %j is refused', async (changes, message) => {
  const status = answering({ ...receipt, ...changes }).getAuditExportStatus(ORGANIZATION, uuid(1));
  await expect(status).rejects.toThrow(`Audit export returned ${message}.`);
});

test('evidence counts only once the backend has checked it', async () => {
  // The intent id appears in the path too, and the hash in both the reference and the upload
  // metadata; these have to agree.
  const reservation = {
    bucket_id: 'bug-report-evidence',
    intent_id: uuid(2),
    reference: {
      objectPath: `${ORGANIZATION}/${OWNER}/${uuid(2)}/blob`,
      sha256: HASH,
      byteSize: 3,
      mimeType: 'text/plain',
    },
    upload_user_metadata: { organization_id: ORGANIZATION, uploader_user_id: OWNER, sha256: HASH },
  };
  const evidence = { organizationId: ORGANIZATION, byteSize: 3, mimeType: 'text/plain', contentHash: HASH };
  const verified = {
    schemaVersion: 1,
    intentId: uuid(2),
    readiness: 'ready',
    validationCode: 'verified',
    verifiedAt: range.to,
  };
  // Reserves, uploads and validates in one go. The upload stub reports nothing, so the outcome
  // hangs on the validation and the content.
  const upload = async (validation: object, content = 'abc') => {
    const transport = Object.assign(new TableTransport(reservation), {
      uploadBugEvidence: async () => undefined,
      validateBugEvidence: async () => validation,
    });
    const telemetry = new TelemetryRepository(transport);
    return telemetry.uploadBugEvidence(await telemetry.reserveBugEvidence(evidence), new Blob([content]));
  };
  expect(await upload(verified)).toMatchObject({ contentHash: HASH, byteSize: 3 });
  // Four bytes against the three reserved.
  await expect(upload(verified, 'abcd')).rejects.toThrow('Bug evidence content is invalid.');
  await expect(upload({ ...verified, intentId: uuid(3) })).rejects.toThrow('validation is malformed');
  // A proper answer that says no: it has no verification time and ends as a failed precondition,
  // not as a malformed reply.
  const rejected = { schemaVersion: 1, intentId: uuid(2), readiness: 'rejected', validationCode: 'hash' };
  await expect(upload(rejected)).rejects.toMatchObject({ code: 'failed_precondition' });
  // The path still names the first intent, so the mismatch is caught when reserving, before
  // anything is uploaded.
  const elsewhere = answering({ ...reservation, intent_id: uuid(3) }).reserveBugEvidence(evidence);
  await expect(elsewhere).rejects.toThrow('reservation is malformed');
});

test('a bug report never carries what its author works on', async () => {
  const submission = {
    organizationId: ORGANIZATION,
    idempotencyKey: uuid(9),
    category: 'crash',
    summary: 'It stopped.',
    description: 'After lunch.',
    diagnosticMetadata: { Prompt: 'Write to Ada' },
    evidenceReferences: [],
  };
  // The message gives the path of the offending key, not its text. No reply is prepared, since the
  // submission should fail before one is needed.
  await expect(answering().submitBugReport(submission)).rejects.toThrow(
    'content at diagnosticMetadata.Prompt.',
  );
});
