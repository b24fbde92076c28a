/*
 * Tests the native chat channel against a staging area made of mocks. They follow an attachment
 * whose window has gone, uploads whose document or channel ends, and errors on their way to the
 * window. `setUp` opens the channels and lets a test replace single staging operations.
 */
import { expect, test, vi } from 'vitest';
import { NATIVE_CHAT_CHANNEL } from '../../contracts/ipc/channels.ts';
import { ipcFailure } from '../../contracts/ipc/envelope.ts';
import { DesktopChatProductActionError } from '../../contracts/ipc/native-chat.ts';
import { openTestChannels, TestPage } from '../testing/window.ts';

const organizationId = '8c0e2c6a-5a52-4f0c-9d1b-0d3d0b6f3f10';
const uploadId = '0b4e1f52-7f2b-4d5e-9b1a-3d2f1c0e9a88';
const file = { displayName: 'a.txt', mimeType: 'text/plain', byteSize: 1 };
const attachment = { ...file, attachmentHandleId: 'attachment_00001' };
const finish = { kind: 'finish', organizationId, uploadId };
const link = { kind: 'resolve-file', organizationId, sessionId: 's', href: 'a.txt' };
const unavailable = ipcFailure('not-authorized', 'The native chat action is unavailable.');

/**
 * `actions` can stay empty because no request in these tests reaches it.
 */
function setUp(change: object = {}) {
  const staging = {
    begin: async () => ({ uploadId }),
    write: vi.fn(),
    finish: async (): Promise<unknown> => [attachment],
    cancel: vi.fn(),
    release: vi.fn(async () => undefined),
    cancelSender: vi.fn(async () => undefined),
    ...change,
  };
  const resolveSessionFile = vi.fn(async () => attachment);
  const nativeChat = { staging, actions: {}, resolveSessionFile } as never;
  const channels = openTestChannels({ nativeChat });
  const ask = (request: object, from?: TestPage) => channels.ask(NATIVE_CHAT_CHANNEL, request, from);
  return { ...channels, ask, staging, resolveSessionFile };
}

test('an attachment that its window never receives is released', async () => {
  // Keeps `finish` pending, so that another page can be shown between the request and its answer.
  const finished = Promise.withResolvers<unknown>();
  const { ask, page, show, staging } = setUp({ finish: () => finished.promise });
  const answer = ask(finish, page);
  show(new TestPage(2));
  finished.resolve([attachment]);
  expect(await answer).toEqual(unavailable);
  expect(staging.release).toHaveBeenCalledWith(
    expect.objectContaining({ organizationId, attachmentHandleIds: [attachment.attachmentHandleId] }),
  );

  // The other way to lose an attachment: a size of -1 fails parsing, yet the handle can still be
  // read from the raw value and is released.
  const broken = setUp({ finish: async () => [{ ...attachment, byteSize: -1 }] });
  expect(await broken.ask(finish)).toEqual(unavailable);
  expect(broken.staging.release).toHaveBeenCalledOnce();
});

test('the uploads of a document end with it, and with the channel', async () => {
  const { ask, page, staging, close } = setUp();
  // Two requests from one page must lead to one watch, hence the single cancellation expected
  // below.
  await ask({ kind: 'begin', organizationId, ...file });
  await ask(finish);
  // A navigation within the same document leaves the uploads alone; the next one replaces the
  // document.
  page.navigate(true);
  expect(staging.cancelSender).not.toHaveBeenCalled();
  page.navigate();
  expect(staging.cancelSender.mock.calls).toEqual([[page.id]]);
  // The page outlived its navigation and is still followed, so closing cancels once more: 1 + 1 =
  // 2 calls.
  close();
  expect(staging.cancelSender).toHaveBeenCalledTimes(2);
  expect(page.listening()).toBe(0);
});

// The second error is a plain `Error` with a name and a code, because the handler knows that kind
// by its name and not by its class. The third carries a path in its message that must not appear
// in the answer.
test.each([
  [new DesktopChatProductActionError('invalid_request'), 'invalid-request'],
  [
    Object.assign(new Error('x'), { name: 'DesktopPrivateHarnessApplicationError', code: 'not_found' }),
    'not-found',
  ],
  [new Error('/home/ann/secret'), 'not-authorized'],
])('a failed action keeps its reasons to itself: %#', async (error, code) => {
  const { ask, resolveSessionFile } = setUp();
  resolveSessionFile.mockRejectedValue(error);
  const answer = await ask(link);
  expect(answer.error.code).toBe(code);
  expect(JSON.stringify(answer)).not.toContain('secret');
});
