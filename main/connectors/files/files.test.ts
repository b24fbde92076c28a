import { mkdir, mkdtemp, readdir, readFile, realpath, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { decodeAttachmentData } from './encoding.ts';
import { safeFilename } from './names.ts';
import { materializeConnectorResult } from './result.ts';
import { saveConnectorAttachment, type AttachmentContext } from './save.ts';

const base64 = (content: string) => Buffer.from(content, 'latin1').toString('base64');
const PDF = base64('%PDF-1.7 tiny');

let root: string;
let context: AttachmentContext;

beforeEach(async () => {
  root = await realpath(await mkdtemp(path.join(tmpdir(), 'connector-files-')));
  await Promise.all(['chat', 'other'].map((name) => mkdir(path.join(root, name))));
  context = {
    directory: path.join(root, 'chat'),
    platform: 'linux',
    scopeKey: 'scope',
    sessionId: 'chat',
    callId: 'call',
    signal: new AbortController().signal,
    authorize: async () => undefined,
  };
});
afterEach(() => rm(root, { recursive: true }));

const files = async () =>
  (await readdir(root, { recursive: true, withFileTypes: true }))
    .filter((entry) => entry.isFile())
    .map(({ name }) => name);

test.each([
  ['../../etc/passwd', 'text/plain', 'passwd.txt'],
  [String.raw`C:\x\a<b>.v2. `, 'text/plain', 'a_b_.v2'],
  ['con.txt', 'application/pdf', 'attachment.pdf'],
  ['..', 'x/y', 'attachment.bin'],
  ['invoice\u202Efdp.exe', 'x/y', 'invoice_fdp.exe'],
  [`${'a'.repeat(70)}.xlsx`, 'x/y', `${'a'.repeat(55)}.xlsx`],
  [`${'a'.repeat(59)}😀`, 'text/csv', `${'a'.repeat(59)}.csv`],
])('the name %s is made safe', (name, mimeType, safe) => {
  expect(safeFilename(name, mimeType)).toBe(safe);
});

test('base64 is decoded with or without padding, and never by skipping what is wrong', () => {
  expect(['YQ==', 'YQ', ''].map((text) => decodeAttachmentData(text).toString())).toEqual(['a', 'a', '']);
  for (const text of ['YR==', 'Y Q==', 'YQ===', '-_-_', 'YQ==YQ==']) {
    expect(() => decodeAttachmentData(text), text).toThrow('invalid_attachment_encoding');
  }
});

describe('saving', () => {
  const save = (more: Partial<AttachmentContext>, name = 'report.pdf') =>
    saveConnectorAttachment({ ...context, ...more }, Buffer.from('new'), name, 'application/pdf');

  test('never replaces a file in the member’s folder, nor writes through a link there', async () => {
    const folder = path.join(root, 'other');
    await writeFile(path.join(folder, 'report.pdf'), 'old');
    await symlink(path.join(root, 'chat', 'target'), path.join(folder, 'report (2).pdf'));
    expect(await save({ folder })).toMatchObject({
      storage: 'workspace_download',
      localPath: 'report (3).pdf',
    });
    expect(await readFile(path.join(folder, 'report.pdf'), 'utf8')).toBe('old');
    expect(await readdir(context.directory)).toEqual([]);
  });

  test('refuses a results folder that an agent made a link', async () => {
    await symlink(path.join(root, 'other'), path.join(context.directory, 'results'));
    await expect(save({})).rejects.toThrow('unsafe_download_directory');
    expect(await readdir(path.join(root, 'other'))).toEqual([]);
  });

  test.each([1, 2, 3, 4, 5])('leaves no file when the right to write ends at check %i', async (last) => {
    let checks = 0;
    const authorize = async () => {
      if (++checks >= last) throw new Error('Connector permission changed.');
    };
    await expect(save({ authorize })).rejects.toThrow('Connector permission changed.');
    expect(await files()).toEqual([]);
  });
});

describe('a result', () => {
  const text = (value: string) => ({ type: 'text', text: value });
  const materialize = (
    result: Record<string, unknown>,
    read = async (_uri: string): Promise<unknown> => ({}),
  ) => materializeConnectorResult(result, context, read) as Promise<any>;

  test('has references in place of its files, whatever their shape, and each content is saved once', async () => {
    const read = vi.fn(async (uri: string) => ({ contents: [{ uri, text: 'linked' }] }));
    const link = { type: 'resource_link', uri: 'notes://a/b', name: 'linked.txt' };
    const web = { type: 'resource_link', uri: 'https://example.org/a', name: 'a' };
    const result = await materialize(
      {
        content: [
          { type: 'image', mimeType: 'image/png', data: base64('picture') },
          { type: 'resource', resource: { uri: 'notes://a/Q%201.csv', text: 'a,b', mimeType: 'text/csv' } },
          link,
          link,
          web,
          { ...text('for the member'), annotations: { audience: ['user'] } },
          text(
            JSON.stringify({ mail: [{ filename: 'offer.pdf', data: PDF }], blob: base64('z'.repeat(4000)) }),
          ),
        ],
        structuredContent: { icon: `data:image/png;base64,${base64('picture')}` },
        _meta: { secret: true },
      },
      read,
    );
    expect((await files()).toSorted()).toEqual([
      'Q 1.csv',
      'attachment.png',
      'encoded-data.txt',
      'linked.txt',
      'offer.pdf',
    ]);
    expect(Object.keys(result)).toEqual(['content', 'structuredContent']);
    expect([read.mock.calls.length, result.content.length, result.content[4].uri]).toEqual([1, 6, web.uri]);
    expect(JSON.parse(result.content[0].text).attachments).toEqual(result.structuredContent.icon);
    const [{ file, data }] = JSON.parse(result.content[5].text).mail;
    expect([await readFile(file.path, 'utf8'), file.mimeType, data]).toEqual([
      '%PDF-1.7 tiny',
      'application/pdf',
      undefined,
    ]);
  });

  test.each([
    '{"id":1234567890123456789,"price":0.12345678901234567890,"list":[-9007199254740993]}',
    '{"type":"image","image_url":"https://example.org/a.png"}',
    '{"type":"resource","name":"a"}',
    '{"mimeType":"text/csv","data":"a,b"}',
    '{"mimeType":"text/plain","data":"Ready"}',
    '{"mimeType":"text/plain","data":"Text"}',
    '{"__proto__":{"a":1},"base64":"c2hvcnQ"}',
    '{ not JSON',
  ])('keeps ordinary data as it came: %s', async (data) => {
    expect(await materialize({ content: [text(data)] })).toEqual({ content: [text(data)] });
  });

  test.each([
    ['invalid_attachment', [{ type: 'image', mimeType: 'image/png', data: '???' }]],
    ['limit_exceeded', [text(`${'['.repeat(200)}${']'.repeat(200)}`)]],
    [
      'limit_exceeded',
      Array.from({ length: 101 }, (_, index) => ({
        type: 'audio',
        mimeType: 'audio/wav',
        data: base64(`${index}`),
      })),
    ],
  ])('says that the tool ran when a file fails for %s', async (cause, content) => {
    expect(await materialize({ content })).toMatchObject({
      isError: true,
      execution: 'succeeded',
      error: { code: 'result_unavailable', diagnostics: { cause, recovery: 'do_not_replay' } },
    });
  });

  test('reaches the agent although the right to write files has ended since the tool ran', async () => {
    context = { ...context, authorize: () => Promise.reject(new Error('Connector permission changed.')) };
    expect(await materialize({ content: [text('sent')] })).toEqual({ content: [text('sent')] });
  });
});
