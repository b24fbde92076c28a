/*
 * Exercises the parsers of several window requests and reports together. Valid samples at the top
 * are spread into variants that each change a detail, so a refusal can be traced to that change.
 * Accepted input is compared with the parsed result, and refused input with the error text. The
 * last tests cover what parsing alters: trimmed blanks, field order and redacted messages.
 */
import { expect, test } from 'vitest';
import { BrowserUiRequestSchema } from './browser.ts';
import { LocalConnectorCredentialResponseSchema } from './connector-credentials.ts';
import { LocalConnectorSetupConnectSchema } from './connector-setup.ts';
import { parseLearningGuideRequest } from './learning-guide.ts';
import { parseNativeChatRequest } from './native-chat.ts';
import { parsePlanProvidersRequest } from './plan-providers.ts';
import { parseTaskLaunchNotice } from './task-launch-notice.ts';
import { HarnessFailureDiagnosticSchema, parseRendererErrorReport } from './window-reports.ts';

/**
 * The third group begins with 4, which marks a version 4 id; a case below swaps that digit to get
 * an id of another version.
 */
const uuid = 'aaaaaaaa-1111-4111-8111-aaaaaaaaaaaa';
const organization = { organizationId: uuid };
/**
 * A size of zero is deliberate: an empty file is still a file that may be announced.
 */
const file = { displayName: 'Plan.pdf', mimeType: 'application/pdf', byteSize: 0 };
const disk = { kind: 'disk', ...organization, files: [{ ...file, path: '/home/ann/Plan.pdf' }] };
/**
 * One byte is the smallest chunk that passes, as the empty chunk among the refusals shows.
 */
const write = { kind: 'write', ...organization, uploadId: uuid, offset: 0, bytes: new Uint8Array(1) };
const release = { kind: 'release', ...organization, attachmentHandleIds: ['a'.repeat(16)] };
const reject = {
  kind: 'reject-memory-fact',
  ...organization,
  sessionId: 'chat',
  projectId: 'p',
  workflowId: null,
  name: 'prefers-tables',
};
/**
 * The path is a list of segments, so the refused cases can name a hidden entry or leave the list
 * empty.
 */
const projectFile = { kind: 'resolve-project-file', projectId: 'p', path: ['Plan.pdf'] };

test('a native chat request passes as it came', () => {
  for (const request of [disk, write, release, reject, projectFile]) {
    expect(parseNativeChatRequest(request)).toEqual(request);
  }
});

// Each row breaks one rule of a request. The numeric cases sit just past a limit: 262,145 bytes is
// one more than 256 times 1024, and the offset is one more than 2 to the power of 30. The handle
// case repeats an id that is valid by itself, so the duplicate is what gets refused.
test.each<[string, Record<string, unknown>]>([
  [
    'a task file with an organization',
    { kind: 'resolve-task-file', ...organization, taskId: uuid, href: 'a' },
  ],
  ['no file', { ...disk, files: [] }],
  ['a name that leads out', { kind: 'begin', ...organization, ...file, displayName: '..' }],
  ['a name with a folder', { kind: 'begin', ...organization, ...file, displayName: 'a\\b' }],
  ['an empty chunk', { ...write, bytes: new Uint8Array() }],
  ['a chunk that is too large', { ...write, bytes: new Uint8Array(262_145) }],
  ['an offset beyond every file', { ...write, offset: 2 ** 30 + 1 }],
  ['an upload of another kind of id', { ...write, uploadId: uuid.replace('-4', '-1') }],
  ['one handle twice', { ...release, attachmentHandleIds: ['a'.repeat(16), 'a'.repeat(16)] }],
  ['a hidden project file', { ...projectFile, path: ['.git'] }],
  ['the project folder itself', { ...projectFile, path: [] }],
  ['a fact with another name', { ...reject, name: 'Prefers_tables' }],
])('a native chat request is refused for %s', (_, request) => {
  // The same message is expected for each row, so the error does not tell which rule failed.
  expect(() => parseNativeChatRequest(request)).toThrow('The native chat request is invalid.');
});

/**
 * Lacks a token or a login on purpose; the cases add one or the other, and adding a token together
 * with a username is refused.
 */
const credentials = { id: uuid, choice: 'save' };
const login = (kind: unknown) => ({ serviceAddress: 'https://erp.example.org', login: kind });
const present = { kind: 'present', sessionId: 'chat', tabId: null, bounds: null };

// Pairs each parser with its input. The credential schema's parse is handed over as a bare
// function, so it has to work without its object as "this".
test.each<[(value: unknown) => unknown, unknown]>([
  [parsePlanProvidersRequest, { schemaVersion: 1, action: 'load' }],
  [parsePlanProvidersRequest, { schemaVersion: 1, action: 'download', id: 'codex' }],
  [LocalConnectorCredentialResponseSchema.parse, { id: uuid, choice: 'cancel' }],
  [LocalConnectorCredentialResponseSchema.parse, { ...credentials, token: 't' }],
  [LocalConnectorCredentialResponseSchema.parse, { ...credentials, username: 'ann', password: 'p' }],
  [(value) => BrowserUiRequestSchema.parse(value), present],
  [
    (value) => LocalConnectorSetupConnectSchema.parse(value),
    login({ kind: 'api_key', headerName: 'X-Erp-Key', token: 't' }),
  ],
])('a request of the window passes as it came: %#', (parse, value) => {
  expect(parse(value)).toEqual(value);
});

// Each row wraps its call in a function, so the error arises inside the expectation and not while
// the table is built.
test.each<[() => unknown, string]>([
  [
    () => parsePlanProvidersRequest({ schemaVersion: 1, action: 'load', id: 'codex' }),
    'Invalid plan provider request',
  ],
  [
    () => parsePlanProvidersRequest({ schemaVersion: 1, action: 'download' }),
    'Invalid plan provider request',
  ],
  [
    () =>
      parsePlanProvidersRequest({ schemaVersion: 1, action: 'submit-code', id: 'codex', code: 'a b c d' }),
    'Invalid sign-in code',
  ],
  [
    () => LocalConnectorCredentialResponseSchema.parse({ ...credentials, token: 't', username: 'ann' }),
    'Invalid local connector credential response',
  ],
  [
    () => LocalConnectorCredentialResponseSchema.parse({ ...credentials, username: 'ann', password: 'p\n' }),
    'Invalid local connector credential',
  ],
  [
    () => LocalConnectorSetupConnectSchema.parse(login({ kind: 'basic', username: 'a:b', password: 'p' })),
    'username',
  ],
  [() => BrowserUiRequestSchema.parse({ ...present, kind: 'navigate', url: 'example.org' }), 'url'],
  [
    () =>
      parseLearningGuideRequest({
        kind: 'ask',
        ...organization,
        conversationId: uuid,
        text: ' ',
        topicTitle: null,
      }),
    'The learning guide request is invalid.',
  ],
])('a request of the window is refused: %#', (read, message) => {
  // A string given to toThrow needs to be just a part of the message, which is why "url" and
  // "username" suffice.
  expect(read).toThrow(message);
});

// Outer blanks are removed, but inner ones are not repaired: "a b c d" is refused as a code above,
// and a question of one blank is refused as well.
test('a pasted code and a question lose the blanks around them', () => {
  const code = { schemaVersion: 1, action: 'submit-code', id: 'codex', code: ' abcd\n' };
  // Compares the named field alone, since the rest of the request is not the point here.
  expect(parsePlanProvidersRequest(code)).toMatchObject({ code: 'abcd' });
  const ask = { kind: 'ask', ...organization, conversationId: uuid, text: ' Why? ', topicTitle: null };
  expect(parseLearningGuideRequest(ask)).toMatchObject({ text: 'Why?' });
});

/**
 * The stage is null here, so a change that sets no stage is tested as a launch that moved on.
 */
const notice = { ...organization, userId: uuid, taskId: uuid, stage: null };

test('a launch notice tells one thing', () => {
  // The accepted forms are a plain notice, progress without a stage, a lost claim at a stage where
  // that can happen, and a stage alone.
  for (const change of [
    {},
    { launching: false },
    { stage: 'claim', claimLost: true },
    { stage: 'dispatch' },
  ]) {
    expect(parseTaskLaunchNotice({ ...notice, ...change })).toEqual({ ...notice, ...change });
  }
  // In order: a lost claim at a stage that cannot lose it, a lost claim with a null stage, a false
  // claimLost where true is the sole value allowed, and progress combined with a stage.
  for (const change of [
    { stage: 'dispatch', claimLost: true },
    { claimLost: true },
    { claimLost: false },
    { stage: 'claim', launching: true },
  ]) {
    expect(() => parseTaskLaunchNotice({ ...notice, ...change })).toThrow(/^Invalid task launch notice/);
  }
});

/**
 * Line and column sit on the two ends of their range, 1 and 10,000,000, so the valid sample tests
 * both limits.
 */
const frame = { bundle: 'index-a1', line: 1, column: 10_000_000 };
const report = { kind: 'uncaught', surface: 'chat', errorName: 'TypeError', frames: [frame] };

test('equal error reports have equal texts, in whatever order they were written', () => {
  // Taking kind out lets the second sample put it last, while the first has it at the front.
  const { kind, ...rest } = report;
  const texts = [
    { ...report, eventTrusted: true, sourceKind: 'app' },
    { sourceKind: 'app', ...rest, eventTrusted: true, kind },
  ].map((value) => JSON.stringify(parseRendererErrorReport(value)));
  // Compares the texts, because toEqual on the objects would ignore the order of their keys.
  expect(texts[0]).toBe(texts[1]);
  for (const change of [
    { frames: Array.from({ length: 9 }, () => frame) },
    { frames: [{ ...frame, line: 0 }] },
    { frames: [{ ...frame, bundle: 'index' }] },
    { signature: null },
    { message: 'secret' },
  ]) {
    expect(() => parseRendererErrorReport({ ...report, ...change })).toThrow(/^Invalid renderer diagnostic/);
  }
});

test('a harness failure is logged without what it touched', () => {
  const failure = (details: unknown) => ({ source: 'bridge', operation: 'sessions.list', details });
  const message = 'Cannot read /home/ann/plan for ann@example.org';
  // The path and the mail address are replaced, while the rest of the sentence and the status stay
  // as they were.
  expect(HarnessFailureDiagnosticSchema.parse(failure({ errorMessage: message, errorStatus: 503 }))).toEqual(
    failure({ errorMessage: 'Cannot read [location] for [email]', errorStatus: 503 }),
  );
  // One case per check: a status above 599, an unlisted prefix, a cause beyond the third, an id of
  // the wrong shape and a code with a blank.
  for (const details of [
    { errorStatus: 600 },
    { providerErrorCode: 'x' },
    { cause4Name: 'x' },
    { errorCorrelationId: 'x' },
    { errorCode: 'a b' },
  ]) {
    expect(() => HarnessFailureDiagnosticSchema.parse(failure(details))).toThrow('Invalid diagnostic');
  }
});
