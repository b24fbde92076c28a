/*
 * Drives the speech model from a faulty download through dictation to removal, and has a chat read
 * attached documents, a picture and a recording. The feed, its faults and the microphone's sound
 * file are prepared before the member starts, because the runtime downloads the model by itself.
 * The tests build on one another: the recording needs the model from the first, and the reopened
 * attachments come from the request of the second.
 */
import { mkdtemp, readdir, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { pdfOf, pictureOf } from '../main/media/testing/documents.ts';
import { GATEWAY_MODELS } from '../standins/gateway/models.ts';
import { ChatScreen } from './testing/chat.ts';
import { Desktop } from './testing/desktop.ts';
import { serveVoiceModel, speak } from './testing/voice.ts';

const SPEECH = 'This is the meeting about the new project.';

let folder: string;
let tomas: Desktop;
let chat: ChatScreen;
let served: Awaited<ReturnType<typeof serveVoiceModel>>;
beforeAll(async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'ostrel-media-'));
  // Created without starting, unlike a signed-in desktop, so that settings can still be changed.
  tomas = await Desktop.create();
  // Members are offered one model, which can see.
  const { organizationId } = tomas.backend.members[0]!;
  // Every gateway model is granted, so that a later test can pick another one in the chat.
  const grants = { modelIds: GATEWAY_MODELS.map(({ id }) => id) };
  await tomas.control.change({ change: 'publish_policy', organizationId, grants });
  tomas.settings['OSTREL_DEVELOPMENT_MICROPHONE_FILE'] = speak(SPEECH, path.join(folder, 'microphone.wav'));
  served = await serveVoiceModel(tomas);
  // Two faults for the same file: first the connection is cut, then the content is altered.
  served.feed.fail(served.modelPath, 'cut', 'alter');
  await tomas.startAs('tomas');
  chat = new ChatScreen(tomas.page);
});
afterAll(async () => {
  // The desktop goes first, since its microphone file lies in this folder.
  await tomas.dispose();
  await rm(folder, { recursive: true });
});

async function file(name: string, content: Buffer): Promise<string> {
  await writeFile(path.join(folder, name), content);
  return path.join(folder, name);
}

/** All text of the newest request to the chat's model. */
async function sentToModel(): Promise<string> {
  const request = await tomas.lastChatRequest();
  // Entries without a text count as empty, and a missing request gives an empty text, so a failed
  // expectation shows what was absent.
  return (request?.entries ?? []).map((entry) => ('text' in entry ? entry.text : '')).join('\n');
}

test('a cut model download goes on, an altered one is refused, and then dictation fills the composer', async () => {
  const { page } = tomas;
  await chat.openNew();
  await page.click('textbox', 'Message');
  await page.type('Note:');
  await page.click('button', 'Dictate');
  await page.click('button', 'Resume');
  await page.find('StaticText', /The download was damaged/);
  // The range is open at the end: the download went on from the bytes it already had.
  expect(served.feed.requests).toContainEqual(expect.stringMatching(/\.bin bytes=\d+-$/));
  await page.click('button', 'Try again');
  await page.find('StaticText', 'The speech model is ready.');

  await page.click('button', 'Dictate');
  await page.find('StaticText', 'Listening');
  const composer = () => page.evaluate(`document.querySelector('[aria-label="Message box"]').innerText`);
  // Matches a timer from 0:05 to 0:59 but not 0:04, so the recording has run for about five
  // seconds before it is finished.
  await expect.poll(composer, { timeout: 60_000 }).toMatch(/0:(?:0[5-9]|[1-5]\d)/);
  await page.click('button', 'Finish dictation');
  // Asks for three words after the typed text, whatever they are, as a transcription may differ
  // from the spoken sentence. The typed text must still stand in front.
  await expect.poll(() => chat.draft(), { timeout: 60_000 }).toMatch(/^Note: \S+ \S+ \S+/);
  expect(await page.evaluate('document.activeElement.ariaLabel')).toBe('Message');
  // These characters stand in the header of a WAV file, so a recording left among the files would
  // be found.
  expect(await tomas.filesWith('WAVEfmt ')).toEqual([]);
});

test('a model without those senses gets the text of a PDF, a scan, a picture and a recording', async () => {
  const files = [
    await file('offer.pdf', pdfOf('Forty bags from Huila', { scan: 'Signed in Bogota on Monday' })),
    await file('receipt.png', pictureOf('Total 1250 EUR')),
    await file('broken.pdf', Buffer.from('%PDF-1.4 and no more')),
    speak(SPEECH, path.join(folder, 'call.mp3')),
  ];
  await tomas.page.click('combobox', 'Model');
  await tomas.page.click('option', /\(responses\)/);
  // The dialog's answer is arranged before the click that opens it.
  await tomas.chooseInDialog(...files);
  await tomas.page.click('button', 'Attach files');
  await tomas.page.find('button', 'Remove call.mp3');
  await tomas.control.answer({ steps: ['I have read them.'] });
  expect(await chat.ask(' What do they say?')).toContain('I have read them.');

  const sent = await sentToModel();
  for (const text of ['Forty bags from Huila', 'Signed in Bogota on Monday', 'Total 1250 EUR'])
    expect(sent).toContain(text);
  // The transcript too is checked only for its place and for three words, not for its wording.
  expect(sent).toMatch(/Source: "call.mp3"\nAutomatically transcribed.*\n.*\n\n\S+ \S+ \S+/);
  // The unreadable PDF leaves a marker in the request and does not keep the other files from being
  // sent.
  expect(sent).toMatch(/"broken.pdf"\]\n.*\n\[document_extraction_failed\]/);
  // The folder must exist but be empty, so nothing from the extraction stays behind.
  expect(await readdir(path.join(tomas.dataFolder, 'media'))).toEqual([]);
});

test('the agent opens an attachment again unasked, and a script reads it and a PDF of the folder', async () => {
  const sent = await sentToModel();
  // Finds the read_media call that the earlier request spells out for a file of this type, and
  // parses its JSON arguments. The pattern stops at a closing bracket, so the path must not
  // contain one.
  const opened = (type: string) =>
    JSON.parse(new RegExp(`read_media\\((\\{[^)]*"${type}"\\})\\)`).exec(sent)?.[1] ?? '') as {
      filePath: string;
    };
  await tomas.control.answer(
    { steps: [{ call: 'read_media', input: opened('image/png') }] },
    { steps: ['Seen.'] },
  );
  await chat.ask('Look again');
  // Three pieces mean that the text occurs twice: once from the attachment and once from opening
  // it again.
  expect((await sentToModel()).split('Total 1250 EUR')).toHaveLength(3);

  // Latin-1 turns each byte into one character, which lets the PDF travel as the text of a write
  // call.
  const write = { filePath: 'terms.pdf', content: pdfOf('Payable in thirty days').toString('latin1') };
  const script = {
    description: 'Read',
    code: `const texts = [];
      for (const path of ['terms.pdf', ${JSON.stringify(opened('application/pdf').filePath)}])
        texts.push((await readFile({ path })).text.replaceAll(/\\s+/g, '_'));
      return texts.join()`,
  };
  await tomas.control.answer(
    { steps: [{ call: 'write', input: write }] },
    { steps: [{ call: 'execute_code', input: script }] },
    { steps: ['Read.'] },
  );
  await chat.ask('Read the terms');
  // The script put underscores for white space. That keeps both texts on one line, which the dot
  // needs, and tells its output from the attachment's text with spaces.
  expect(await sentToModel()).toMatch(/in_thirty_days.*Forty_bags_from_Huila/);
});

test('the model can be removed and downloaded again in the settings', async () => {
  const { page } = tomas;
  await page.click('button', /^Tom[aá]s /);
  await page.click('menuitem', /Settings/);
  await page.click('tab', 'Speech');
  await page.find('StaticText', 'The speech model is ready.');
  await page.click('button', 'Remove');
  await page.find('StaticText', /Nothing can be dictated/);
  await page.press('Tab');
  await page.press('Enter');
  await page.find('button', 'Download');
  // The focus must move to the new button, as the next Enter relies on it.
  await expect.poll(() => page.evaluate('document.activeElement.innerText')).toBe('Download');
  await page.press('Enter');
  await page.find('StaticText', 'The speech model is ready.');
});
