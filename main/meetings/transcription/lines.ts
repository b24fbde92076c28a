/*
 * Puts call and microphone lines in time order, and takes out microphone lines that repeat what
 * the call said at about the same moment. Lines of the call itself are always kept.
 */
import type { TranscriptLine } from '../store/meeting.ts';
import { words } from '../../voice/repetition.ts';

const ECHO_WINDOW_SECONDS = 1.5;
const ECHO_SHARED_WORDS = 0.6;
const ECHO_MIN_SHARED_WORDS = 3;

export function mergeTranscriptLines(lines: readonly TranscriptLine[]): TranscriptLine[] {
  // When both times are equal, the call's line comes before the microphone's.
  return lines.toSorted(
    (a, b) =>
      a.startSeconds - b.startSeconds ||
      a.endSeconds - b.endSeconds ||
      Number(a.source === 'you') - Number(b.source === 'you'),
  );
}

/** Without headphones the microphone hears the call too. */
export function dropEchoLines(lines: readonly TranscriptLine[]): TranscriptLine[] {
  const call = lines.filter(({ source }) => source === 'meeting');
  return lines.filter((line) => line.source === 'meeting' || !isEcho(line, call));
}

function isEcho(line: TranscriptLine, call: readonly TranscriptLine[]): boolean {
  const spoken = words(line.text);
  if (spoken.length === 0) return false;
  const nearby = call
    .filter(
      ({ startSeconds, endSeconds }) =>
        startSeconds <= line.endSeconds + ECHO_WINDOW_SECONDS &&
        endSeconds >= line.startSeconds - ECHO_WINDOW_SECONDS,
    )
    .map(({ text }) => words(text));
  // One or two words are too easily shared by chance, so they must equal a whole nearby line.
  if (spoken.length < ECHO_MIN_SHARED_WORDS)
    return nearby.some((said) => said.join(' ') === spoken.join(' '));
  const heard = new Set(nearby.flat());
  const shared = spoken.filter((word) => heard.has(word)).length;
  // Ten words need six in common; four need three, since the minimum outweighs 2.4.
  return shared >= Math.max(ECHO_MIN_SHARED_WORDS, ECHO_SHARED_WORDS * spoken.length);
}
