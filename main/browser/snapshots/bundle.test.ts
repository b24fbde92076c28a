/*
 * Runs snapshots against real temporary folders rather than mocked file calls. The site helper
 * lays out a small web site, and its bundle function copies the page and gives back the content,
 * the entry names in copy order and a reader for the copies. Later cases leave that helper: they
 * check byte ranges, open attachments through the provider, resolve an agent's page in a
 * workspace, and look at how the storage folder is made, reaped and disposed.
 */
import {
  linkSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { text } from 'node:stream/consumers';
import { expect, test } from 'vitest';
import type { DiagnosticRequest } from '../../contracts/diagnostics/events.ts';
import { ACME, chat, MARA, OTHER } from '../../harness-state/testing/device.ts';
import { testFolder } from '../../support/testing/folder.ts';
import { PDF, testWorkspace } from '../testing/files.ts';
import { createLocalPreviewBundle, type BundleOptions } from './bundle.ts';
import { OpaqueHtmlPreviewResourceProvider } from './provider.ts';
import { byteRange } from './ranges.ts';
import { BrowserPreviewStorage, reapBrowserPreviews } from './storage.ts';
import { browserPreviewSource } from './workspace-source.ts';

const MEBI = 1024 * 1024;
/**
 * Never aborted: it satisfies calls that demand a signal where cancelling plays no part.
 */
const signal = new AbortController().signal;
const GET = { method: 'GET', range: null };

/**
 * Puts the given files under site, the root of the bundle. secret.css lies one level higher, so
 * copying it would mean that something left the root, and out, where the snapshots are made, is
 * outside the root as well.
 */
function site(files: Record<string, string>, entry = 'index.html') {
  const folder = testFolder({
    'out/': '',
    'secret.css': 'secret',
    ...Object.fromEntries(Object.entries(files).map(([name, content]) => [`site/${name}`, content])),
  });
  const at = (name: string) => path.join(folder, 'site', name);
  const snapshotDirectory = path.join(folder, 'out');
  const bundle = async (options: Partial<BundleOptions> = {}) => {
    const { content } = await createLocalPreviewBundle(
      { path: at(entry), root: at('.') },
      { snapshotDirectory, ...options },
    );
    // A name that is not among the entries gives an empty path, so the read throws instead of
    // returning empty text.
    const copy = (name = entry) => readFileSync(content.entries.get(name)?.file ?? '', 'utf8');
    return { ...content, names: [...content.entries.keys()], copy };
  };
  return { at, bundle, left: () => readdirSync(snapshotDirectory) };
}

test('a snapshot holds what its page refers to, also past styles and scripts that no parser takes', async () => {
  const { bundle, at } = site(
    {
      'a/page.html': `<link rel=stylesheet href="../style.css?v=1"><style><!-- p { background: URL( 'b.png' ) } --></style>
        <img style="bold" srcset="b.png 2x,/my%20photo.png, data:a,b 3x"><a href="b.png" download></a>
        <script type=module>import './m.js'; import("./m.js"); import(name)</script><script type=module>{{ import</script>`,
      'style.css': '@import "more.css"; a { color: red; content: "url(no.png)"; background: url(a/b.png#x) }',
      'more.css': '',
      'a/b.png': '',
      'a/m.js': "export * from '../n.mjs'",
      'n.mjs': '',
      'my photo.png': '',
    },
    'a/page.html',
  );
  const first = await bundle();
  // Breadth first: the page's own references come before those of its styles and scripts, so
  // more.css and n.mjs are last. a/b.png is referred to in several places but listed once.
  expect(first.names).toEqual([
    'a/page.html',
    'style.css',
    'a/b.png',
    'my photo.png',
    'a/m.js',
    'more.css',
    'n.mjs',
  ]);
  // Local references become rooted virtual paths without their query. The data address, the
  // computed import and, as downloads are off by default, the download link stay as written.
  for (const part of [
    'href="/style.css"',
    'URL( "/a/b.png" )',
    'style="bold" srcset="/a/b.png 2x, /my%20photo.png, data:a,b 3x"',
    '<a href="b.png"',
    'import "/a/m.js"; import("/a/m.js"); import(name)',
  ]) {
    expect(first.copy()).toContain(part);
  }
  // The url( inside a string is text and stays, while the fragment #x survives the rewrite.
  expect(first.copy('style.css')).toBe(
    '@import "/more.css"; a { color: red; content: "url(no.png)"; background: url("/a/b.png#x") }',
  );
  expect((await bundle({ allowDownloadLinks: true })).copy()).toMatch(
    /<a href="\/__downloads_[\w-]+\/a\/b.png"/,
  );
  // Copying unchanged files again must give the same revision. One byte more in n.mjs, two
  // references away from the page, must give another.
  expect([first.issues, (await bundle()).revision]).toEqual([[], first.revision]);
  writeFileSync(at('n.mjs'), '1');
  expect((await bundle()).revision).not.toBe(first.revision);
});

// A denied reference is refused by the queue and its address becomes about:blank. An unavailable
// one is accepted first and fails while it is copied, so its address in the page is not blanked.
test.each([
  ['../secret.css', 'denied'],
  ['/%2e%2e/secret.css', 'denied'],
  ['file:///etc/a.css', 'denied'],
  ['.git/a.css', 'denied'],
  ['.ENV.css', 'denied'],
  ['notes.txt', 'denied'],
  ['%E0%A4.css', 'denied'],
  ['link.css', 'unavailable'],
  ['linked/secret.css', 'unavailable'],
  ['hard.css', 'unavailable'],
  ['large.css', 'unavailable'],
])('%s is not copied: %s', async (reference, issue) => {
  const { bundle, at } = site({
    'index.html': `<link rel=stylesheet href="${reference}">`,
    '.git/a.css': '',
    '.ENV.css': '',
    'notes.txt': '',
    'large.css': '',
  });
  symlinkSync(at('../secret.css'), at('link.css'));
  symlinkSync(at('..'), at('linked'));
  // Made for its own case alone: a second hard link to secret.css would make link.css and
  // linked/secret.css fail for that reason too, and hide whether symbolic links are refused.
  if (reference === 'hard.css') linkSync(at('../secret.css'), at('hard.css'));
  // One byte above the 4 MiB that a style may have. Growing the file this way needs no content to
  // be written.
  truncateSync(at('large.css'), 4 * MEBI + 1);
  const { names, issues, copy } = await bundle();
  expect([names, issues]).toEqual([['index.html'], [`preview-resource-${issue}`]]);
  expect(copy().includes('about:blank')).toBe(issue === 'denied');
});

test.each([
  ['in another form', { 'icons.woff2': 'x' }, []],
  ['in none', { 'icons.css': '' }, ['preview-resource-unavailable']],
])('an old icon font that the page has %s', async (_, files, issues) => {
  // All four addresses share the stem icons. With icons.woff2 copied, the three missing forms
  // raise no issue; icons.css has the same stem but is no font, so it excuses nothing, and the
  // missing forms together give a single issue.
  const { bundle } = site({
    'index.html':
      '<link rel=preload as=style href="style.css?v=3"><link rel=stylesheet href="style.css?v=3">',
    'style.css': `@font-face { src: url(icons.woff2), url(icons.woff), url("icons.eot?#iefix"), url("icons.svg?v=4#icons") }`,
    ...files,
  });
  const { copy, issues: found } = await bundle();
  expect([found, copy()]).toEqual([issues, expect.not.stringContaining('?v=3')]);
});

// The large body is 300,000 times 10 bytes, about 3 MB, and so stays under the 8 MiB limit for a
// page.
test.each([
  ['large', '<p>Lot</p>'.repeat(300_000)],
  // The parser repeats all open elements in each paragraph.
  ['badly nested', Array.from({ length: 900 }, (_, id) => `<b id=${id}><p>Lot`).join('')],
])('a %s page is copied as any other is, while other work goes on', async (_, body) => {
  const link = '<link rel="stylesheet" href="style.css?v=3"><a style="background: url(b.png)">';
  const { bundle } = site({
    'index.html': link + body,
    'style.css': '',
    'b.png': '',
  });
  // Utilization is the share of the time in which the event loop was busy. A transform that ran on
  // this thread would push it towards 1.
  const before = performance.eventLoopUtilization();
  const { copy, names } = await bundle();
  const { utilization } = performance.eventLoopUtilization(before);
  expect(names).toEqual(['index.html', 'style.css', 'b.png']);
  // Both rewritten references must be followed by at least nine words of the body, so an output
  // that ends after the links does not pass.
  expect(copy()).toMatch(/href="\/style\.css".*url\("?.*\/b\.png.*?(?:Lot.*?){9}/s);
  expect(utilization).toBeLessThan(0.6);
});

test('a snapshot ends at 256 files, 16 levels and 64 MiB without videos', async () => {
  const numbered = (count: number, entry: (at: number) => [string, string]) =>
    Object.fromEntries(Array.from({ length: count }, (_, at) => entry(at)));
  const page = (files: Record<string, string>) =>
    site({
      ...files,
      'index.html': Object.keys(files)
        .map((name) => `<img src=${name}>`)
        .join(''),
    });
  // The page takes one of the 256 places, so of the images 0 to 255 the last one copied is
  // 254.png.
  expect((await page(numbered(256, (at) => [`${at}.png`, ''])).bundle()).names.at(-1)).toBe('254.png');
  const chain = site({
    ...numbered(20, (at) => [`${at}.css`, `@import '${at + 1}.css'`]),
    'index.html': '<style>@import "1.css"</style>',
  });
  // The page is level 0 and 1.css is level 1, so 16.css is the last one taken although the chain
  // goes on to 19.css.
  expect((await chain.bundle()).names.at(-1)).toBe('16.css');
  const files = { ...numbered(3, (at) => [`${at}.png`, '']), 'film.mp4': '' };
  const heavy = page(files);
  // At 22 MiB each file is below the 25 MiB for one image. Two images make 44 MiB, a third would
  // make 66 and is left out, and the video after it still fits because it does not count towards
  // the 64.
  for (const name of Object.keys(files)) truncateSync(heavy.at(name), 22 * MEBI);
  expect((await heavy.bundle()).names).toEqual(['index.html', '0.png', '1.png', 'film.mp4']);
});

test.each([
  ['UTF-8', Buffer.from('Café €')],
  ['UTF-16', Buffer.from('\uFEFFCafé €', 'utf16le')],
  ['a declared encoding', Buffer.from('<meta charset="iso-8859-15">Café \xa4', 'latin1')],
  ['no declared encoding', Buffer.from('Café \x80', 'latin1')],
])('a page in %s keeps its letters', async (_what, bytes) => {
  const { at, bundle } = site({ 'index.html': '' });
  // Written afterwards because the helper takes strings, which could not carry these raw bytes.
  // The copy is read as UTF-8, whatever the source was in.
  writeFileSync(at('index.html'), bytes);
  expect((await bundle()).copy()).toContain('<body>Café €');
});

test('a snapshot that fails or is cancelled leaves nothing', async () => {
  const { at, bundle, left } = site({ 'index.html': '<img src=a.png>', 'a.png': 'a' });
  let checks = 0;
  // Four checks pass and the fifth throws, by which time the page has been copied. The error has
  // to come through as it is, not turn into an issue about a.png.
  const assertCurrent = () => expect(++checks).toBeLessThan(5);
  await expect(bundle({ assertCurrent })).rejects.toThrow('less than');
  // A page above its 8 MiB fails the whole snapshot, whereas a resource that is too large would
  // only be reported.
  truncateSync(at('index.html'), 8 * MEBI + 1);
  await expect(bundle()).rejects.toMatchObject({ code: 'preview-unavailable' });
  expect(left()).toEqual([]);
});

// Ten bytes end at position 9. A suffix counts from the end, so -3 starts at 10 - 3 = 7, and ends
// or suffixes that are too long are cut to what exists. A start at 10, an empty suffix, a reversed
// range, several ranges or another unit give null.
test.each([
  ['bytes=0-0', [0, 0]],
  ['bytes=-3', [7, 9]],
  ['bytes=-20', [0, 9]],
  ['bytes=7-', [7, 9]],
  ['bytes=0-999', [0, 9]],
  ...['bytes=10-', 'bytes=-0', 'bytes=-', 'bytes=5-4', 'bytes=0-1,4-5', 'items=0-1'].map(
    (header): [string, null] => [header, null],
  ),
])('of ten bytes, %s is %j', (header, expected) => {
  const range = byteRange(header, 10);
  expect(range && [range.start, range.end]).toEqual(expected);
});

test('a handle opens as a snapshot that serves its member only, and each attempt on a page is recorded', async () => {
  const { device, resources, write } = await testWorkspace();
  const records: DiagnosticRequest[] = [];
  const storage = new BrowserPreviewStorage(device.path('previews'));
  const provider = new OpaqueHtmlPreviewResourceProvider({
    resources,
    storage,
    session: device.session,
    record: (record) => records.push(record),
  });
  const pdf = await provider.open(await write('a.pdf', PDF), signal);
  const part = pdf.getResource('document.pdf', signal, { ...GET, range: 'bytes=1-3' });
  // Positions are inclusive: 1-3 is three bytes and skips the first one of the file.
  expect([part?.status, await text(part!.body!)]).toEqual([206, 'PDF']);
  const again = await provider.open(await write('a.pdf', PDF), signal);
  // The revision depends on the content, not on the handle or the folder of the copy.
  expect(again.content.revision).toBe(pdf.content.revision);

  const page = await provider.open(await write('a.html', 'Hello'), signal);
  await expect(provider.open(await write('b.pdf', 'no'), signal)).rejects.toMatchObject({
    code: 'preview-unavailable',
  });
  // Four attempts leave two records: a PDF that opens finishes no diagnostics, but b.pdf, which is
  // no PDF, fails and is recorded at the stage it had reached.
  expect(records).toMatchObject([
    { attributes: { outcome: 'ready', origin: 'agent-file-reference', validationFromOpen: 'none' } },
    { level: 'warning', attributes: { outcome: 'failed', stage: 'resolve-attachment' } },
  ]);
  // The body is made while the first member is signed in but read after the switch, so the check
  // has to happen during the read as well.
  const running = page.getResource('a.html', signal, GET);
  device.signIn(MARA, OTHER);
  await expect(text(running!.body!)).rejects.toMatchObject({ code: 'preview-unavailable' });
  await Promise.all([pdf.close(), again.close(), page.close()]);
  // Closing removes each snapshot's folder and leaves the storage folder with its marker.
  expect(readdirSync(await storage.directory())).toEqual(['owner.json']);
});

// linked/index.html leads to a page inside the workspace and is refused all the same, because of
// the link on the way.
test.each([
  ['site/index.html', {}, 'found'],
  ['../index.html', {}, 'invalid_arguments'],
  ['.git/index.html', {}, 'invalid_arguments'],
  ['site/page.php', {}, 'invalid_arguments'],
  ['linked/index.html', {}, 'permission_denied'],
  ['site/index.html', { organizationId: OTHER }, 'session_expired'],
])('an agent that previews %s in a chat with %j: %s', async (entry, fields, expected) => {
  const directory = testFolder({ 'site/index.html': '' });
  symlinkSync(path.join(directory, 'site'), path.join(directory, 'linked'));
  const chats = {
    getBinding: async () => ({ ...chat('ses_1'), ...fields }),
    resolveWorkspace: async () => ({ directory }),
  };
  const source = browserPreviewSource(
    chats as never,
    { accountId: MARA, organizationId: ACME },
    'ses_1',
    entry,
    signal,
  );
  expect(
    await source.then(
      () => 'found',
      ({ code }: { code: string }) => code,
    ),
  ).toBe(expected);
});

test('a disk that was full at the first preview does not cost the later ones', async () => {
  const folder = testFolder({ full: '' });
  const storage = new BrowserPreviewStorage(path.join(folder, 'full/previews'));
  // A plain file stands where a parent folder is needed, so making the folder fails. Once it is
  // gone the same storage object must succeed, which it could not if it kept the first failure.
  await expect(storage.directory()).rejects.toThrow();
  rmSync(path.join(folder, 'full'));
  expect(readdirSync(await storage.directory())).toEqual(['owner.json']);
  await storage.dispose();
});

test('only the marked folders of ended processes are reaped', async () => {
  const root = testFolder();
  const storage = new BrowserPreviewStorage(root);
  const own = path.basename(await storage.directory());
  // About a billion, far above the process numbers that systems hand out, so no running process
  // has it.
  const ENDED = 2 ** 30;
  const plant = (letter: string, pid: number) => {
    const name = `run-${ENDED}-${letter.repeat(36)}`;
    mkdirSync(path.join(root, name));
    writeFileSync(
      path.join(root, name, 'owner.json'),
      JSON.stringify({ kind: 'ostrel-browser-preview', version: 1, pid }),
    );
    return name;
  };
  plant('a', ENDED);
  // The name carries the ended number but the marker inside says 1. The two disagree, so the
  // folder must stay.
  const foreign = plant('b', 1);
  await reapBrowserPreviews(root);
  expect(readdirSync(root).sort()).toEqual([own, foreign].sort());
  await storage.dispose();
  expect(readdirSync(root)).toEqual([foreign]);
  // Disposal is final: asking again must not bring a new folder into being.
  await expect(storage.directory()).rejects.toThrow('Preview storage ended');
});
