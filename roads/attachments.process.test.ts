/*
 * Sends real files along with comments on one task and checks what happens between choosing,
 * sending and saving them. The helpers follow the member's path: `file` makes one on disk,
 * `choose` puts it into the page, and `taken` waits until it may be sent. All of them work in one
 * temporary folder, which is removed after the desktop is gone.
 */
import { randomBytes } from 'node:crypto';
import { mkdtemp, readFile, readdir, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { Desktop } from './testing/desktop.ts';

const MiB = 1024 * 1024;

let folder: string;
let mara: Desktop;
beforeAll(async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'ostrel-files-'));
  mara = await Desktop.signedIn('mara');
  await mara.page.click('button', 'Tasks');
  await mara.page.click('button', /Choose the pickup day/);
});
afterAll(async () => {
  await mara.dispose();
  await rm(folder, { recursive: true });
});

async function file(name: string, size: number) {
  const place = path.join(folder, name);
  // Random bytes make a lost, repeated or altered part show up in the final comparison.
  const content = randomBytes(size);
  await writeFile(place, content);
  return { place, content };
}

/** The member picks files in the dialog of the system. */
async function choose(...files: readonly string[]): Promise<void> {
  await mara.page.find('button', 'Attach files');
  const { result } = await mara.page.send('Runtime.evaluate', {
    expression: 'document.querySelector("input[type=file]")',
  });
  // The dialog of the system lies outside the page, so the paths are set on the file input through
  // the debugging protocol, which needs the object id from the evaluation above.
  await mara.page.send('DOM.setFileInputFiles', { files: [...files], objectId: result.objectId ?? '' });
}

/** Waits until the runtime has the file that shows under the comment. */
async function taken(name: string): Promise<void> {
  await mara.page.find('button', `Remove ${name}`);
  // Counts every busy item on the page, so the wait ends when no file is still being taken in.
  const busy = () => mara.page.evaluate(`document.querySelectorAll('li[aria-busy="true"]').length`);
  await expect.poll(busy, { timeout: 30_000 }).toBe(0);
}

test('files go with a comment and come back bit for bit', async () => {
  const { place, content } = await file('Forwarder.zip', 20 * MiB);
  await choose(place, (await file('unwanted.txt', 10)).place);
  await mara.page.click('button', 'Remove unwanted.txt');
  await taken('Forwarder.zip');
  await mara.page.click('textbox', 'Write a comment');
  await mara.page.type('Their papers.');
  await mara.page.press('Enter');
  const saved = path.join(await mkdtemp(path.join(folder, 'saved-')), 'Papers.zip');
  // The dialog's answer is laid down before the click that opens it.
  await mara.chooseInDialog(saved);
  await mara.page.click('button', 'Save Forwarder.zip');
  await mara.page.find('StaticText', '“Forwarder.zip” was saved.');
  // The target has a fresh folder of its own, so any leftover beside the saved file would show.
  expect(await readdir(path.dirname(saved))).toEqual(['Papers.zip']);
  expect((await readFile(saved)).equals(content)).toBe(true);
});

test('a file that changed after it was chosen is not sent, and the comment can be mended', async () => {
  const { place } = await file('Offer.pdf', MiB);
  await choose(place);
  await taken('Offer.pdf');
  // Same path, other content: the chosen file no longer matches what the runtime took in.
  await writeFile(place, 'another offer');
  await mara.page.click('textbox', 'Write a comment');
  await mara.page.press('Enter');
  await mara.page.find('StaticText', /A file has changed since you chose it/);
  await mara.page.click('button', 'Change it');
  await mara.page.click('button', 'Remove Offer.pdf');
  // Choosing the path again takes in the new content, which can then be sent.
  await choose(place);
  await taken('Offer.pdf');
  await mara.page.click('textbox', 'Write a comment');
  await mara.page.press('Enter');
  await mara.page.find('button', 'Save Offer.pdf');
});
