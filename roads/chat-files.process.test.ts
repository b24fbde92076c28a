/*
 * Follows files from the moment a member attaches them until the chat is deleted, and checks the
 * disk, the model's requests and the page at each stage. The member's originals live in a
 * temporary folder, the app's copies in private folders below its data folder, which kept looks
 * into. The agent's view is checked by agentReads, which takes a path out of the last request and
 * has the model read it. The tests share one app and one chat: the second deletes the originals,
 * and the third makes the folder anew.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { ignoreMissing } from '../main/support/missing-file.ts';
import { ChatScreen } from './testing/chat.ts';
import { Desktop, filesBelow } from './testing/desktop.ts';

// What happens on the disk when a chat gets files. Each test goes on where the last one ended.

const PIXEL =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==';

let folder: string;
let tomas: Desktop;
let chat: ChatScreen;

beforeAll(async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'ostrel-originals-'));
  tomas = await Desktop.signedIn('tomas');
  chat = new ChatScreen(tomas.page);
  // A tall window keeps the whole chat in sight, and with it all that the tests look for.
  await tomas.page.setSize(1280, 2000);
  // Records all events that the page receives from now on. The first test searches them for paths.
  await tomas.page.evaluate(
    'globalThis.heard = []; void ostrelDesktop.engine.onEvent((event) => heard.push(event))',
  );
});
afterAll(async () => {
  await tomas.dispose();
  // With force, a folder that the second test has deleted and no later test has made again is no
  // error.
  await rm(folder, { recursive: true, force: true });
});

async function file(place: string, content: string | Buffer): Promise<string> {
  await mkdir(path.dirname(place), { recursive: true });
  await writeFile(place, content);
  return place;
}

async function attach(...paths: string[]): Promise<void> {
  // The answer is laid down before the click, because the dialog asks for it as soon as it opens.
  // The buttons waited for then show that each file has arrived.
  await tomas.chooseInDialog(...paths);
  await tomas.page.click('button', 'Attach files');
  for (const place of paths) await tomas.page.find('button', `Remove ${path.basename(place)}`);
}

/** The names of the files that the runtime keeps in one of its private folders. */
async function kept(name: string): Promise<string[]> {
  const root = path.join(tomas.dataFolder, 'private', name);
  // A folder that does not exist counts as empty, so callers need not know whether it was ever
  // made.
  return ((await filesBelow(root).catch(ignoreMissing)) ?? []).map((place) => path.basename(place));
}

async function lastEntries() {
  return (await tomas.lastChatRequest())?.entries ?? [];
}

/** Has the agent read a file at the place that its prompt gave, which needs no approval, and returns what it got. */
async function agentReads(name: string): Promise<string | undefined> {
  const told = (await lastEntries()).map((entry) => (entry.kind === 'user' ? entry.text : '')).join('\n');
  // Takes the first workspace path after the file's quoted name, so with several files each gets
  // its own. If the name is missing, indexOf gives -1, slice leaves a single character and the
  // path is undefined.
  const filePath = /workspace: "(.*?)"/.exec(told.slice(told.indexOf(`"${name}"`)))?.[1];
  // Two turns: the call itself, then a closing text that lets ask return.
  await tomas.control.answer({ steps: [{ call: 'read', input: { filePath } }] }, { steps: ['Read.'] });
  await chat.ask(`Read ${name}`);
  return tomas.lastToolResult();
}

test('sent files become the chat’s own, and the page learns names but no places', async () => {
  await chat.openNew();
  const offer = await file(path.join(folder, 'offer.txt'), 'Forty bags at 6.20');
  await attach(offer, await file(path.join(folder, 'label.png'), Buffer.from(PIXEL, 'base64')));
  // A pasted file has no place on the disk, unlike the two from the dialog.
  await tomas.page.evaluate(`{
    const clipboardData = new DataTransfer();
    clipboardData.items.add(new File(['From the clipboard'], 'pasted.txt', { type: 'text/plain' }));
    document.querySelector('textarea').dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }));
  }`);
  await tomas.page.find('button', 'Remove pasted.txt');
  // Only the pasted file is stored before sending, and under a neutral name. The two chosen ones
  // have no copy here yet.
  expect(await kept('chat-inputs')).toEqual(['attachment']);
  await tomas.control.answer({ steps: ['Seen.'] });
  await chat.ask('Here they are');

  expect(await lastEntries()).toContainEqual({ kind: 'file', mime: 'image/png', base64: PIXEL });
  // Once sent, the stored paste is cleared away. This is polled because it may happen after the
  // answer.
  await expect.poll(() => kept('chat-inputs')).toEqual([]);
  // Overwriting the original shows that the agent reads a copy: it must still get the old text.
  await writeFile(offer, 'Changed since');
  expect(await agentReads('offer.txt')).toContain('Forty bags at 6.20');

  const known = String(await tomas.page.evaluate('JSON.stringify(heard) + document.body.innerHTML'));
  // Without this check the next one could pass on an empty recording.
  expect(known).toContain('offer.txt');
  // Compares folder names and not whole paths, because JSON would write the backslashes of a path
  // doubled and a search for the path would miss it.
  for (const place of [folder, tomas.dataFolder]) expect(known).not.toContain(path.basename(place));
});

test('after a restart they are still there, though their originals are gone', async () => {
  await rm(folder, { recursive: true });
  // A kill leaves the app no time to save anything, so all that is found afterwards was already on
  // the disk.
  await tomas.kill();
  await tomas.start();
  await tomas.page.setSize(1280, 2000);
  await tomas.page.click('button', /^Chats/);
  for (const name of ['offer.txt', 'label.png', 'pasted.txt']) await tomas.page.find('StaticText', name);
  expect(await agentReads('pasted.txt')).toContain('From the clipboard');
});

test('a file that changed after it was chosen is not sent, and the text stays', async () => {
  const draft = await file(path.join(folder, 'draft.txt'), 'First');
  await attach(draft);
  // The new text differs in length as well as in content: six characters instead of five.
  await writeFile(draft, 'Second');
  await chat.say('And this one');
  await tomas.page.find('StaticText', /If a file has changed or moved, add it again/);
  expect(await chat.draft()).toBe('And this one');
  // The old attachment stands for the file as it was when chosen, so it is taken off and the same
  // path is attached again.
  await tomas.page.click('button', 'Remove draft.txt');
  await attach(draft);
  await tomas.control.answer({ steps: ['Seen.'] });
  // Adds nothing to the text: what is sent is the draft that stayed in the field.
  expect(await chat.ask('')).toContain('Seen.');
});

test('an export names the files and no place, and deleting the chat removes its copies', async () => {
  const transcript = path.join(folder, 'transcript.md');
  await tomas.chooseInDialog(transcript);
  await chat.choose('Export');
  // The export is written some time after the click. Until the file exists, a failed read counts
  // as empty text and the poll goes on.
  await expect
    .poll(() => readFile(transcript, 'utf8').catch(() => ''), { timeout: 20_000 })
    .toContain('offer.txt');
  expect(await readFile(transcript, 'utf8')).not.toContain(tomas.dataFolder);
  await chat.choose('Delete');
  await tomas.page.click('button', 'Delete the chat');
  await expect.poll(() => kept('chat-attachments'), { timeout: 20_000 }).toEqual([]);
  // Deleting the chat may touch only the app's copies. The member's own draft and the export stay.
  expect(await readdir(folder)).toEqual(['draft.txt', 'transcript.md']);
});
