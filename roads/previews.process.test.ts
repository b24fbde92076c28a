/*
 * Opens files in the side panel of a signed-in desktop and checks both what is drawn there and
 * what stays on the machine afterwards. The tests share one desktop, one chat and one project
 * folder and lean on their order: the first has the agent write the site that the second attaches,
 * and the third puts the sample files on disk that the later ones open again. Embedded pages are
 * judged by single pixels in a picture of the window, other previews by their accessible names and
 * text. The last tests compare open files, ports, snapshots and processes before and after a run
 * of previews.
 */
import { mkdir, mkdtemp, readdir, readFile, readlink, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { createCanvas, loadImage } from '@napi-rs/canvas';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { PDF, PNG, workbook } from '../main/browser/testing/files.ts';
import { expectAccessible } from './testing/accessibility.ts';
import { ChatScreen } from './testing/chat.ts';
import { Desktop } from './testing/desktop.ts';

// From the click to the disk and back. Each test goes on where the last one ended.

const SOON = { timeout: 30_000 };
/**
 * Written the way colourAt returns them, with commas between the three channels. The CSS name
 * green means 0,128,0 and not 0,255,0.
 */
const [RED, GREEN, BLUE, WHITE] = ['255,0,0', '0,128,0', '0,0,255', '255,255,255'];
/**
 * The tests wait for a button of this name before they ask for a colour, because the script in
 * colourAt looks up the element by this label and fails while there is none.
 */
const ROOM = /^Go into the document/;

let tools: string;
let tomas: Desktop;
let chat: ChatScreen;

const inProject = (name: string) => path.join(tomas.homeFolder, 'Harvest', name);
const panelText = async () =>
  String(await tomas.page.evaluate(`document.querySelector('aside[aria-label]')?.innerText`));

beforeAll(async () => {
  // Stands for the system's programs, and notes what it was asked to open.
  tools = await mkdtemp(path.join(tmpdir(), 'ostrel-opener-'));
  // The mode makes the script executable. It keeps just the last path it was given, and echo adds
  // the line feed that the check of this file expects.
  await writeFile(path.join(tools, 'xdg-open'), `#!/bin/sh\necho "$1" > "${tools}/opened"\n`, {
    mode: 0o755,
  });
  // Put first, so that this xdg-open is found before one of the system. It has to be set before
  // the desktop starts, as a process gets its environment when it is spawned.
  vi.stubEnv('PATH', tools + path.delimiter + process.env['PATH']);
  tomas = await Desktop.signedIn('tomas');
  chat = new ChatScreen(tomas.page);
  const { page } = tomas;
  await page.setSize(1280, 800);
  await mkdir(inProject(''), { recursive: true });
  await tomas.createProject(inProject(''));
  await page.find('heading', 'Harvest');
});
afterAll(async () => {
  vi.unstubAllEnvs();
  await tomas.dispose();
  await rm(tools, { recursive: true, force: true });
});

/** What the member sees at a point of the embedded page. */
async function colourAt(x: number, y: number): Promise<string> {
  const corner = `(({ left, top }) => [left, top])(document.querySelector('aside [aria-label^="Go into"]').getBoundingClientRect())`;
  const [left, top] = (await tomas.page.evaluate(corner)) as [number, number];
  const context = createCanvas(1, 1).getContext('2d');
  // Shifts the whole picture so that the wanted pixel falls on the one pixel of the canvas. With
  // the corner at 800,60 and the point 150,50 the picture is drawn at -950,-110.
  context.drawImage(await loadImage(await tomas.page.picture()), -Math.round(left + x), -Math.round(top + y));
  return context.getImageData(0, 0, 1, 1).data.subarray(0, 3).join();
}

/**
 * Queues two answers before it asks: the first makes one write call per file, the second closes
 * with the text that the chat shows. Queued after the question, they could come too late for it.
 */
async function agentWrites(files: Record<string, string>, answer: string): Promise<void> {
  const steps = Object.entries(files).map(([filePath, content]) => ({
    call: 'write',
    input: { filePath, content },
  }));
  await tomas.control.answer({ steps }, { steps: [answer] });
  await chat.ask('Please write the report');
}

test('the member sees the page that an agent wrote, zooms it and sees it follow a change', async () => {
  const { page } = tomas;
  await page.click('button', 'Files');
  await page.click('button', 'New chat');
  await page.find('combobox', 'Model');
  const styles = (colour: string) =>
    `* { margin: 0 } div, img { float: left; width: 100px; height: 100px } div { background: ${colour} }`;
  await agentWrites(
    {
      'site/report.html': `<!doctype html><link rel=stylesheet href=look.css><div></div><img src=mark.svg><h1>Café</h1><script type=module src=main.js></script>`,
      'site/look.css': styles('red'),
      'site/main.js': `document.querySelector('img').before(document.createElement('div'))`,
      'site/mark.svg':
        '<svg xmlns="http://www.w3.org/2000/svg" width="1" height="1"><path d="M-9-9h99v99h-99z" fill="blue"/></svg>',
    },
    'Here is [the report](site/report.html), and [the old one](site/old.html).',
  );
  // This file is not among those written above, so the link has to end in a message and not in an
  // empty panel.
  await page.click('link', 'the old one');
  await page.find('heading', 'The file wasn’t found');
  await page.click('link', 'the report');
  await page.find('button', ROOM);
  // Squares of 100 pixels stand side by side: the div of the page, the div that main.js puts in,
  // and the picture. Red at 150,50 shows that the script ran, blue at 230,50 that the picture
  // loaded, and 50,110 lies below them on white.
  const row = async () => [await colourAt(150, 50), await colourAt(230, 50), await colourAt(50, 110)];
  await expect.poll(row, SOON).toEqual([RED, BLUE, WHITE]);
  await expectAccessible(tomas.page);

  await page.click('button', 'Zoom in');
  // At 125% a square measures 125 pixels. The second div then spans 125 to 250 and covers both 150
  // and 230, and the first reaches down past 110.
  await expect.poll(row, SOON).toEqual([RED, RED, RED]);
  await agentWrites({ 'site/look.css': styles('green') }, 'It is green now.');
  // Only the stylesheet was written again. Green at these three points also shows that the zoom
  // was kept, since at 100% they would be green, blue and white.
  await expect.poll(row, SOON).toEqual([GREEN, GREEN, GREEN]);
  expect(await panelText()).toMatch(/^report\.html\s+125%\s+Fit\s*$/);

  await page.click('button', 'Close the panel');
  expect(await chat.ask('preview site/report.html')).toContain('The browser shows');
});

test('an attached page is kept with its styles, and a task leads to the files of its agent', async () => {
  const { page } = tomas;
  // The answer to the file dialog is laid ready before the click that opens it.
  await tomas.chooseInDialog(inProject('site/report.html'));
  await page.click('button', 'Attach files');
  await page.find('button', 'Remove report.html');
  await tomas.control.answer({ steps: ['Kept.'] });
  await chat.ask('Keep this version');
  // The stylesheet in the project changes once the message has gone, so the green below can come
  // only from what was kept with the message.
  await writeFile(inProject('site/look.css'), '');
  await page.evaluate(`[...document.querySelectorAll('article[aria-label="You"] li button')].at(-1).click()`);
  await page.find('button', ROOM);
  await expect.poll(() => colourAt(50, 50), SOON).toBe(GREEN);
  await page.click('button', 'Close the panel');

  await chat.choose('Make it a task');
  await page.find('button', 'Open task');
  await agentWrites({ 'result.txt': 'Forty bags' }, 'See [the result](result.txt).');
  await chat.choose('Open task');
  await page.find('heading', /^Comments/);
  await page.click('link', 'the result');
  await expect.poll(panelText, SOON).toMatch(/^result\.txt\s+Forty bags/);
});

/**
 * The two files that hold just PK have the first letters of a zip archive but no archive behind
 * them. The rows of bomb.xlsx are fifty million spaces, more than a preview shows. The CRLF in
 * notes.md matters to the check of the first save.
 */
const FILES = {
  'prices.csv': 'Origin;Price\nKenya;1.234,50\n',
  'lots.xlsx': workbook('<row><c t="inlineStr"><is><t>Bags</t></is></c><c><v>40</v></c></row>'),
  'order.ts': 'const bags = 40; // Kenya\nexport { bags };\n',
  'bean.png': PNG,
  'offer.docx': 'PK',
  'broken.xlsx': 'PK',
  'bomb.xlsx': workbook(' '.repeat(50_000_000)),
  'terms.pdf': PDF,
  'notes.md': '# Harvest\r\n\r\n![A bean](bean.png) See [the prices](prices.csv).\r\n',
};

async function openInFiles(name: string): Promise<void> {
  await tomas.page.click('button', name);
  await tomas.page.find('complementary', name);
}

test('each other kind opens from Files, or is offered for opening outside', async () => {
  const { page } = tomas;
  for (const [name, content] of Object.entries(FILES)) await writeFile(inProject(name), content);
  await page.click('button', 'Files');
  // The order counts at one place: offer.docx comes last, so that its panel is the one still open
  // when the other app is asked for.
  for (const [name, role, shown] of [
    ['prices.csv', 'cell', '1,234.50'],
    ['lots.xlsx', 'cell', 'Bags'],
    ['order.ts', 'StaticText', '// Kenya'],
    ['bean.png', 'image', 'bean.png'],
    ['broken.xlsx', 'StaticText', /^It is damaged/],
    ['bomb.xlsx', 'StaticText', /^Only a part is shown/],
    ['offer.docx', 'StaticText', /^Word and PowerPoint/],
  ] as const) {
    await openInFiles(name);
    await page.find(role, shown);
    await expectAccessible(tomas.page);
  }
  await page.click('button', 'Open in another app');
  // Until the script has run there is no file and the read rejects; the poll takes that as not yet
  // and tries again.
  await expect
    .poll(() => readFile(path.join(tools, 'opened'), 'utf8'), SOON)
    .toBe(`${inProject('offer.docx')}\n`);

  await openInFiles('terms.pdf');
  await page.find('button', ROOM);
  await expect.poll(() => colourAt(310, 370), SOON).toBe(BLUE);
  await expectAccessible(tomas.page);
});

test('a Markdown file is edited and saved; a draft outlives the panel and a reload, and never replaces a change unasked', async () => {
  const { page } = tomas;
  const stored = () => readFile(inProject('notes.md'), 'utf8');
  await openInFiles('notes.md');
  await page.find('image', 'A bean');
  await expectAccessible(tomas.page);
  await page.click('link', 'the prices');
  await page.find('cell', 'Kenya');
  await page.click('button', 'Back to notes.md');

  const append = async (text: string) => {
    await page.click('button', 'Edit');
    await page.press('Control+End');
    await page.type(text);
  };
  await append('Forty bags');
  await page.click('button', 'Close the panel');
  await chat.reload();
  await page.click('button', 'Files');
  await openInFiles('notes.md');
  // Edit was not clicked after the reload. That Save is there at once shows that the draft came
  // back with its editor.
  await page.click('button', 'Save');
  await page.find('button', 'Edit');
  await expect.poll(panelText, SOON).toContain('Forty bags');
  expect(await stored()).toBe(`${FILES['notes.md']}Forty bags`);

  await append(' of Kenya');
  // The file changes on disk while the editor holds unsaved text. Saving must then stop at a
  // question and leave the disk as it is until the member decides.
  await writeFile(inProject('notes.md'), 'Fifty bags');
  await page.press('Control+s');
  await page.find('StaticText', /^The file has changed since you began/);
  expect(await stored()).toBe('Fifty bags');
  await expectAccessible(page);
  await page.click('button', 'Replace with my text');
  // Here a bare line feed must follow the heading, while the first save had to keep the CRLF that
  // the file had then.
  await expect.poll(stored, SOON).toMatch(/^# Harvest\n[^]*Forty bags of Kenya$/);
});

/** What previews could leave behind. */
async function leftovers() {
  const processes = await tomas.processes();
  const targets = await Promise.all(
    processes.map(async ({ pid }) => {
      // A process may end between being listed and being read, and a descriptor may close just as
      // fast. Both count as holding nothing.
      const names = await readdir(`/proc/${pid}/fd`).catch(() => []);
      return Promise.all(names.map((name) => readlink(`/proc/${pid}/fd/${name}`).catch(() => '')));
    }),
  );
  const open = targets.flat();
  // In this table of the kernel the fourth column is the state, where 0A means listening, and the
  // tenth the inode. A socket with inode 48213 belongs to the desktop if one of its descriptors
  // links to socket:[48213].
  const listening = (await readFile('/proc/net/tcp', 'utf8'))
    .split('\n')
    .map((line) => line.trim().split(/\s+/))
    .filter((fields) => fields[3] === '0A' && open.includes(`socket:[${fields[9]}]`));
  // Counts snapshot folders and not what they hold: ostrel-a1/site/look.css does not match, as
  // neither a slash nor a dot may stand between ostrel- and the end.
  const kept = await readdir(path.join(tomas.dataFolder, 'private', 'browser-previews'), { recursive: true });
  return {
    files: open.filter((target) => target.startsWith(inProject('')) || target.includes('browser-previews')),
    snapshots: kept.filter((name) => /ostrel-[\w-]+$/.test(name)).length,
    ports: listening.length,
    processes: processes.length,
  };
}

async function openAndClose(count: number): Promise<void> {
  const { page } = tomas;
  await writeFile(inProject('page.html'), '<body style="background: blue"><img src=bean.png>');
  await chat.reload();
  const before = await leftovers();
  const names = ['page.html', 'bean.png', 'terms.pdf', 'notes.md', 'lots.xlsx'];
  for (let at = 0; at < count; at += 1) {
    // Five names against two ways of leaving, so a name takes turns between them. In seven rounds
    // page.html comes at 0, left by a reload, and at 5, left by the button.
    const name = names[at % names.length]!;
    await page.click('button', 'Files');
    await openInFiles(name);
    const isShown = `document.querySelector('aside[aria-label] :is(img, table, [aria-label^="Go into"][aria-busy=false])') !== null`;
    // Gives true or a text, and a text is not true. The poll therefore goes on, and if it runs
    // out, its message names the round and what the panel said.
    const shown = async () => (await page.evaluate(isShown)) || `${at}: ${await panelText()}`;
    await expect.poll(shown, SOON).toBe(true);
    // A page that is loaded anew closes nothing by itself.
    await (at % 2 === 0 ? chat.reload() : page.click('button', 'Close the panel'));
  }
  await expect
    .poll(leftovers, SOON)
    .toMatchObject({ files: [], snapshots: before.snapshots, ports: before.ports });
  // Fewer processes than before are fine, as one may also have ended for another reason.
  await expect.poll(async () => (await leftovers()).processes, SOON).toBeLessThanOrEqual(before.processes);
}

test('previews that are closed, or left by a reload, leave no process, port or file', () => openAndClose(7));

// Each of the five names comes ten times here, five times for either way of leaving.
test.runIf(process.env['OSTREL_TRIALS'] === 'full')(
  'trial: fifty previews leave no process, port or file',
  () => openAndClose(50),
  600_000,
);
