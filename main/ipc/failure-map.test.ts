/*
 * Checks how thrown errors become the fixed codes and sentences that the window sees. Plain errors
 * dressed with a name and a code go through `mapIpcFailure`, and the whole answer is compared. The
 * later tests cover the messages that vary: a local obstacle found in a cause, and a file refusal
 * that `attachmentRefusal` must be able to read back from the text alone.
 */
import { expect, test } from 'vitest';
import { attachmentRefusal, oversizedChatAttachment } from '../contracts/ipc/attachments.ts';
import { UntrustedIpcSenderError, mapIpcFailure } from './failure-map.ts';
import { ProductContractError } from '../contracts/product-api/primitives/index.ts';
import { ForeignSchemaError } from '../local-data/sqlite.ts';
import { productResultFromError } from '../product/context/results.ts';
import { DesktopContractError } from '../contracts/ipc/fields.ts';

/**
 * Sets the name on a plain `Error`, which is enough because the mapping looks at `name` and
 * `code`, not at the class. Without a code the property is absent altogether.
 */
function failure(name: string, code?: string): Error {
  return Object.assign(new Error('secret detail'), { name, ...(code && { code }) });
}

// `runtime_rotated` has no sentence of its own and falls back to the row's general one. `toString`
// and `constructor` exist on every plain object, so they show that inherited members are not taken
// for table entries.
test.each<[unknown, string, string]>([
  [new DesktopContractError('x'), 'invalid-request', 'The desktop request was invalid.'],
  [new ProductContractError('x'), 'invalid-request', 'The product request was invalid.'],
  [new UntrustedIpcSenderError(), 'not-authorized', 'The desktop request was not authorized.'],
  [failure('LocalVoiceControllerError', 'cancelled'), 'cancel-failed', 'Local transcription was cancelled.'],
  [failure('ArtifactPreviewServiceError', 'changed'), 'conflict', 'The file changed outside the editor.'],
  [
    failure('DesktopPrivateHarnessApplicationError', 'runtime_rotated'),
    'not-ready',
    'Local chat state is unavailable.',
  ],
  [
    failure('DesktopPrivateHarnessApplicationError', 'toString'),
    'not-ready',
    'Local chat state is unavailable.',
  ],
  [failure('constructor', 'changed'), 'internal-error', 'The desktop operation could not be completed.'],
  ['thrown text', 'internal-error', 'The desktop operation could not be completed.'],
])('%s is answered %s', (error, code, message) => {
  // Comparing the whole envelope also proves that `secret detail` does not leak into it.
  expect(mapIpcFailure(error)).toEqual({ schemaVersion: 1, ok: false, error: { code, message } });
});

test.each([
  ['There is no space left on the disk.', Object.assign(new Error('full'), { code: 'ENOSPC' })],
  ['Update Ostrel to continue.', new ForeignSchemaError('Mail store version 9 is newer than this build.')],
])('“%s” stands in for the usual sentence, however deep the cause lies', (message, cause) => {
  const error = Object.assign(new Error('x', { cause }), { name: 'DesktopPrivateHarnessApplicationError' });
  // The code still comes from the outer error; only the sentence comes from the cause.
  expect(mapIpcFailure(error).error).toEqual({ code: 'not-ready', message });
  expect(productResultFromError(cause)).toMatchObject({ issue: 'unknown', message });
});

test('only the refusal of a large file speaks for itself, within what the window accepts', () => {
  // The message is 255 + 14 = 269 characters long, so it has to be cut to 256.
  const error = Object.assign(new Error(`${'n'.repeat(255)} is too large.`), {
    name: 'ChatAttachmentTooLargeError',
  });
  const { message } = mapIpcFailure(error).error;
  expect(message).toHaveLength(256);
  expect(message.startsWith('nnn')).toBe(true);
});

/**
 * The name itself contains a closing quote and the words “is larger”, so reading it back must not
 * stop at the first match.
 */
const FILE = { displayName: 'Plan ” is larger.png', mimeType: 'application/zip', byteSize: 2_000_000_000 };

test.each([
  [oversizedChatAttachment({ ...FILE, mimeType: 'image/png' }), { reason: 'size', name: FILE.displayName }],
  [
    oversizedChatAttachment({ ...FILE, displayName: 'n'.repeat(255) }),
    { reason: 'size', name: expect.stringMatching(/^n{50,}…$/) },
  ],
  [failure('DesktopNativeResourcePickerError', 'selection_invalid'), { reason: 'count' }],
  [failure('DesktopNativeDialogError', 'dialog_active'), { reason: 'dialog-open' }],
  [new Error('x'), { reason: 'unknown' }],
])('the window can read why files were refused: %s', (error, expected) => {
  // Only the sentence is handed over, so changing its wording on one side alone breaks the
  // reading.
  const refusal = attachmentRefusal(mapIpcFailure(error).error.message);
  expect(refusal).toEqual(expected);
});
