// ostrel-audio-decoder SOURCE OUTPUT START DURATION: writes one window of a recording as speech WAV.
import { execFileSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import process from 'node:process';
import {
  MAX_AUDIO_BATCH_BYTES,
  pcmToWav,
  SPEECH_SAMPLE_RATE,
  WAV_HEADER_BYTES,
} from '../../contracts/media/wav.ts';
import { PRIVATE_FILE_MODE } from '../../support/private-file.ts';

/** ffmpeg goes by content, and a playlist that is called "x.mp3" would make it read other files or addresses. */
const FORMATS = 'wav,mp3,mov,aac,ogg,flac,matroska';
/** The worker inherits no search path. */
const SEARCH_PATH = '/usr/bin:/usr/local/bin:/opt/homebrew/bin';

const [source = '', output = '', start = '', duration = ''] = process.argv.slice(2);
const words = [
  ['-nostdin', '-v', 'quiet', '-protocol_whitelist', 'file', '-format_whitelist', FORMATS],
  ['-ss', start, '-i', `file:${source}`, '-t', duration],
  ['-map', '0:a:0', '-ac', '1', '-ar', String(SPEECH_SAMPLE_RATE), '-f', 's16le', '-'],
].flat();
const pcm = execFileSync('ffmpeg', words, {
  env: { ...process.env, PATH: SEARCH_PATH },
  maxBuffer: 2 * MAX_AUDIO_BATCH_BYTES,
  windowsHide: true,
});
writeFileSync(output, pcmToWav(pcm.subarray(0, MAX_AUDIO_BATCH_BYTES - WAV_HEADER_BYTES)), {
  mode: PRIVATE_FILE_MODE,
});
