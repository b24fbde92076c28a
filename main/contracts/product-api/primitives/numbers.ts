/*
 * Checks numbers against ranges whose two ends are included.
 */
import type { Field } from '../../values/record-reader.ts';
import { integer, ProductContractError } from './refusal.ts';

export function finiteNumber(value: unknown, label: string, minimum: number, maximum: number): number {
  // The range test is negated as a whole because comparisons with NaN are false, so NaN is
  // refused. `isFinite` still matters when a bound is itself infinite.
  if (typeof value !== 'number' || !(value >= minimum && value <= maximum) || !Number.isFinite(value)) {
    throw new ProductContractError(`${label} is invalid`);
  }
  return value;
}

/** A whole number from `minimum` to `maximum`. */
export function whole(minimum: number, maximum: number = Number.MAX_SAFE_INTEGER): Field<number> {
  return (value, label) => integer(value, label, minimum, maximum);
}

export function parseRevision(value: unknown): number {
  return integer(value, 'revision', 0, Number.MAX_SAFE_INTEGER);
}

/**
 * Refuses 0, which `parseRevision` accepts.
 */
export function parsePositiveRevision(value: unknown): number {
  return integer(value, 'revision', 1, Number.MAX_SAFE_INTEGER);
}
