/*
 * Runs the real transport against a scripted server and checks its calls to edge functions and to
 * storage: where they go, what they carry, and how a bad reply or argument fails. The server uses
 * its answers up in order and records each call it receives, so the calls in a test must follow
 * the order of its answers. A request refused before it is sent uses up none.
 */
import { expect, test } from 'vitest';
import { json, scriptedServer, tokenWith, type Answer } from './testing/scripted-server.ts';
import { FetchCloudTransport, type EdgeCalls } from './transport.ts';

const ID = '0b8b5f3a-6d1c-4f0e-9a51-2f1de0a6c001';
const KEY = 'publishable-key';
/**
 * The umlaut takes two bytes in UTF-8, so the expected x-metadata header also shows which encoding
 * goes into the base64 text.
 */
const METADATA = { file_name: 'Ünder.txt' };

async function transport(...answers: Answer[]) {
  const server = await scriptedServer(...answers);
  const calls = new FetchCloudTransport({
    supabaseUrl: server.url,
    publishableKey: KEY,
    getAccessToken: async () => 'member-token',
  });
  return { calls: calls as EdgeCalls, server };
}

/**
 * Sends the headers just as given, so a test can leave the content type out or announce a length
 * that the body does not have.
 */
const text =
  (body: string, headers: Record<string, string>): Answer =>
  (response) =>
    void response.writeHead(200, headers).end(body);

/**
 * `size` is only what the caller claims. The content stays the five bytes of 'hello', so any
 * number but 5 is a mismatch.
 */
const attachment = (size = 5) => ({
  objectPath: `${ID}/${ID}/${ID}/${ID}/blob`,
  intentId: ID,
  content: new Blob(['hello']),
  mimeType: 'text/plain',
  byteSize: size,
  uploadUserMetadata: METADATA,
});

test('commands go to the function that serves them, and the function’s own code explains a refusal', async () => {
  // Puts the code where the transport looks for the function's own explanation. Whether it comes
  // back as providerCode depends on the code: provider_rate_limited does, something_new gives
  // null.
  const refusal = (code: string, status: number) => json({ error: { code, requestId: 'request-7' } }, status);
  const { calls, server } = await transport(
    json({ ok: 1 }),
    json({ ok: 2 }),
    refusal('provider_rate_limited', 502),
    refusal('something_new', 404),
    refusal('mcp_oauth_redirect_uri_rejected', 400),
    json({}, 429),
    json({}, 413),
  );
  // The shared inbox has a function of its own, which gets the bare command without the operation
  // around it. Other operations, such as listAll below, go to resource-control as a whole.
  expect(await calls.resourceControl({ operation: 'sharedInbox', command: { list: true } })).toEqual({
    ok: 1,
  });
  expect(await calls.resourceControl({ operation: 'listAll' })).toEqual({ ok: 2 });
  expect(server.calls.map(({ path, body }) => [path, JSON.parse(body)])).toEqual([
    ['/functions/v1/shared-inbox', { list: true }],
    ['/functions/v1/resource-control', { operation: 'listAll' }],
  ]);
  expect(server.calls[0]?.headers).toMatchObject({ authorization: 'Bearer member-token' });
  // The code in the body outweighs the status: a 502 by itself would not say that a rate limit was
  // hit.
  await expect(calls.resourceControl({})).rejects.toMatchObject({
    code: 'rate_limited',
    status: 502,
    providerCode: 'provider_rate_limited',
    correlationId: 'request-7',
  });
  // An unfamiliar code falls back to a general message, and the code itself is not passed on.
  await expect(calls.resourceControl({})).rejects.toMatchObject({
    code: 'failed_precondition',
    providerCode: null,
    message: 'The credential operation could not be completed.',
  });
  await expect(calls.mcpOAuthStart({})).rejects.toMatchObject({
    code: 'failed_precondition',
    message: expect.stringContaining('callback URL'),
  });
  // This reply has an empty body, and even its status 429 becomes failed_precondition for this
  // call.
  await expect(calls.mcpOAuthStart({})).rejects.toMatchObject({ code: 'failed_precondition' });
  // Takes the last answer, whose status 413 is reported as a fault of the argument.
  await expect(calls.libraryUsageIngest([])).rejects.toMatchObject({ code: 'invalid_argument' });
});

test('an attachment goes up only to the address that the storage signed for this very object', async () => {
  const signedPath = `/object/upload/sign/comment-attachments/${attachment().objectPath}`;
  // The first address begins with two slashes and would resolve to another host, the second has a
  // parameter besides the token. The third is good, and the fourth answer serves the upload that
  // follows it.
  const { calls, server } = await transport(
    json({ url: `//elsewhere.example${signedPath}?token=t` }),
    json({ url: `${signedPath}?token=t&more=1` }),
    json({ url: `${signedPath}?token=a%2Bb` }),
    json({}),
  );
  // Claims 4 bytes for 5. This fails before a signed address is asked for, so all four answers are
  // still there for the calls below.
  await expect(calls.uploadCommentAttachment(attachment(4))).rejects.toMatchObject({
    code: 'invalid_argument',
  });
  expect(server.calls).toHaveLength(0);
  const invalid = 'Comment attachment upload authorization was invalid.';
  await expect(calls.uploadCommentAttachment(attachment())).rejects.toThrow(invalid);
  await expect(calls.uploadCommentAttachment(attachment())).rejects.toThrow(invalid);
  await calls.uploadCommentAttachment(attachment());
  // The token must go out still encoded as a%2Bb, because a bare plus sign in a query is commonly
  // read as a blank.
  expect(server.calls.at(-1)).toMatchObject({
    method: 'PUT',
    path: `/storage/v1${signedPath}?token=a%2Bb`,
    body: 'hello',
    headers: {
      apikey: KEY,
      'content-type': 'text/plain',
      'x-metadata': Buffer.from(JSON.stringify(METADATA)).toString('base64'),
      'x-upsert': 'false',
    },
  });
});

test('a download address names this backend and object, and brings the file’s name along', async () => {
  const { objectPath } = attachment();
  const signed = `/object/sign/comment-attachments/${objectPath}?token=t`;
  const { calls, server } = await transport(
    json({ signedURL: signed }),
    json({ signedURL: `https://elsewhere.example/storage/v1${signed}` }),
    json({ signedURL: signed.replace('/blob', '/other') }),
  );
  const create = (fileName: string) => calls.createCommentAttachmentDownloadUrl({ objectPath, fileName });
  // A slash in the file name is refused before any call, so the first answer is left for the next
  // line.
  await expect(create('a/b.txt')).rejects.toMatchObject({ code: 'invalid_argument' });
  // The signed address already has a query, so the name is joined with & and its blank becomes a
  // plus sign.
  expect(await create('My report.txt')).toBe(`${server.url}/storage/v1${signed}&download=My+report.txt`);
  // The first of these replies names another host, the second another object on this backend.
  await expect(create('b.txt')).rejects.toMatchObject({ code: 'unavailable' });
  await expect(create('b.txt')).rejects.toMatchObject({ code: 'unavailable' });
});

test('exports and packages are read only from paths of their form and within their limits', async () => {
  const { calls, server } = await transport(
    text('a;b', { 'content-type': 'text/csv; charset=utf-8' }),
    text('a;b', { 'content-type': 'text/plain' }),
    text('', { 'content-type': 'text/csv' }),
    text('package', {}),
    text('', { 'content-length': String(25 * 2 ** 20 + 1) }),
  );
  // The last id is in upper case and still has to count as well formed.
  const objectPath = `${ID}/${ID}/${ID.toUpperCase()}.csv`;
  // The three calls take the first three answers: a table with a charset after its type, a wrong
  // type, and an empty body.
  const audit = () => calls.downloadAuditExport({ objectPath });
  expect(Buffer.from(await audit()).toString()).toBe('a;b');
  await expect(audit()).rejects.toThrow('Audit export response was invalid.');
  await expect(audit()).rejects.toThrow('Audit export response was empty.');
  await expect(calls.downloadAuditExport({ objectPath: `../${objectPath}` })).rejects.toThrow(
    'path is invalid',
  );
  expect(Buffer.from(await calls.downloadSkillPackage({ objectPath: 'a b/1.zip' })).toString()).toBe(
    'package',
  );
  // Path segments are encoded one by one: the blank becomes %20 while the slash between them
  // stays.
  expect(server.calls.at(-1)?.path).toBe('/storage/v1/object/authenticated/skill-packages/a%20b/1.zip');
  // The body is empty, so the refusal rests on the announced length: 25 × 1,048,576 + 1 =
  // 26,214,401 bytes, one more than allowed.
  await expect(calls.downloadSkillPackage({ objectPath: 'a/1.zip' })).rejects.toThrow(
    'exceeds the preview limit',
  );
  // An empty segment, a step to the parent, a backslash and a line break.
  for (const path of ['a//b', 'a/../b', String.raw`a\b`, 'a\n']) {
    await expect(calls.downloadSkillPackage({ objectPath: path })).rejects.toThrow('path is invalid');
  }
});

test('no call leaves without a member, or with a token above all members', async () => {
  const server = await scriptedServer(json({}));
  // A missing token means that nobody is signed in. A service_role token is there but of the wrong
  // kind, so it fails with another code.
  for (const [token, code] of [
    [null, 'unauthenticated'],
    [tokenWith({ role: 'service_role' }), 'invalid_argument'],
  ] as const) {
    const calls = new FetchCloudTransport({
      supabaseUrl: server.url,
      publishableKey: KEY,
      getAccessToken: async () => token,
    });
    await expect(calls.mcpOAuthStart({})).rejects.toMatchObject({ code });
    await expect(calls.uploadCommentAttachment(attachment())).rejects.toMatchObject({ code });
  }
  // One server serves both rounds, so the zero covers all four attempts.
  expect(server.calls).toHaveLength(0);
});
