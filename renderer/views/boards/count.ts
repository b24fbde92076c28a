/** The board counts no further; one above this says that there are more. */
const MOST_COUNTED = 50;

export function countText(count: number, numbers: Intl.NumberFormat): string {
  return count > MOST_COUNTED ? `${numbers.format(MOST_COUNTED)}+` : numbers.format(count);
}
