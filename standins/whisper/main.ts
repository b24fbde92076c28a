// Stands in for the Whisper program: the same command line and JSON, with real if poor words from pocketsphinx.
import { execFileSync } from 'node:child_process';
import { readFileSync, writeFileSync } from 'node:fs';
import { parseArgs } from 'node:util';
import { pcmToWav, WAV_HEADER_BYTES } from '../../main/contracts/media/wav.ts';
import { STAND_IN_MODEL_FORMAT, type StandInModel } from './model.ts';

/** The runtime gives Whisper no search path. */
const RECOGNIZER = '/usr/bin/pocketsphinx_continuous';
/** Whisper ends a segment after about a sentence. */
const MAX_SEGMENT_MS = 8_000;

interface Segment {
  text: string;
  readonly offsets: { readonly from: number; to: number };
}

const text = { type: 'string' } as const;
const flag = { type: 'boolean' } as const;
const { values } = parseArgs({
  options: {
    model: text,
    file: text,
    'output-json': flag,
    'output-file': text,
    'no-prints': flag,
    language: text,
    threads: text,
    'max-context': text,
    prompt: text,
  },
});
const { file = '', 'output-file': output = file } = values;

const model = JSON.parse(readFileSync(values.model ?? '', 'utf8')) as StandInModel;
if (model.format !== STAND_IN_MODEL_FORMAT) throw new Error('Failed to load the model.');

const wav = readFileSync(file);
if (!wav.equals(pcmToWav(wav.subarray(WAV_HEADER_BYTES)))) {
  throw new Error('The audio must be a 16 kHz mono 16-bit WAV file.');
}

const words = [
  ['-infile', file, '-time', 'yes', '-logfn', '/dev/null'],
  ['-hmm', model.acousticModel, '-lm', model.languageModel, '-dict', model.dictionary],
].flat();
const heard = execFileSync(RECOGNIZER, words, { encoding: 'utf8', maxBuffer: Infinity });

const transcription: Segment[] = [];
let open: Segment | undefined;
for (const [, token = '', start, end] of heard.matchAll(/^(\S+) ([\d.]+) ([\d.]+) [\d.]+$/gm)) {
  if (token === '<s>') open = undefined;
  // Silence and noise come as "<sil>" and "[NOISE]", a second pronunciation as "word(2)".
  if (/^[<[]/.test(token)) continue;
  const [from, to] = [Math.round(Number(start) * 1000), Math.round(Number(end) * 1000)];
  if (!open || to - open.offsets.from > MAX_SEGMENT_MS) {
    open = { text: '', offsets: { from, to } };
    transcription.push(open);
  }
  open.text += ` ${token.replace(/\(\d+\)$/, '')}`;
  open.offsets.to = to;
}

if (values['output-json']) {
  const language = values.language === 'auto' ? model.language : (values.language ?? 'en');
  writeFileSync(`${output}.json`, JSON.stringify({ result: { language }, transcription }));
}
