/**
 * Compares as a Set does: objects by reference, NaN equal to itself; an empty list is distinct.
 */
export function areDistinct(values: readonly unknown[]): boolean {
  return new Set(values).size === values.length;
}

export function hasDuplicates(values: readonly unknown[]): boolean {
  return !areDistinct(values);
}
