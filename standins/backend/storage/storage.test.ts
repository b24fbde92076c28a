/*
 * Drives the storage endpoints of a started backend over HTTP, through signed-in desktops and
 * plain fetch calls. One backend, one member and one task are made up front and shared, while
 * tests that upload reserve places of their own, so their files do not collide. The usual path is
 * reserve, then put with the returned place, then either a check of the response or refusal, which
 * digs the status out of the body.
 */
import { randomUUID } from 'node:crypto';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { sha256 } from '../../../main/support/digest.ts';
import { BackendControl } from '../control/listener.ts';
import { type Backend, startBackend } from '../main.ts';
import { Desktop } from '../testing/desktop.ts';

let backend: Backend;
let mara: Desktop;
let taskId: string;
beforeAll(async () => {
  backend = await startBackend({ control: true });
  mara = await Desktop.signedIn(backend, 'mara');
  taskId = (await mara.newTask('With files')).task.id;
});
afterAll(() => backend.close());

/**
 * The size is given as content.length, which counts UTF-16 units and equals the byte count only
 * for ASCII text such as 'hello'.
 */
async function reserve(content: string) {
  return mara.rpc('reserve_comment_attachment', {
    attachment_byte_size: content.length,
    attachment_file_name: 'a.txt',
    attachment_mime_type: 'text/plain',
    attachment_sha256: sha256(content),
    target_task_id: taskId,
  });
}

/**
 * Sends the metadata from the reservation back as base64 of its JSON; the first test shows that an
 * upload with other metadata is refused.
 */
function put(member: Desktop, { attachment, upload_user_metadata: metadata }: any, content: string) {
  return fetch(`${backend.origin}/storage/v1/object/comment-attachments/${attachment.object_path}`, {
    method: 'POST',
    headers: {
      apikey: backend.publishableKey,
      authorization: `Bearer ${member.token}`,
      'x-metadata': Buffer.from(JSON.stringify(metadata)).toString('base64'),
    },
    body: content,
  });
}

/** As with the hosted storage, the real status of a refusal stands in its body. */
async function refusal(sent: Promise<Response>): Promise<string> {
  const response = await sent;
  expect(response.status).toBe(400);
  return ((await response.json()) as { statusCode: string }).statusCode;
}

test('a place takes only its own file, from who reserved it, and once', async () => {
  // The refused attempts must leave the place usable, as the upload after them succeeds. 'hullo'
  // has the same length as 'hello', so only the hash tells them apart. The last attempt gets 409
  // and not 403, because the reservation still stands while the object already exists.
  const place = await reserve('hello');
  const tomas = await Desktop.signedIn(backend, 'tomas');
  expect(await refusal(put(tomas, place, 'hello'))).toBe('403');
  expect(await refusal(put(mara, place, 'hullo'))).toBe('400');
  expect(await refusal(put(mara, { ...place, upload_user_metadata: {} }, 'hello'))).toBe('400');
  expect((await put(mara, place, 'hello')).status).toBe(200);
  expect(await refusal(put(mara, place, 'hello'))).toBe('409');
});

test('a comment sent again with its files uploaded anew is the same comment', async () => {
  const key = randomUUID();
  // Reserves a new place at each call, so the attachment paths differ while the comment key stays
  // the same.
  const comment = async (uploads: boolean) => {
    const place = await reserve('hello');
    if (uploads) await put(mara, place, 'hello');
    const input = { comment_body: 'Here', comment_key: key, target_task_id: taskId };
    return mara.rpc('finalize_task_comment', { ...input, comment_attachments: [place.attachment] });
  };
  // The failed attempt must not use up the key: the next call with it has to create the comment.
  await expect(comment(false)).rejects.toThrow('attachment_not_reserved');
  const first = await comment(true);
  expect(await comment(true)).toEqual(first);
});

test('a download address ends after the time that was asked for', async () => {
  const place = await reserve('hello');
  await put(mara, place, 'hello');
  const path = `/storage/v1/object/sign/comment-attachments/${place.attachment.object_path}`;
  expect((await mara.call('POST', path, {})).status).toBe(400);
  const { body } = await mara.call('POST', path, { expiresIn: 200 });
  const download = () => fetch(`${backend.origin}/storage/v1${body.signedURL}`);
  expect(await (await download()).text()).toBe('hello');
  // Moves the clock 1 ms past the 200 seconds asked for, so that the same address, fetched a
  // second time, is refused. The clock belongs to the shared backend and stays shifted for the
  // test that follows.
  if (backend.control)
    await new BackendControl(backend.control).change({ change: 'shift_clock', milliseconds: 200_001 });
  expect((await download()).status).toBe(400);
});

test('an upload in pieces keeps to its protocol', async () => {
  // No upload is called "some", so the three answers show the order of the checks: protocol
  // version (412), then content type (415), and only then the upload itself (404).
  const status = async (method: string, headers: Record<string, string>) =>
    (await mara.call(method, '/storage/v1/upload/resumable/some', undefined, headers)).status;
  const version = { 'tus-resumable': '1.0.0' };
  expect(await status('PATCH', { 'content-type': 'application/offset+octet-stream' })).toBe(412);
  expect(await status('PATCH', version)).toBe(415);
  expect(await status('PATCH', { ...version, 'content-type': 'application/offset+octet-stream' })).toBe(404);
});
