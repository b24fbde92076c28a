/*
 * Checks the transcriber with a fake runner in place of the Whisper process. The runner records
 * the command line and writes a prepared answer to the file that the command line names, so
 * argument building, output reading and clean-up all run for real.
 */
import { readdir, writeFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { pcmToWav } from '../contracts/media/wav.ts';
import { testFolder } from '../support/testing/folder.ts';
import { LocalWhisperTranscriber, type TranscriptionRequest } from './whisper.ts';

const segment = (text: string, from: number, to: number) => ({ text, offsets: { from, to } });
const answer = (...transcription: object[]) => JSON.stringify({ result: { language: 'de' }, transcription });

function open(output = answer(), code = 0) {
  const root = testFolder();
  const calls: (readonly string[])[] = [];
  // With a 44-byte header, the limit of 48 leaves 4 bytes for samples: the default request just
  // fits, and the 6-byte one is refused.
  const transcriber = new LocalWhisperTranscriber({
    executablePath: '/whisper',
    modelPath: '/model',
    privateWorkRoot: root,
    maximumAudioBytes: 48,
    async runner({ arguments: words }) {
      calls.push(words);
      // Adds the .json ending to the given output path, since that is where the transcriber looks
      // for the result.
      await writeFile(`${words[words.indexOf('--output-file') + 1]}.json`, output);
      return { code, signal: null };
    },
  });
  const transcribe = (request: Partial<TranscriptionRequest> = {}) =>
    transcriber.transcribe({
      pcmWav: pcmToWav(new Uint8Array(4)),
      signal: new AbortController().signal,
      ...request,
    });
  return { root, calls, transcribe };
}

test('the request becomes the command line, and the segments one text', async () => {
  const { calls, transcribe } = open(answer(segment(' Guten', 0, 400), segment(' Tag.', 400, 900)));
  // The spaces and capitals are deliberate: they must be gone from the command line expected
  // below.
  const result = await transcribe({
    language: ' DE ',
    conditionOnPreviousText: false,
    initialPrompt: ' Hallo ',
  });
  expect(result).toMatchObject({ text: 'Guten Tag.', language: 'de' });
  // A segment keeps its leading space, while the joined text is trimmed.
  expect(result.segments[1]).toEqual({ text: ' Tag.', fromMilliseconds: 400, toMilliseconds: 900 });
  // A blank prompt and an unset context option must add no arguments, so the second command line
  // ends with the threads.
  await transcribe({ initialPrompt: '  ' });
  const [first, second] = calls.map((words) => words.join(' '));
  // The thread count depends on the machine, hence a range.
  expect(first).toMatch(/--no-prints --language de --threads [1-8] --max-context 0 --prompt Hallo$/);
  expect(second).toMatch(/--language auto --threads [1-8]$/);
});

// Rows may leave out the output and the exit code; undefined then selects the defaults of `open`.
// In the last row the text alone fills 2 MiB, and the JSON around it exceeds the limit.
test.each<[string, string, Partial<TranscriptionRequest>, string?, number?]>([
  ['audio over the limit', 'invalid-audio', { pcmWav: pcmToWav(new Uint8Array(6)) }],
  ['audio that is no WAV', 'invalid-audio', { pcmWav: new Uint8Array(44) }],
  ['an option as the language', 'invalid-audio', { language: '-m' }],
  ['a prompt with NUL', 'invalid-audio', { initialPrompt: 'a\0b' }],
  ['a failed program', 'process-failed', {}, answer(), 1],
  ['output that is no JSON', 'invalid-output', {}, '{'],
  ['a segment that ends before it starts', 'invalid-output', {}, answer(segment('a', 5, 4))],
  ['output over 2 MiB', 'invalid-output', {}, answer(segment('a'.repeat(2 ** 21), 0, 1))],
])('%s fails with %s and leaves no audio behind', async (_, code, request, output, exitCode) => {
  const { root, transcribe } = open(output, exitCode);
  await expect(transcribe(request)).rejects.toMatchObject({ code });
  // Holds for two reasons: bad requests are refused before a folder exists, and later failures
  // pass through the clean-up.
  expect(await readdir(root)).toEqual([]);
});
