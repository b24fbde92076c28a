/*
 * Runs ingestNativeChatFiles against a fake main process and compares the requests that went out
 * with the answer that came back. The tests cover the order of files and chunks, the way back
 * after a failure, and refusals that must come before the first request. Each setUp starts its own
 * handle counter and request log, so the expected handle numbers begin at 1 in each test.
 */
import { expect, test } from 'vitest';
import { ipcFailure, ipcSuccess } from '../main/contracts/ipc/envelope.ts';
import { ingestNativeChatFiles } from './attachments.ts';
import { fakeMessaging } from './testing/messaging.ts';

const organizationId = '8c0e2c6a-5a52-4f0c-9d1b-0d3d0b6f3f10';
const uploadId = '0b4e1f52-7f2b-4d5e-9b1a-3d2f1c0e9a88';

/** Answers like the main process, with one handle for each file; `failing` names the request that it refuses. */
function setUp(failing: (request: any) => boolean = () => false, paths: Record<string, string> = {}) {
  let handles = 0;
  // The metadata of begun uploads. A finish request carries only the upload's id, so its answer is
  // built from the last entry here, which is enough while uploads run one after another.
  const files: any[] = [];
  const { messaging, sent } = fakeMessaging((request) => {
    if (failing(request)) return ipcFailure('not-authorized', 'No.');
    if (request.kind === 'begin') files.push(request);
    const file = request.kind === 'disk' ? request.files[0] : request.kind === 'finish' && files.at(-1);
    if (request.kind === 'begin') return ipcSuccess({ uploadId });
    // Requests that yield no attachment, such as write, cancel and release, are answered with
    // null.
    if (!file) return ipcSuccess(null);
    const { displayName, mimeType, byteSize } = file;
    handles += 1;
    return ipcSuccess([{ attachmentHandleId: `attachment_0000${handles}`, displayName, mimeType, byteSize }]);
  }, paths);
  const ingest = (...chosen: File[]) => ingestNativeChatFiles(messaging, organizationId, chosen);
  const kinds = () => sent.map(({ request }) => request.kind);
  return { ingest, sent, kinds };
}

/** A file that claims a size without holding it. */
function fileOf(name: string, size: number, type = ''): File {
  // An own property hides the size getter of File, so a size of 2 GiB can be tested without
  // holding the bytes.
  return Object.defineProperty(new File([], name, { type }), 'size', { value: size });
}

const failed = ipcFailure('invalid-request', 'The attachments could not be added. Try again.');

test('files come in their order, by path or in chunks', async () => {
  const { ingest, sent, kinds } = setUp(undefined, { 'plan.txt': '/home/ann/plan.txt' });
  // 251 does not divide the chunk size, so the chunks start with different values: 0, then 262,144
  // % 251 = 100, then 200. With 256 each would start at 0, and swapped full chunks would go
  // unseen.
  const bytes = new Uint8Array(600_000).map((_, index) => index % 251);
  const answer = await ingest(
    new File([bytes], 'image.png', { type: 'image/png' }),
    new File(['plan'], 'plan.txt'),
    new File([], 'empty'),
  );
  expect(answer).toMatchObject({
    ok: true,
    value: [{ displayName: 'image.png' }, { displayName: 'plan.txt' }, { displayName: 'empty' }],
  });
  // 600,000 bytes make three writes, the last of 75,712 bytes. The file with a known path takes
  // one disk request, and the empty one is begun and finished without a write.
  expect(kinds()).toEqual(['begin', 'write', 'write', 'write', 'finish', 'disk', 'begin', 'finish']);
  const chunks = sent.flatMap(({ request }) => (request.kind === 'write' ? [request] : []));
  expect(chunks.map(({ offset }) => offset)).toEqual([0, 262_144, 524_288]);
  const received = await new Blob(chunks.map((chunk) => chunk.bytes)).arrayBuffer();
  expect(new Uint8Array(received)).toEqual(bytes);
  expect(sent[5]?.request.files[0]).toMatchObject({ mimeType: 'application/octet-stream' });
});

test('a name that only some systems allow keeps no file out', async () => {
  // The path of this file is known but holds a line break, so the file must go through an upload.
  // In the shown name the break becomes a space and the backslash an underscore.
  const name = 'Final\nreport\\2.txt';
  const { ingest, kinds } = setUp(undefined, {
    [name]: `/home/ann/${name}`,
    'plan.txt': '/home/ann/plan.txt',
  });
  expect(await ingest(new File(['x'], name), new File(['plan'], 'plan.txt'))).toMatchObject({
    value: [{ displayName: 'Final report_2.txt' }, { displayName: 'plan.txt' }],
  });
  expect(kinds()).toEqual(['begin', 'write', 'finish', 'disk']);
});

test('one failing file takes back everything', async () => {
  const { ingest, sent, kinds } = setUp((request) => request.kind === 'write');
  expect(await ingest(new File([], 'one'), new File([], 'two'), new File(['three'], 'three'))).toEqual(
    failed,
  );
  // The third file fails at its first write: its upload is cancelled, then the handles of the two
  // finished files are released, one request for each.
  expect(kinds().slice(-4)).toEqual(['write', 'cancel', 'release', 'release']);
  expect(sent.slice(-2).map(({ request }) => request.attachmentHandleIds)).toEqual([
    ['attachment_00001'],
    ['attachment_00002'],
  ]);
});

test('nothing is sent when one of the files cannot be taken', async () => {
  const { ingest, sent } = setUp();
  const small = new File(['x'], 'x');
  // In order: no file, one more than the limit of twenty, a name with a slash, a type with a
  // parameter, and a plain object posing as a file. Where a good file comes first, sending before
  // all are checked would show in the log.
  const refused: File[][] = [
    [],
    Array.from({ length: 21 }, () => small),
    [small, new File([], 'a/b')],
    [small, new File([], 'a', { type: 'text/plain; charset=utf-8' })],
    [{ name: 'a', size: 1, type: '' } as File],
  ];
  for (const files of refused) expect(await ingest(...files)).toEqual(failed);

  const message = async (file: File) => {
    const answer = await ingest(small, file);
    return answer.ok ? '' : answer.error.message;
  };
  expect(await message(fileOf('scan.pdf', 60 * 2 ** 20))).toContain('“scan.pdf” is larger than 50 MB');
  expect(await message(fileOf('all.zip', 2 ** 31))).toContain('“all.zip” is larger than 1 GB');
  // The long name is cut with an ellipsis while the end of the sentence stays whole.
  const long = await message(fileOf('n'.repeat(255), 2 ** 31));
  expect(long).toMatch(/^“n+…” is larger.*in your message\.$/);
  expect(long).toHaveLength(256);
  expect(sent).toEqual([]);
});
