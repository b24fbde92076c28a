import { rangeError } from './failures.ts';

export const MAX_STRING_LENGTH = 1 << 24;
export const MAX_ARRAY_LENGTH = 10_000_000;
/** Of a value that is written as JSON or handed to the host. */
export const MAX_VALUE_DEPTH = 32;

export function checkStringLength(length: number): void {
  if (length > MAX_STRING_LENGTH) throw rangeError('Invalid string length');
}

export function checkArrayLength(length: number): void {
  if (length > MAX_ARRAY_LENGTH) throw rangeError('Invalid array length');
}

export function boundedString(text: string): string {
  checkStringLength(text.length);
  return text;
}
