/*
 * Cleans a transcript of non-speech markers and looping text. Each segment is first judged alone,
 * then neighbours with equal words are gathered into runs and long runs shortened, and finally the
 * remaining text is judged as a whole. The order matters, since the last check would otherwise see
 * loops that the earlier steps can remove.
 */
import type { TranscriptionSegment } from './whisper.ts';

const MIN_LOOP_TOKENS = 12;
const MAX_LOOP_PHRASE_TOKENS = 8;
const MIN_LOOP_REPEATS = 4;
const MIN_LOOP_SEGMENTS = 3;

/**
 * Ignores case and punctuation: "Don't stop!" gives don't and stop. Text without letters, digits
 * or apostrophes gives an empty list.
 */
export function words(text: string): string[] {
  return text.toLowerCase().match(/[\p{L}\p{N}']+/gu) ?? [];
}

/** Such as "[BLANK_AUDIO]" or "(music)". */
const isNonSpeechMarker = (text: string) => /^[[(][^\])]*[\])]$/.test(text);

function isRepetitive(tokens: readonly string[]): boolean {
  if (tokens.length < MIN_LOOP_TOKENS) return false;
  for (let size = 1; size <= MAX_LOOP_PHRASE_TOKENS; size++) {
    const counts = new Map<string, number>();
    for (let start = 0; start + size <= tokens.length; start++) {
      const phrase = tokens.slice(start, start + size).join(' ');
      const count = (counts.get(phrase) ?? 0) + 1;
      // A phrase must occur four times and cover half the tokens. For "thank you" said six times,
      // 12 tokens, "thank" reaches 6 at the eleventh token, and 6 * 1 >= 12 / 2.
      if (count >= MIN_LOOP_REPEATS && count * size >= tokens.length / 2) return true;
      counts.set(phrase, count);
    }
  }
  return false;
}

/** Drops markers and what the model wrote while stuck in a loop. */
export function dropRepetition(heard: readonly TranscriptionSegment[]): {
  segments: TranscriptionSegment[];
  looped: boolean;
} {
  const spoken = heard
    .map((segment) => ({ ...segment, text: segment.text.trim() }))
    .filter(({ text }) => text !== '' && !isNonSpeechMarker(text));
  const runs: { key: string; segments: TranscriptionSegment[] }[] = [];
  for (const segment of spoken) {
    const tokens = words(segment.text);
    // A skipped segment does not end the current run, so equal segments on both sides of it are
    // still joined.
    if (isRepetitive(tokens)) continue;
    const key = tokens.join(' ');
    const run = runs.at(-1);
    if (run?.key === key) run.segments.push(segment);
    else runs.push({ key, segments: [segment] });
  }
  // Three equal neighbours shrink to the first one, while two stay, as people do repeat
  // themselves.
  const kept = runs.flatMap(({ segments }) =>
    segments.length >= MIN_LOOP_SEGMENTS ? segments.slice(0, 1) : segments,
  );
  // Catches a loop that alternates between segments, which no run can show; then nothing is kept.
  if (isRepetitive(kept.flatMap(({ text }) => words(text)))) return { segments: [], looped: true };
  return { segments: kept, looped: kept.length < spoken.length };
}
