/*
 * Reduces values of unknown type to short lines for display; a value of the wrong type gives null.
 * File names and label lists are first turned into one string and then go through `displayText`,
 * while `joinDisplayDetails` expects pieces that are already cleaned and only joins and cuts them.
 */
import { publicSummary } from '../../contracts/safety/public-text.ts';
import { cutWhole } from '../../contracts/values/text.ts';

/** One line without credentials and local paths, its addresses reduced to their origins. */
export function displayText(value: unknown, maximum = 240): string | null {
  if (typeof value !== 'string') return null;
  const line = value
    .replaceAll(/\p{Cc}+/gu, ' ')
    .replaceAll(/https?:\/\/\S*/gi, (address) => URL.parse(address)?.origin ?? '');
  return publicSummary(line, maximum);
}

export function basename(path: string): string {
  // Splits on both separators and skips empty segments, so `a/b/` gives `b`.
  return path.split(/[\\/]/).findLast((segment) => segment !== '') ?? '';
}

export function displayFilename(value: unknown): string | null {
  return typeof value === 'string' ? displayText(basename(value), 160) : null;
}

export function joinDisplayDetails(details: readonly (string | null)[]): string | null {
  return cutWhole(details.filter(Boolean).join(' · '), 480) || null;
}

export function displayLabels(value: unknown, separator: string, maximum: number): string | null {
  // One label that isn't a string refuses the whole list, even beyond the sixteen that are shown.
  if (!Array.isArray(value) || !value.every((label) => typeof label === 'string')) return null;
  return displayText(value.slice(0, 16).join(separator), maximum);
}
