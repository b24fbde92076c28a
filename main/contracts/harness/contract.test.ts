/*
 * Feeds sample records and edge cases to the harness schemas and to the small functions beside
 * them, and compares the verdicts with fixed expectations. A test starts from a record that
 * passes, spreads it and overrides the field under test, so a refusal can be laid to that field.
 * Where the reason matters, `issues` lists the refusals as text to compare; where only the verdict
 * matters, `accepts` gives a boolean. The shared records are spread or passed on, not changed, so
 * the tests do not depend on their order.
 */
import { expect, test } from 'vitest';
import type { z } from 'zod';
import { HarnessApprovalRequestSchema, assertSessionApprovalAllowed, readKey } from './approvals.ts';
import { isHarnessWebSourceUrlPath } from './boundary.ts';
import { promptTextPartId } from './capabilities.ts';
import { HarnessEventSchema } from './events.ts';
import { HarnessSessionIdSchema, OpaqueWorkspaceHandleIdSchema } from './identifiers.ts';
import { HarnessMessageSchema, HarnessWebSourceSchema, type HarnessMessage } from './messages.ts';
import { modelFailureText } from './model-failures.ts';
import { validPromptImageDataUrl } from './prompt-images.ts';
import { SendHarnessPromptRequestSchema } from './prompts.ts';
import { HarnessWorkspaceReferenceSchema } from './references.ts';
import { isCompletedHarnessPrompt, latestHarnessResponse } from './responses.ts';
import {
  DeleteHarnessSessionRequestSchema,
  HarnessSessionSchema,
  ListHarnessSessionsRequestSchema,
} from './sessions.ts';
import { HarnessSessionUiValueSchema } from './ui-state.ts';
import { HarnessContextUsageSchema } from './usage.ts';
import { HarnessWorkspaceColorSchema, ReorderHarnessWorkspaceRequestSchema } from './workspaces.ts';

/**
 * Takes one digit only: it fills the first of the eight places before the first hyphen. The 4 and
 * the 8 that open later groups are the version and variant digits of a version 4 UUID.
 */
const uuid = (digit: number) => `${digit}0000000-0000-4000-8000-000000000000`;
/**
 * Takes a single digit, as the tens of the seconds are fixed at 0. A larger argument gives a later
 * time, which the tests of order rely on.
 */
const at = (second: number) => `2026-03-01T10:00:0${second}.000Z`;
const handle = 'workspace_0123456789';

/** Where a value is refused, and why; nothing when it passes. */
function issues(schema: z.ZodType, value: unknown): string[] {
  // A value that passes has no `error`, so the chain ends in undefined and the empty list stands
  // in. An issue of the whole record has an empty path, and its text then begins with ": ".
  return (
    schema.safeParse(value).error?.issues.map(({ path, message }) => `${path.join('.')}: ${message}`) ?? []
  );
}
const accepts = (schema: z.ZodType, value: unknown) => schema.safeParse(value).success;

/**
 * Leaves out `sources` and `taskCards`, so that tests can add them or see what the schema fills
 * in.
 */
const toolPart = {
  kind: 'tool',
  id: 'prt_1',
  toolCallId: 'call_1',
  source: 'local',
  mcpServerId: null,
  mcpToolId: null,
  nativeTool: 'bash',
  displayName: 'Shell',
  title: null,
  state: 'completed',
  inputSummary: null,
  outputSummary: null,
  error: null,
  startedAt: null,
  completedAt: null,
  attachments: [],
};
const textPart = {
  kind: 'text',
  id: 'prt_2',
  text: 'Done.',
  synthetic: false,
  ignored: false,
  startedAt: null,
  completedAt: null,
};
/**
 * By default a final answer to "msg_1": complete, finished with "stop", and with no tool part. The
 * tests of completion change one of these traits at a time.
 */
const message = {
  schemaVersion: 1,
  id: 'msg_2',
  sessionId: 'ses_1',
  parentMessageId: 'msg_1',
  role: 'assistant',
  parts: [textPart],
  state: 'complete',
  agentName: null,
  modelId: null,
  createdAt: at(1),
  completedAt: at(2),
  finishReason: 'stop',
  tokenUsage: null,
  error: null,
  summary: false,
};
const source = { url: 'https://example.com/a?b=c', title: 'A page' };

// The last two texts are longer than the sixteen characters that pass as a handle and far shorter
// than 161, so it is their characters that are refused, not their length.
test.each([
  ['a', true, false],
  ['ses_1.a:b-c', true, false],
  ['a'.repeat(16), true, true],
  ['a'.repeat(161), false, false],
  ['-aaaaaaaaaaaaaaaaaa', false, false],
  ['aaaaaaaa/aaaaaaaaaa', false, false],
])('%j as a chat id and as a handle', (text, chat, workspace) => {
  expect([accepts(HarnessSessionIdSchema, text), accepts(OpaqueWorkspaceHandleIdSchema, text)]).toEqual([
    chat,
    workspace,
  ]);
});

test('the address of a web source crosses the boundary, a credential does not', () => {
  // The two places where a message may hold a web address: in the `sources` of a tool part, and in
  // a part that is itself a source.
  const parts = [
    { ...toolPart, sources: [source] },
    { kind: 'source', id: 'prt_3', ...source },
  ];
  expect(issues(HarnessMessageSchema, { ...message, parts })).toEqual([]);
  const event = { schemaVersion: 1, kind: 'message.part.upserted', sessionId: 'ses_1', messageId: 'msg_2' };
  // Here the path is part.sources.0.url, without a "parts" list, so the event needs the other
  // branch of the path rule.
  expect(issues(HarnessEventSchema, { ...event, part: parts[0] })).toEqual([]);
  const prompt = {
    schemaVersion: 1,
    sessionId: 'ses_1',
    text: 'Use Bearer abcdefgh1jklmnop',
    attachmentHandleIds: [],
    workspaceReferenceIds: [],
    selectedModelId: uuid(1),
    selectedAgent: null,
    modelVariant: null,
    skillSelections: [],
    connectorServerIds: [],
  };
  // The whole list is compared, which shows that the credential in the text is the only thing
  // wrong with this prompt.
  expect(issues(SendHarnessPromptRequestSchema, prompt)).toEqual([
    'text: Harness boundary rejected credential_like_value.',
  ]);
  expect(accepts(SendHarnessPromptRequestSchema, { ...prompt, text: '' })).toBe(false);
});

// For part.sources.0.url the holder is an entry of "sources", and dropping its last two steps
// leaves "part", so it passes. With sources.0.url nothing is left, so no part holds it. In
// parts.length.url the step after "parts" is not a number, so it is no entry of the list.
test.each([
  [['part', 'url'], true],
  [['message', 'parts', 2, 'url'], true],
  [['parts', 2, 'sources', 0, 'url'], true],
  [['part', 'sources', 0, 'url'], true],
  [['part', 'metadata', 'url'], false],
  [['sources', 0, 'url'], false],
  [['parts', 'length', 'url'], false],
  [['url'], false],
])('a field called "url" at %j is a web source: %s', (path, expected) => {
  expect(isHarnessWebSourceUrlPath(path)).toBe(expected);
});

// The first three rows name one host, and only the spelling that a URL parser gives back passes:
// lower-case host and closing slash.
test.each([
  ['https://example.com', false],
  ['https://example.com/', true],
  ['https://EXAMPLE.com/', false],
  ['https://me@example.com/', false],
  ['https://example.com/#a', false],
  ['http://localhost/', false],
  ['http://127.0.0.1:80/', false],
  ['file:///etc/passwd', false],
  ['nowhere', false],
])('%s as a web source: %s', (url, expected) => {
  expect(accepts(HarnessWebSourceSchema, { url, title: null })).toBe(expected);
});

test('a message holds at most 1000 parts, and a tool part one card of a kind', () => {
  // The copies share one id, so the accepted thousand also shows that the schema does not ask for
  // unique part ids.
  const parts = (count: number) => Array.from({ length: count }, () => textPart);
  expect(accepts(HarnessMessageSchema, { ...message, parts: parts(1000) })).toBe(true);
  expect(accepts(HarnessMessageSchema, { ...message, parts: parts(1001) })).toBe(false);
  const card = { taskId: uuid(1), title: 'Write', executionType: 'agent', suggestion: false };
  const withCards = (taskCards: unknown[]) => ({ ...message, parts: [{ ...toolPart, taskCards }] });
  const bare = { ...message, parts: [toolPart, toolPart] };
  expect(HarnessMessageSchema.parse(bare).parts).toMatchObject([{ sources: [] }, { sources: [] }]);
  expect(accepts(HarnessMessageSchema, withCards([card]))).toBe(true);
  expect(accepts(HarnessMessageSchema, withCards([card, card]))).toBe(false);
});

test('a prompt is completed by one final answer with no tool at work', () => {
  const parse = (fields: object): HarnessMessage => HarnessMessageSchema.parse({ ...message, ...fields });
  // Ended to call tools, so it is no final answer, though its state is complete.
  const older = parse({ id: 'msg_a', createdAt: at(0), finishReason: 'tool-calls' });
  const final = parse({});
  const busy = parse({ id: 'msg_b', createdAt: at(0), parts: [{ ...toolPart, state: 'running' }] });
  // Created at the same moment as `final`, so neither of the two is the latest.
  const twin = parse({ id: 'msg_c' });
  // The newest of all, yet it must not displace `final`, because summaries do not count as
  // answers.
  const summary = parse({ id: 'msg_d', createdAt: at(3), summary: true });
  const completed = (...messages: HarnessMessage[]) => isCompletedHarnessPrompt(messages, 'msg_1');
  expect(completed(older, final, summary)).toBe(true);
  // The newer answer is listed first, so taking the last entry of the list would fail here.
  expect(latestHarnessResponse([final, older], 'msg_1')).toBe(final);
  // In order: no final answer, a tool still running in an earlier message, two answers tied for
  // the latest, and no messages at all.
  expect([completed(older), completed(busy, final), completed(final, twin), completed()]).toEqual(
    Array(4).fill(false),
  );
  // A single later answer settles the tie between the two before it.
  const later = parse({ id: 'msg_e', createdAt: at(4) });
  expect(latestHarnessResponse([final, twin, later], 'msg_1')).toBe(later);
  expect(completed(parse({ finishReason: null }))).toBe(false);
});

test.each([
  ['all', null, null, true],
  ['all', uuid(1), null, false],
  ['general', null, handle, false],
  ['task', uuid(1), null, true],
  ['task', null, null, false],
  ['workspace', null, handle, true],
  ['workspace', uuid(1), handle, false],
])('chats of scope %s with task %s and workspace %s: %s', (scope, taskId, workspaceHandleId, expected) => {
  // The blank query is part of each row, so the rows that pass also show that blanks are accepted
  // there.
  const request = {
    schemaVersion: 1,
    organizationId: uuid(1),
    scope,
    lifecycle: 'active',
    taskId,
    workspaceHandleId,
    query: '  ',
    beforeSessionId: null,
    limit: 1,
  };
  expect(issues(ListHarnessSessionsRequestSchema, request)).toEqual(
    expected ? [] : ['scope: Harness session scope does not match its task/workspace binding.'],
  );
});

test('a chat is deleted when empty or when unused, not both', () => {
  const request = { schemaVersion: 1, sessionId: 'ses_1' };
  const condition = { onlyIfEmpty: true, unusedSince: at(0) };
  expect(accepts(DeleteHarnessSessionRequestSchema, { ...request, onlyIfEmpty: true })).toBe(true);
  // The flag may be true or left out; an explicit false is refused.
  expect(accepts(DeleteHarnessSessionRequestSchema, { ...request, onlyIfEmpty: false })).toBe(false);
  expect(accepts(DeleteHarnessSessionRequestSchema, { ...request, ...condition })).toBe(false);
});

test('a chat cannot have waited for the member backwards in time', () => {
  const session = (completedAt: string | null) => ({
    schemaVersion: 1,
    id: 'ses_1',
    organizationId: uuid(1),
    taskId: null,
    workspaceHandleId: null,
    parentSessionId: null,
    title: ` ${'a'.repeat(240)} `,
    state: 'idle',
    lifecycle: 'active',
    revertedMessageId: null,
    createdAt: at(0),
    updatedAt: at(0),
    workTimePauses: [{ startedAt: at(1), completedAt }],
    lastUsedAt: null,
    archivedAt: null,
  });
  // The pause starts at second 1. An open end means that it still lasts, an equal end gives a
  // pause of no length, and only the end at second 0 lies before the start.
  expect([null, at(1), at(0)].map((end) => accepts(HarnessSessionSchema, session(end)))).toEqual([
    true,
    true,
    false,
  ]);
});

// 1 of 200 is 0.5 percent and is given as 1; 300 of 200 is 150, so the figure is not capped at
// 100. Without a limit there is nothing to divide by, and the percentage must be null.
test.each([
  [1, 200, 1, []],
  [0, 100, 0, []],
  [300, 200, 150, []],
  [5, null, null, []],
  [5, null, 5, ['contextUsagePercent: Context percentage does not match occupancy and limit.']],
])(
  '%s of %s tokens are %s percent',
  (contextOccupancyTokens, contextLimitTokens, contextUsagePercent, expected) => {
    const usage = {
      schemaVersion: 1,
      sessionId: 'ses_1',
      modelProviderId: null,
      modelId: null,
      contextOccupancyTokens,
      contextLimitTokens,
      contextUsagePercent,
      uncachedInputTokens: 0,
      cacheReadTokens: 0,
      outputTokens: 0,
      cacheWriteTokens: 0,
      sessionCostUsd: null,
      messageCount: 0,
      lastActivityAt: null,
    };
    expect(issues(HarnessContextUsageSchema, usage)).toEqual(expected);
    // A provider without a model is half an identity. The last row also breaks the percentage
    // rule, so this looks for one issue among possibly several.
    expect(issues(HarnessContextUsageSchema, { ...usage, modelProviderId: 'a' })).toContain(
      'modelId: Context model identity must be complete or absent.',
    );
  },
);

test('every broken rule of the window state is named', () => {
  const prompt = {
    text: '',
    attachmentHandleIds: [],
    workspaceReferenceIds: [],
    selectedModelId: null,
    selectedAgent: null,
    modelVariant: null,
    skillSelections: [],
    connectorServerIds: [],
  };
  const entry = (text: string) => ({
    sessionId: 'ses_1',
    unread: false,
    draft: { ...prompt, text },
    history: [],
    followUps: [],
    todoExpanded: false,
  });
  const value = {
    generalExpanded: true,
    selectedSessionId: null,
    navigationHistory: [],
    navigationIndex: -1,
    workspaces: [],
    sessions: [],
  };
  // Fields missing from the stored value are filled in, so a state without them still parses.
  expect(HarnessSessionUiValueSchema.parse(value)).toMatchObject({
    selectedWorkspaceHandleId: null,
    pinnedSessionIds: [],
  });
  const workspace = { workspaceHandleId: handle, expanded: true, lastSessionId: null };
  // Each draft is a million quotes, which JSON escapes to two million characters, so the three
  // come to over six million. No single draft is refused, only their sum. Index 0 lies outside the
  // empty history, for which -1 is the valid index.
  const broken = {
    ...value,
    pinnedSessionIds: ['ses_1', 'ses_1'],
    navigationIndex: 0,
    workspaces: [workspace, workspace],
    sessions: Array.from({ length: 3 }, () => entry('"'.repeat(1_000_000))),
  };
  // The rules do not stop at the first failure, and the order of the list is part of the
  // expectation.
  expect(issues(HarnessSessionUiValueSchema, broken)).toEqual([
    'workspaces: Workspace UI entries must be unique.',
    'sessions: Session UI entries must be unique.',
    'pinnedSessionIds: Pinned session identifiers must be unique.',
    'navigationIndex: Navigation index is outside its history.',
    ': Session UI state exceeds its aggregate bound.',
  ]);
});

// Only a step that is exactly ".." is refused: "..." and "..notes.md" are ordinary names.
// Backslashes separate steps just as slashes do.
test.each([
  ['src/main.ts', true],
  ['src\\.../main.ts', true],
  ['..notes.md', true],
  ['/etc/hosts', false],
  ['C:\\temp', false],
  ['\\\\server\\share', false],
  ['a/../b', false],
  ['a\\..', false],
  ['a\0b', false],
])('%j as a place in a workspace: %s', (displayLocation, expected) => {
  const reference = {
    schemaVersion: 1,
    id: 'reference_0123456789',
    workspaceHandleId: handle,
    kind: 'file',
    displayName: 'a',
    displayLocation,
    mimeType: null,
  };
  expect(accepts(HarnessWorkspaceReferenceSchema, reference)).toBe(expected);
});

test('a workspace has a full colour and is not ordered before itself', () => {
  expect(HarnessWorkspaceColorSchema.parse('#a1b2c3')).toBe('#A1B2C3');
  expect(accepts(HarnessWorkspaceColorSchema, '#abc')).toBe(false);
  const request = {
    schemaVersion: 1,
    organizationId: uuid(1),
    workspaceHandleId: handle,
    expectedRevision: 1,
  };
  expect(issues(ReorderHarnessWorkspaceRequestSchema, { ...request, beforeWorkspaceId: handle })).toEqual([
    'beforeWorkspaceId: A workspace cannot be ordered before itself.',
  ]);
});

test('an approval card says what can be allowed for how long', () => {
  const approval = {
    schemaVersion: 1,
    approvalId: 'policy_1',
    sessionId: 'ses_1',
    messageId: null,
    toolCallId: null,
    kind: 'terminal',
    capabilityLabel: 'Run a command',
    rationale: 'It runs on your computer.',
    patterns: ['git status'],
    alwaysAllow: 'command',
    commandPermission: 'git',
    workspaceHandleId: null,
    risk: 'low',
    createdAt: at(0),
  };
  // The approval leaves `presentation` out, and the schema's default supplies the null.
  expect(HarnessApprovalRequestSchema.parse(approval).presentation).toBeNull();
  for (const commandPermission of ['-git', 'Git', 'g'.repeat(121)]) {
    expect(accepts(HarnessApprovalRequestSchema, { ...approval, commandPermission })).toBe(false);
  }
  for (const action of [undefined, 'ostrel_browser_run']) {
    expect(() => assertSessionApprovalAllowed(action)).toThrow('This action requires a single-use approval.');
  }
  expect(() => assertSessionApprovalAllowed('ostrel_read_session')).not.toThrow();
});

test('reads of the same places share a card, in whichever order they are named', () => {
  const place = (path: string, ...boundaries: string[]) => ({ path, directory: true, boundaries });
  const key = (...targets: ReturnType<typeof place>[]) => readKey('ses_1', { policyKey: 'p', targets });
  // Both sides come to the same two places: "/a" with its boundaries sorted to "/x", "/y", and
  // "/b" once, since the repeated one falls out of the set.
  expect(key(place('/a', '/x', '/y'), place('/b'))).toBe(
    key(place('/b'), place('/a', '/y', '/x'), place('/b')),
  );
  // Boundaries belong to the key, so the same folder with other boundaries needs a card of its
  // own.
  expect(key(place('/a'))).not.toBe(key(place('/a', '/x')));
});

test('an image must be exactly as large as it is said to be', () => {
  const url = `data:image/png;base64,${Buffer.from('four').toString('base64')}`;
  expect(validPromptImageDataUrl(url, 'image/png', 4)).toBe(true);
  // "four" is 4 bytes, written as eight base64 characters of which two are padding. 6 is the size
  // that a count ignoring the padding would give.
  expect([3, 5, 6, 0, 4.5].some((size) => validPromptImageDataUrl(url, 'image/png', size))).toBe(false);
  expect(validPromptImageDataUrl(url, 'image/gif', 4)).toBe(false);
  // Without its padding the text decodes to 6 bytes, so the stated 4 no longer fits.
  expect(validPromptImageDataUrl(url.replace('==', 'AA'), 'image/png', 4)).toBe(false);
});

test('names from outside find only what the tables hold', () => {
  // Every plain object inherits "constructor", so a bare lookup in a table would return a function
  // instead of undefined.
  expect([null, 'constructor', 'gateway_unavailable'].map(modelFailureText)).toEqual(
    Array(3).fill(undefined),
  );
  // Only the prefix is exchanged: "msg_1" gives "prt_1", and an id without "msg_" gives undefined.
  expect(['msg_1', 'msg_', 'ses_1'].map(promptTextPartId)).toEqual(['prt_1', 'prt_', undefined]);
});
