import { execFileSync } from 'node:child_process';

/** Writes the spoken text as 16 kHz mono audio of the file's type. It ends in silence, or a fake microphone drones on. */
export function speak(text: string, file: string): string {
  const input = execFileSync('espeak-ng', ['-v', 'en-gb', '-s', '135', '--stdout', text], {
    maxBuffer: Infinity,
  });
  const form = ['-af', 'apad=pad_dur=1', '-ar', '16000', '-ac', '1', '-bitexact'];
  execFileSync('ffmpeg', ['-v', 'error', '-y', '-i', '-', ...form, file], { input });
  return file;
}
