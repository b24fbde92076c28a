/*
 * Sends real files to a backend that the tests start, and checks what arrives, what comes back and
 * what each failure reports. Comment attachments are uploaded, downloaded and previewed in the
 * first half; files handed to a connector tool follow in the second. The helpers build a service
 * for each call, with the backend's address and a signed-in member, while the control channel
 * makes chosen requests fail. Backend, member, task and folder are shared by all tests, so file
 * names must differ between them.
 */
import { randomBytes, randomUUID } from 'node:crypto';
import { appendFile, mkdtemp, readFile, readdir, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { BackendControl } from '../../standins/backend/control/listener.ts';
import { startBackend, type Backend } from '../../standins/backend/main.ts';
import { Desktop } from '../../standins/backend/testing/desktop.ts';
import { mimeTypeFor } from '../contracts/media/file-types.ts';
import { productOk } from '../contracts/product/result.ts';
import { CollaborationRepository } from '../repositories/collaboration.ts';
import { ConnectorOutgoingFilesRepository } from '../repositories/outgoing-files.ts';
import { signedInTransport } from '../repositories/testing/transports.ts';
import {
  CloudTaskCommentDownloadService,
  ConnectorFileFailure,
  SupabaseCommentAttachmentTransfer,
  SupabaseConnectorOutgoingFileTransfer,
  sendConnectorLocalFiles,
  taskCommentAttachmentId,
} from './transfers.ts';

const MiB = 1024 * 1024;

let backend: Backend;
let control: BackendControl;
let member: Awaited<ReturnType<typeof signedInTransport>>;
let taskId: string;
let folder: string;
beforeAll(async () => {
  backend = await startBackend({ control: true });
  // The channel exists because the backend was started with control: true; the condition narrows
  // its type.
  if (backend.control) control = new BackendControl(backend.control);
  member = await signedInTransport(backend);
  taskId = (await member.desktop.newTask('Send the report')).task.id;
  folder = await mkdtemp(path.join(tmpdir(), 'transfers-'));
});
// Clears the channel between tests, so that a fault one test left unused cannot strike the next.
beforeEach(() => control.reset());
afterAll(async () => {
  await backend.close();
  await rm(folder, { recursive: true });
});

async function file(name: string, size: number) {
  const place = path.join(folder, name);
  // Random content makes swapped, shifted or cut bytes visible in a comparison, which a file of
  // equal bytes would hide.
  const content = randomBytes(size);
  await writeFile(place, content);
  return { place, content };
}

const cloud = () => ({ supabaseUrl: backend.origin, publishableKey: backend.publishableKey });

/**
 * A mock so that a test can count how often a token is fetched. It reads the member's token at the
 * time of the call.
 */
const getAccessToken = vi.fn(async () => member.desktop.token ?? null);

/** The transfer of comment files, with handles that are the paths of this test's files. */
function commentFiles(sizes: Readonly<Record<string, number>>, beforeReservation = async () => {}) {
  // The keys are paths and the values are the sizes claimed for them, which may differ from the
  // real ones on purpose.
  const places = Object.keys(sizes);
  const repository = new CollaborationRepository(member.transport);
  const transfer = new SupabaseCommentAttachmentTransfer({
    ...cloud(),
    getAccessToken,
    collaboration: {
      async reserveCommentAttachment(...request) {
        // Gives a test the moment just before space is reserved, when it can still alter the file.
        await beforeReservation();
        return repository.reserveCommentAttachment(...request);
      },
    },
    resources: {
      async resolveInputAttachment({ attachmentHandleId }) {
        // The number after the colon is the index into places: attachment_of_test:1 leads to the
        // second path.
        const place = places[Number(attachmentHandleId.split(':')[1])] ?? '';
        const displayName = path.basename(place);
        const byteSize = sizes[place] ?? -1;
        return { uri: pathToFileURL(place).href, displayName, mimeType: mimeTypeFor(place), byteSize };
      },
    },
  });
  return transfer.prepare({
    organizationId: member.organizationId,
    taskId,
    attachmentHandleIds: places.map((_, index) => `attachment_of_test:${index}`),
  });
}

async function commentWith(attachments: Awaited<ReturnType<typeof commentFiles>>) {
  // A new idempotency key each time, so that two calls make two comments even with the same text.
  const comment = { taskId, body: 'Here it is.', attachments, idempotencyKey: randomUUID() };
  return new CollaborationRepository(member.transport).addComment(comment);
}

/**
 * The callback takes the place of the save dialog: it gets the suggested name and returns a path,
 * or null for no choice.
 */
function downloads(chooseDestination: (suggested: string) => string | null) {
  const { organizationId, userId } = member;
  return new CloudTaskCommentDownloadService({
    ...cloud(),
    context: {
      active: async () => ({ organizationId, userId }),
      run: async (operation) => productOk(await operation()),
    },
    cloud: new CollaborationRepository(member.transport),
    dialog: { chooseDestination: async ({ suggestedName }) => chooseDestination(suggestedName) },
  });
}

test('files of 50 MiB and of nothing go up with a comment and come down bit for bit', async () => {
  const large = await file('con.txt', 50 * MiB);
  const empty = await file('empty.csv', 0);
  // The mock is shared by the whole file, so earlier calls are cleared before these are counted:
  // two files, two tokens.
  getAccessToken.mockClear();
  const comment = await commentWith(await commentFiles({ [large.place]: 50 * MiB, [empty.place]: 0 }));
  // A token may run out while a large file is on its way.
  expect(getAccessToken).toHaveBeenCalledTimes(2);
  expect(comment.attachments.map(({ fileName }) => fileName)).toEqual(['con.txt', 'empty.csv']);
  const target = await mkdtemp(path.join(folder, 'saved-'));
  const service = downloads((name) => path.join(target, name));
  for (const { objectKey } of comment.attachments) {
    // A download names an attachment by an id derived from the comment and the object key, not by
    // the key itself.
    const attachmentId = taskCommentAttachmentId(comment.id, objectKey);
    const selection = { taskId, commentId: comment.id, attachmentId };
    expect(await service.download(selection)).toEqual(productOk({ status: 'saved' }));
  }
  // A device's name would not become a file everywhere.
  expect((await readdir(target)).toSorted()).toEqual(['attachment-con.txt', 'empty.csv']);
  expect((await readFile(path.join(target, 'attachment-con.txt'))).equals(large.content)).toBe(true);
});

test('a download that is cut or gets other bytes says so and leaves nothing behind', async () => {
  const { place } = await file('cut.pdf', 3 * MiB);
  const comment = await commentWith(await commentFiles({ [place]: 3 * MiB }));
  const target = await mkdtemp(path.join(folder, 'cut-'));
  const attachmentId = taskCommentAttachmentId(comment.id, comment.attachments[0]?.objectKey ?? '');
  // Each attempt gets a new service but the same destination, so anything a failed one left there
  // would show at the end.
  const download = (signal?: AbortSignal) =>
    downloads(() => path.join(target, 'cut.pdf')).download(
      { taskId, commentId: comment.id, attachmentId },
      signal,
    );
  const signed = { method: 'GET', path: '/storage/v1/object/sign/*' };
  // Broken off in the middle, the download fails in a way that the caller may try again.
  await control.fail({ ...signed, action: { kind: 'close', when: 'halfway' } });
  await expect(download()).rejects.toMatchObject({
    message: 'The attachment could not be saved.',
    retryable: true,
  });
  // The answer is a success with exactly the expected 3 MiB, so neither status nor length gives it
  // away; only comparing the content can.
  await control.fail({ ...signed, action: { kind: 'answer', status: 200, body: 'x'.repeat(3 * MiB) } });
  await expect(download()).rejects.toThrow('Attachment download failed integrity verification.');
  // The backend never answers, so the caller's signal ends the wait after 200 ms. That counts as a
  // cancelled download and not as an error.
  await control.fail({ ...signed, action: { kind: 'silence' } });
  expect(await download(AbortSignal.timeout(200))).toEqual(productOk({ status: 'cancelled' }));
  // Covers partly written files too: the folder must be empty, not merely lack cut.pdf.
  expect(await readdir(target)).toEqual([]);
});

test('only a small picture of a comment is shown in place', async () => {
  const image = await file('photo.png', 2000);
  const sheet = await file('sheet.xlsx', 2000);
  const comment = await commentWith(await commentFiles({ [image.place]: 2000, [sheet.place]: 2000 }));
  const [photoId = '', sheetId = ''] = comment.attachments.map(({ objectKey }) =>
    taskCommentAttachmentId(comment.id, objectKey),
  );
  // The destination callback returns null because a preview goes into the result and not to a
  // chosen place.
  const preview = (attachmentId: string, commentId = comment.id) =>
    downloads(() => null).preview({ taskId, commentId, attachmentId });
  // The content is random, so the image/png here cannot come from the bytes; it follows from the
  // file name.
  const dataUrl = `data:image/png;base64,${image.content.toString('base64')}`;
  expect(await preview(photoId)).toEqual(productOk({ dataUrl }));
  await expect(preview(sheetId)).rejects.toThrow('Image preview is unavailable.');
  const other = await commentWith([]);
  // The attachment exists and belongs to the same task, but it must also belong to the comment
  // named in the request.
  await expect(preview(photoId, other.id)).rejects.toThrow('Comment attachment access is unavailable.');
});

test('a file that is not the chosen one any more is not sent', async () => {
  const { place } = await file('draft.md', 2 * MiB);
  const link = path.join(folder, 'link.md');
  await symlink(place, link);
  // A symbolic link is refused even though it leads to a file of the right size.
  await expect(commentFiles({ [link]: 2 * MiB })).rejects.toThrow('Task attachment could not be opened.');
  // The file holds 2 MiB while the selection claims 7 bytes.
  await expect(commentFiles({ [place]: 7 })).rejects.toThrow('Task attachment changed after selection.');
  // The size is right at the start and four bytes too large once the reservation is asked for, so
  // the first check passes and a later one has to notice.
  const sending = commentFiles({ [place]: 2 * MiB }, () => appendFile(place, 'more'));
  await expect(sending).rejects.toThrow('Task attachment changed during upload.');
});

test('a refused upload tells why by its code', async () => {
  const { place } = await file('refused.txt', 10);
  // Pairs each storage status with the code the caller sees; the error carries the status as well.
  for (const [status, code] of [
    [401, 'unauthenticated'],
    [404, 'failed_precondition'],
    [409, 'conflict'],
    [503, 'unavailable'],
  ] as const) {
    await control.fail({
      path: '/storage/v1/object/comment-attachments/*',
      action: { kind: 'answer', status },
    });
    await expect(commentFiles({ [place]: 10 })).rejects.toMatchObject({ code, status });
  }
});

function connectorTransfer(waits: number[] = []) {
  return new SupabaseConnectorOutgoingFileTransfer({
    ...cloud(),
    // Another token each time, as after an hour of uploading.
    getAccessToken: async () => (await Desktop.signedIn(backend, 'mara')).token ?? null,
    connectorOutgoingFiles: new ConnectorOutgoingFilesRepository(member.transport),
    // Records the failure count and returns at once, so retries cost no time and a test can see
    // how many there were.
    retryDelay: async (failures) => void waits.push(failures),
  });
}

/**
 * The attachments are of unknown type so that malformed ones can be passed as well.
 */
function sendMail(attachments: readonly unknown[], transfer = connectorTransfer()) {
  const { organizationId } = member;
  return sendConnectorLocalFiles({
    toolName: 'mail.outlook_mail_send_mail',
    arguments: { subject: 'Report', attachments },
    // Lets each call through.
    authorize: async () => undefined,
    upload: (local, signal) =>
      transfer.upload({ organizationId, serverId: randomUUID(), file: local, signal }),
    signal: new AbortController().signal,
  });
}

// The 13 MiB file travels in several PATCH requests, three of which are made to fail in different
// ways.
test('a connector gets references in place of files, also when the line breaks again and again', async () => {
  const large = await file('film.zip', 13 * MiB);
  const small = await file('note', 10);
  const pieces = { method: 'PATCH', path: '/storage/v1/upload/resumable/*' };
  // A lost reply, a piece that never arrived, and a storage that is busy.
  await control.fail({ ...pieces, action: { kind: 'close', when: 'after' } });
  await control.fail({ ...pieces, after: 1, action: { kind: 'close', when: 'before' } });
  await control.fail({ ...pieces, after: 1, action: { kind: 'answer', status: 503 } });
  const waits: number[] = [];
  const sent = await sendMail(
    [{ path: large.place }, { path: small.place, name: 'Note.md' }],
    connectorTransfer(waits),
  );
  // The matcher ignores extra fields, so the storage references need not be spelled out. The total
  // is 13,631,488 + 10 bytes, and the second file takes its type from the given name Note.md,
  // since note has no extension.
  expect(sent).toMatchObject({
    totalBytes: 13 * MiB + 10,
    arguments: {
      subject: 'Report',
      attachments: [
        { name: 'film.zip', mimeType: 'application/zip', size: 13 * MiB },
        { name: 'Note.md', mimeType: 'text/markdown', size: 10 },
      ],
    },
  });
  expect(waits.length).toBe(3);
  const calls = await control.calls();
  // One HEAD request per failure: in the tus protocol for resumable uploads it asks how much has
  // arrived, so that sending goes on from there. This matters most after the lost reply, where the
  // piece had already been stored.
  expect(calls.filter(({ method }) => method === 'HEAD')).toHaveLength(3);
});

test('a connector’s file that cannot go says what to do, and the call is not made', async () => {
  const { place } = await file('large.bin', 7 * MiB);
  const transfer = connectorTransfer();
  // Four busy answers with no progress between them are enough to make the transfer give up, and
  // the message names the file.
  await control.fail({
    method: 'PATCH',
    path: '/storage/v1/upload/*',
    times: 4,
    action: { kind: 'answer', status: 503 },
  });
  await expect(sendMail([{ path: place }], transfer)).rejects.toThrow(
    `"large.bin" could not be uploaded: the connection to Ostrel's file storage kept failing.`,
  );
  const link = path.join(folder, 'large-link');
  await symlink(place, link);
  const aside = path.join(folder, 'aside');
  // A second name for the folder itself, which makes a path whose last part is a real file but
  // whose parent is a link.
  await symlink(folder, aside);
  // In order: a missing file, a folder, a link to a file, a file reached through a linked folder,
  // a name that contains a path, and a bare string in place of an object with a path.
  for (const [source, code] of [
    [{ path: `${place}.gone` }, 'file_not_found'],
    [{ path: folder }, 'file_not_allowed'],
    [{ path: link }, 'file_not_allowed'],
    [{ path: path.join(aside, 'large.bin') }, 'file_not_allowed'],
    [{ path: place, name: '../large' }, 'invalid_file_source'],
    ['large.bin', 'invalid_file_source'],
  ] as const) {
    // Turns the rejection into a value, so that class and fields can both be checked. A call that
    // succeeded would give its result here and fail the class check.
    const failure: unknown = await sendMail([source]).catch((error: unknown) => error);
    expect(failure).toBeInstanceOf(ConnectorFileFailure);
    expect(failure).toMatchObject({ code, recovery: expect.stringContaining('Nothing was sent.') });
  }
});
