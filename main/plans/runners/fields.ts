// An outside agent's messages are read leniently: a missing or malformed field never fails a turn.
import { recordsOf, type PlainRecord } from '../../contracts/values/records.ts';
import { cutWhole } from '../../contracts/values/text.ts';
import type { PlanQuestion, PlanTodo, PlanUsage } from './runner.ts';

export const MAX_ERROR_LENGTH = 2000;
export const QUESTION_DECLINED = 'The user declined to answer.';
/**
 * In characters, tested before a chunk is added and not after.
 */
const MAX_STDERR_LENGTH = 16_384;
/** In seconds. */
const END_OF_TIMESTAMPS = Date.UTC(9999, 11, 31) / 1000;

/**
 * Numbers become text, so 42 gives "42". Null, booleans and objects give the fallback, but an
 * empty string is returned as it is.
 */
export function scalar(value: unknown, fallback = ''): string {
  return typeof value === 'string' || typeof value === 'number' ? String(value) : fallback;
}

/**
 * Null for 12.5, for the text "12" and for integers too large to be exact. Nothing is converted.
 */
export function wholeNumber(value: unknown): number | null {
  return Number.isSafeInteger(value) ? (value as number) : null;
}

/**
 * Missing, malformed and negative counts become 0, so sums need no checks.
 */
export function tokenCount(value: unknown): number {
  return Math.max(0, wholeNumber(value) ?? 0);
}

export function finiteNumber(value: unknown): number | null {
  return Number.isFinite(value) ? (value as number) : null;
}

/**
 * NaN passes through both bounds, so callers must rule it out first.
 */
export function clampPercent(value: number): number {
  return Math.min(100, Math.max(0, value));
}

/** Null also for a time that no timestamp can hold, such as one in milliseconds. */
export function resetTime(epochSeconds: unknown): number | null {
  const seconds = finiteNumber(epochSeconds) ?? 0;
  // 1,700,000,000 becomes 1,700,000,000,000 milliseconds. That larger number given as seconds lies
  // past the end and yields null, as do zero and a missing time.
  return seconds > 0 && seconds < END_OF_TIMESTAMPS ? Math.round(seconds * 1000) : null;
}

export function combineUsage(
  left: PlanUsage,
  right: PlanUsage,
  combine: (left: number, right: number) => number,
): PlanUsage {
  const field = (name: keyof PlanUsage) => combine(left[name], right[name]);
  return {
    inputTokens: field('inputTokens'),
    cachedInputReadTokens: field('cachedInputReadTokens'),
    cachedInputWriteTokens: field('cachedInputWriteTokens'),
    outputTokens: field('outputTokens'),
    reasoningTokens: field('reasoningTokens'),
  };
}

/**
 * `multiple` and `custom` are left for the caller to add.
 */
export function readQuestion(entry: PlainRecord): Omit<PlanQuestion, 'multiple' | 'custom'> {
  return {
    header: cutWhole(scalar(entry['header'], 'Question'), 120),
    question: cutWhole(scalar(entry['question']), 2000),
    options: recordsOf(entry['options']).map(({ label, description }) => ({
      label: cutWhole(scalar(label), 200),
      description: cutWhole(scalar(description), 500),
    })),
  };
}

export function readTodo(content: unknown, status: unknown): PlanTodo {
  // Both spellings are accepted; an unknown status counts as `pending`.
  const inProgress = status === 'in_progress' || status === 'inProgress';
  return {
    content: cutWhole(scalar(content), 500),
    status: status === 'completed' ? status : inProgress ? 'in_progress' : 'pending',
  };
}

/**
 * Keeps the beginning of the output. With 16,000 characters held, a chunk of 1,000 is still added
 * whole, and after that nothing more is.
 */
export function appendStderr(kept: string, chunk: string): string {
  return kept.length < MAX_STDERR_LENGTH ? kept + chunk : kept;
}

/**
 * A thrown value that is not an `Error` gives an empty text.
 */
export function failureText(error: unknown): string {
  return error instanceof Error ? error.message : '';
}
