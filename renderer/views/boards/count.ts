/** The board counts no further; one above this says that there are more. */
const MAX_COUNTED = 50;

export function countText(count: number, numbers: Intl.NumberFormat): string {
  return count > MAX_COUNTED ? `${numbers.format(MAX_COUNTED)}+` : numbers.format(count);
}
