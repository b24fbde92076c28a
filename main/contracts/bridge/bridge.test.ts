/*
 * Checks the bridge's records at their edges, calling safeParse on each schema so that a refusal
 * shows as a result and not as an exception. The tables pair inputs just inside a limit with
 * inputs just past it. The other tests start from a record that fits and change one thing, so the
 * change alone can explain a refusal. No state is shared between the tests.
 */
import { expect, test } from 'vitest';
import { RuntimeBridgeSessionUiValueSchema } from './chats.ts';
import { RuntimeBridgeEventSchema } from './events.ts';
import {
  RuntimeBridgeArtifactPreviewChunkBase64Schema,
  RuntimeBridgeNativeAttachmentSelectionListSchema,
} from './files.ts';
import { RUNTIME_BRIDGE_OPERATIONS } from './operations.ts';
import { Base64UrlSchema, RuntimeHarnessStatusSchema, RuntimeWebOriginSchema } from './protocol.ts';

// Port 443 is the default for https, so it drops out of the origin, while 5173 stays. The refused
// rows each break one rule: plain http to a name, a user name, a path, a query, a fragment,
// another scheme, no scheme.
test.each([
  ['https://app.example.com:443/', 'https://app.example.com'],
  ['http://127.0.0.1:5173', 'http://127.0.0.1:5173'],
  ['http://[::1]:5173/', 'http://[::1]:5173'],
  ['http://localhost:5173', undefined],
  ['https://me@example.com', undefined],
  ['https://example.com/a', undefined],
  ['https://example.com/?a', undefined],
  ['https://example.com/#a', undefined],
  ['ftp://example.com', undefined],
  ['example.com', undefined],
])('%s as a web origin: %s', (text, expected) => {
  const { data, error } = RuntimeWebOriginSchema.safeParse(text);
  expect(data).toBe(expected);
  // Exactly one message also shows that the origin step did not run after the refusal; for
  // "example.com" it would throw.
  if (!expected)
    expect(error?.issues.map(({ message }) => message)).toEqual(['Runtime web origin is invalid.']);
});

test.each([
  [349_524, '==', true],
  [349_524, 'A=', false],
  [349_524, 'AA', false],
  [349_528, '==', false],
  [4, '=', false],
])('a preview chunk of %d characters ending in %s: %s', (length, end, expected) => {
  // The text is longer than the title says: 349,524 + 2 + 2 gives 349,528 characters. The last row
  // gives 7, which is no multiple of four, so base64Text has to refuse it; the size sum alone
  // would let it pass.
  const text = 'A'.repeat(length + 2) + end;
  expect(RuntimeBridgeArtifactPreviewChunkBase64Schema.safeParse(text).success).toBe(expected);
});

test('a picked file is listed once', () => {
  const file = {
    schemaVersion: 1,
    attachmentHandleId: 'attachment_0123456789',
    displayName: 'a',
    mimeType: 'text/plain',
    byteSize: 0,
  };
  const { error } = RuntimeBridgeNativeAttachmentSelectionListSchema.safeParse([file, file]);
  // The array must match in length too, so the first copy, at index 0, raises no issue of its own.
  expect(error?.issues).toMatchObject([{ path: [1, 'attachmentHandleId'] }]);
});

test('a browser has fewer choices than the desktop window', () => {
  expect(Object.keys(RUNTIME_BRIDGE_OPERATIONS)).toHaveLength(39);
  const retry = { kind: 'retry', id: 'prt_1', attempt: 1, message: 'Again', nextAttemptAt: null };
  const event = { schemaVersion: 1, kind: 'message.part.upserted', sessionId: 'ses_1', messageId: 'msg_1' };
  expect(RuntimeBridgeEventSchema.safeParse({ ...event, part: retry }).success).toBe(true);
  // A strict record refuses an unknown key even when its value is null.
  expect(RuntimeBridgeEventSchema.safeParse({ ...event, part: { ...retry, failure: null } }).success).toBe(
    false,
  );

  // Builds the smallest state with one chat, so that the two calls below differ in the draft's
  // agent alone.
  const value = (selectedAgent: string | null) => {
    const draft = {
      text: '',
      attachmentHandleIds: [],
      workspaceReferenceIds: [],
      selectedModelId: null,
      selectedAgent,
      modelVariant: null,
      skillSelections: [],
      connectorServerIds: [],
    };
    const chat = {
      sessionId: 'ses_1',
      unread: false,
      draft,
      history: [],
      followUps: [],
      todoExpanded: false,
    };
    return {
      generalExpanded: true,
      selectedSessionId: null,
      navigationHistory: [],
      navigationIndex: -1,
      workspaces: [],
      sessions: [chat],
    };
  };
  expect(RuntimeBridgeSessionUiValueSchema.safeParse(value(null)).success).toBe(true);
  expect(RuntimeBridgeSessionUiValueSchema.safeParse(value('build')).success).toBe(false);
});

test('secrets and reasons keep to their alphabet', () => {
  expect(Base64UrlSchema.safeParse(`${'a'.repeat(31)}-`).success).toBe(true);
  // The first text is 33 characters long and within the range, so its "=" is what fails; the
  // second is one character short.
  expect([`${'a'.repeat(32)}=`, 'a'.repeat(31)].some((text) => Base64UrlSchema.safeParse(text).success)).toBe(
    false,
  );
  const status = { schemaVersion: 1, phase: 'degraded', sequence: 0, enteredAt: '2026-03-01T10:00:00.000Z' };
  const accepts = (reasonCode: string) =>
    RuntimeHarnessStatusSchema.safeParse({ ...status, reasonCode }).success;
  expect(accepts('engine.start-failed')).toBe(true);
  expect(['engine..start', 'Engine', 'a'.repeat(97)].some(accepts)).toBe(false);
});
