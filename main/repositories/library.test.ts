/*
 * Tests LibraryRepository against a TableTransport that is given its replies beforehand and
 * records the calls it receives. Replies are listed in the order in which the repository makes its
 * calls, so a change to that order, or an added read, needs the same change in the lists here. The
 * fixtures hold valid rows and receipts, and the tests alter a few fields at a time to show what
 * is refused, left out or accepted.
 */
import { expect, test } from 'vitest';
import { uuid } from '../support/testing/uuid.ts';
import { LibraryRepository, type LibraryUsageOutbox } from './library.ts';
import { ORGANIZATION, OWNER, taskRow, usageEvent, workflowRow } from './testing/rows.ts';
import { TableTransport } from './testing/transports.ts';

const TIME = '2025-03-01T09:30:00+00:00';
const HASH = 'a'.repeat(64);
/**
 * Every use builds a new transport and library, so recorded calls and unused replies do not leak
 * from one case into another.
 */
const answering = (...replies: unknown[]) => {
  const transport = new TableTransport(...replies);
  return { transport, library: new LibraryRepository(transport) };
};

/**
 * A personal workflow template that is not deleted, stands at revision 2 and is the root of its
 * own lineage. The changes are spread last, so they win over these values.
 */
const branch = (changes: object = {}) => ({
  branch_kind: 'personal',
  component_type: 'workflow_template',
  container_branch_id: null,
  container_node_id: null,
  content_hash: HASH,
  created_at: TIME,
  deleted_at: null,
  deleted_by: null,
  id: uuid(1),
  lineage_root_id: uuid(1),
  organization_id: ORGANIZATION,
  owner_organization_id: null,
  owner_user_id: OWNER,
  parent_branch_id: null,
  parent_content_hash_at_fork: null,
  parent_revision_at_fork: null,
  revision: 2,
  standardized_at: null,
  standardized_by: null,
  updated_at: TIME,
  ...changes,
});

test('the details of a long catalogue are read in a few large pieces, in their order', async () => {
  const ids = Array.from({ length: 450 }, (_, index) => uuid(index));
  const rows = ids.map((branchId) => ({ id: branchId, created_at: TIME, branch_kind: 'personal' }));
  // One reply for each expected piece. The slice that starts at 400 stops at the end of the rows
  // and holds the last 50, which matches the final limit checked below.
  const { library, transport } = answering(
    ...[0, 100, 200, 300, 400].map((start) => rows.slice(start, start + 100)),
  );
  const times = await library.loadBranchCreationTimes(ORGANIZATION, ids);
  expect(times.map((entry) => entry.id)).toEqual(ids);
  expect(transport.calls.map(({ input }) => input.limit)).toEqual([100, 100, 100, 100, 50]);
  expect(await library.loadTaskTemplatesByBranches(ORGANIZATION, [])).toEqual([]);
  // The first set has 450 + 51 = 501 different ids, so it is refused for its size alone; the
  // second repeats an id, and the third holds text that is no UUID.
  for (const wrong of [
    [...ids, ...Array.from({ length: 51 }, (_, index) => uuid(1000 + index))],
    [uuid(1), uuid(1)],
    ['x'],
  ]) {
    await expect(library.loadSkills(ORGANIZATION, wrong)).rejects.toThrow('detail branch set is invalid');
  }
});

test("a template family starts from the organization's standard, else from its newest branch", async () => {
  const standard = branch({ id: uuid(2), branch_kind: 'standard' });
  const resolve = (...replies: unknown[]) =>
    answering(...replies).library.resolveDefaultWorkflowTemplateBranch(ORGANIZATION, uuid(1));
  // The replies are the source branch, then the standards found, then the newest branch of the
  // family. A standard in the second reply settles it; an empty one leads to the third read, and
  // if that is empty too the answer is null.
  expect(await resolve([branch()], [standard])).toMatchObject({ id: uuid(2) });
  expect(await resolve([branch()], [], [branch()])).toMatchObject({ id: uuid(1) });
  expect(await resolve([branch()], [], [])).toBeNull();
  // Each change makes the source branch itself unfit, so a single reply is enough: the refusal
  // comes before the family is searched.
  for (const source of [
    { branch_kind: 'workflow_scoped' },
    { deleted_at: TIME },
    { component_type: 'skill' },
  ]) {
    await expect(resolve([branch(source)])).rejects.toMatchObject({ code: 'permission_denied' });
  }
});

/**
 * What both kinds of template need. The project is uuid(5), and the rows returned below are
 * measured against it.
 */
const materialization = {
  organizationId: ORGANIZATION,
  projectId: uuid(5),
  templateId: uuid(3),
  expectedTemplateRevision: 1,
  expectedTemplateContentHash: HASH,
  idempotencyKey: uuid(9),
  title: 'Taste',
};

test('what a template becomes stays in the project that asked for it', async () => {
  // One reply for each of the four calls below. The second workflow lies in project uuid(6)
  // although uuid(5) was asked for, which makes its call fail.
  const { library, transport } = answering(
    workflowRow(),
    workflowRow({ project_id: uuid(6) }),
    taskRow({ project_id: uuid(5) }),
    taskRow({ workflow_id: uuid(7) }),
  );
  const workflow = { ...materialization, description: '', settings: {}, nodeAssignments: [] };
  expect(await library.materializeWorkflowTemplate(workflow)).toMatchObject({ title: 'Spring menu' });
  await expect(library.materializeWorkflowTemplate(workflow)).rejects.toThrow('crossed its project scope');
  const task = {
    ...materialization,
    ownerId: OWNER,
    reviewerId: null,
    scheduledFor: null,
    dueOn: null,
    canvasPosition: { x: 0, y: 0 },
  };
  // The workflow id picks the procedure: null leads to the one that works on a project, an id to
  // the one that takes no project id.
  await library.materializeTaskTemplate({ ...task, workflowId: null });
  await library.materializeTaskTemplate({ ...task, workflowId: uuid(7) });
  // The two workflow calls hold indexes 0 and 1, so the tasks are found at 2 and 3.
  expect(transport.calls[2]?.name).toBe('materialize_task_template_in_project');
  expect(transport.calls[3]?.name).toBe('materialize_task_template');
  expect(transport.calls[3]?.input).not.toHaveProperty('target_project_id');
});

test("the administrators' catalogue goes on from its own cursor and keeps to its organization", async () => {
  // The place where the catalogue goes on, as the server reports it. The repository hands it out
  // as a text cursor, which comes back as "after".
  const next = { rank: 1, name: 'Tasting', section: 'standard', updated: TIME, id: uuid(1) };
  const page = (changes: object) => ({
    items: [{ branch: branch(changes), section: 'standard' }],
    sections: [{ id: 'standard', name: 'Standard', count: 1 }],
    next,
  });
  const filter = { status: 'all', section: null, search: '' } as const;
  const browse = (changes: object, after: string | null = null) =>
    answering(page(changes)).library.browseAdminCatalogue(ORGANIZATION, 'workflow_template', filter, {
      limit: 100,
      after,
    });
  const first = await browse({});
  // The page mentions neither a family version nor a retirement, so null and false are what the
  // repository fills in.
  expect(first.items).toMatchObject([
    { familyVersion: null, retiresOnDeploy: false, branch: { id: uuid(1) } },
  ]);
  // The transport gives the same page again, so this shows that the repository accepts a cursor it
  // made itself.
  expect(await browse({}, first.nextCursor)).toEqual(first);
  // This is valid JSON but lacks the name, section, updated and id of a real position, so parsing
  // alone does not make a cursor valid.
  await expect(browse({}, '{"rank":9}')).rejects.toThrow('Invalid catalogue filters or cursor.');
  // One unfit branch rejects the whole page; it is not quietly left out.
  await expect(browse({ organization_id: null })).rejects.toThrow('scope does not match');
  await expect(browse({ deleted_at: TIME })).rejects.toThrow('Invalid catalogue response.');
});

const skillRow = {
  compatibility: {},
  created_at: TIME,
  description: 'Scores a cup.',
  display_name: 'Cupping',
  library_branch_id: uuid(1),
  organization_id: ORGANIZATION,
  package_hash: HASH,
  package_manifest: {},
  slug: 'cupping',
  status: 'ready',
  storage_object_path: `${ORGANIZATION}/${HASH}/package.zip`,
  updated_at: TIME,
};

test('a skill package is answered only while it is the version that was asked for', async () => {
  const pinned = branch({ component_type: 'skill' });
  const download = (...replies: unknown[]) => {
    // The added download answers with one byte, which is what the length check below looks for.
    const transport = Object.assign(new TableTransport(...replies), {
      downloadSkillPackage: async () => new Uint8Array([1]),
    });
    // Revision 2 and HASH are what branch() holds, so an unchanged branch matches the request.
    return new LibraryRepository(transport).downloadSkillPackage(ORGANIZATION, uuid(1), 2, HASH);
  };
  // The branch is read once before the skill row and once after it, so that a change in between is
  // noticed.
  expect((await download([pinned], [skillRow], [pinned])).bytes).toHaveLength(1);
  // In turn, the branch moves on to revision 3 between its two reads, the package is still being
  // validated, and the branch is not found. All three give the same message.
  for (const replies of [
    [[pinned], [skillRow], [{ ...pinned, revision: 3 }]],
    [[pinned], [{ ...skillRow, status: 'validating' }]],
    [[]],
  ]) {
    await expect(download(...replies)).rejects.toThrow('The skill has changed or is no longer available.');
  }
});

/**
 * Belongs to no organization, yet is loaded on behalf of ORGANIZATION.
 */
const governed = {
  library_branch_id: uuid(1),
  organization_id: null,
  lineage_root_id: uuid(1),
  branch_revision: 1,
  branch_content_hash: HASH,
  slug: 'cupping',
  display_name: 'Cupping',
  description: 'Scores a cup.',
  storage_object_path: 'a/b/package.zip',
  package_manifest: {},
  package_hash: HASH,
  compatibility: {},
};

// Each case spoils one thing: the slug, the storage path in five ways (leading slash, parent step,
// backslash, scheme, control character), the set of keys, or the type of the manifest.
test.each([
  { slug: 'two--hyphens' },
  { storage_object_path: '/a' },
  { storage_object_path: 'a/../b' },
  { storage_object_path: String.raw`a\b` },
  { storage_object_path: 'https://a' },
  { storage_object_path: 'a\tb' },
  { extra: 1 },
  { package_manifest: 42 },
])('a governed skill with %j is left out, and the others serve', async (changes) => {
  const { library } = answering([
    { ...governed, ...changes },
    { ...governed, library_branch_id: uuid(2) },
  ]);
  // Both ids are asked for and just the sound row comes back. Unlike a page of the administrators'
  // catalogue, one bad row does not fail the call.
  const skills = await library.loadGovernedSkills(ORGANIZATION, [uuid(1), uuid(2)]);
  expect(skills.map(({ libraryBranchId }) => libraryBranchId)).toEqual([uuid(2)]);
});

const draft = { contentHash: HASH, policyId: uuid(20), revision: 4 };
/**
 * The parts agree with each other: one group is counted and one is listed, one substitution goes
 * with zeroSubstitution false, and the draft moves from revision 4 to 5. The new standard names
 * the source at revision 2 as its parent and keeps the lineage of the replaced standard, uuid(22).
 */
const receipt = {
  affectedPolicyGroupCount: 1,
  affectedPolicyGroupIds: [uuid(21)],
  affectedPolicyGroupIdsTruncated: false,
  substitutionCount: 1,
  zeroSubstitution: false,
  organizationId: ORGANIZATION,
  sourceBranchId: uuid(1),
  sourceContentHash: HASH,
  sourceRevision: 2,
  targetRevision: 1,
  targetStandardId: uuid(22),
  auditEventId: uuid(23),
  deduplicatedAssignmentCount: 0,
  draftBefore: draft,
  draftAfter: { ...draft, revision: 5 },
  newStandard: {
    componentType: 'skill',
    contentHash: HASH,
    id: uuid(24),
    lineageRootId: uuid(22),
    organizationId: ORGANIZATION,
    parentBranchId: uuid(1),
    parentContentHashAtFork: HASH,
    parentRevisionAtFork: 2,
    revision: 1,
  },
};

test('a replaced standard is the source forked afresh, and the draft moved on by one', async () => {
  const replace = (changes: object) =>
    answering({ ...receipt, ...changes }).library.replaceStandard({
      organizationId: ORGANIZATION,
      targetStandardId: uuid(22),
      expectedTargetRevision: 1,
      sourceBranchId: uuid(1),
      expectedSourceRevision: 2,
      expectedSourceContentHash: HASH,
      draftPolicyId: uuid(20),
      expectedDraftRevision: 4,
      expectedDraftContentHash: HASH,
      idempotencyKey: uuid(9),
    });
  expect(await replace({})).toEqual(receipt);
  // When nothing is substituted the draft must stay as it was, so the receipt that is accepted has
  // draftAfter equal to draftBefore and zeroSubstitution true.
  const nobody = { affectedPolicyGroupCount: 0, affectedPolicyGroupIds: [], substitutionCount: 0 };
  expect(await replace({ ...nobody, zeroSubstitution: true, draftAfter: draft })).toBeTruthy();
  // In turn: a new standard that does not start at revision 1, a draft that jumps from 4 to 6, no
  // substitution while zeroSubstitution still says false, and a list marked as cut short although
  // it holds the one group counted.
  for (const wrong of [
    { newStandard: { ...receipt.newStandard, revision: 2 } },
    { draftAfter: { ...draft, revision: 6 } },
    { ...nobody, draftAfter: draft },
    { affectedPolicyGroupIdsTruncated: true },
  ]) {
    await expect(replace(wrong)).rejects.toThrow('Standard replacement receipt is malformed.');
  }
});

test('usage facts go to the outbox all together or not at all', async () => {
  const fact = usageEvent('event-1');
  const kept: unknown[] = [];
  const outbox: LibraryUsageOutbox = { enqueueLibraryUsageFacts: (facts) => kept.push(...facts) };
  const library = new LibraryRepository(new TableTransport(), outbox);
  // The cast lets malformed facts past the type checker, so that the check at run time is what
  // gets tested.
  const enqueue = (...facts: object[]) => library.enqueueUsageFacts(facts as never);
  await enqueue(fact);
  await expect(enqueue(fact, { ...fact, eventType: 'started' })).rejects.toThrow('usage fact is invalid');
  // The refused batch began with a good fact, yet the outbox still holds just the one from the
  // first call, so the whole batch is checked before anything is handed over.
  expect(kept).toEqual([fact]);
  // This library was built without an outbox, and even an empty batch is then rejected.
  await expect(answering().library.enqueueUsageFacts([])).rejects.toMatchObject({
    code: 'failed_precondition',
  });
});
