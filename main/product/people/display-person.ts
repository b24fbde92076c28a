/*
 * Builds the person a view shows, deriving initials from the name or using a fixed placeholder.
 */
import type { PersonView } from '../../contracts/product-api/people/people.ts';

/** Stands for a member whose name this device cannot show. */
export function unavailablePerson(id: string): PersonView {
  return { id, name: 'Unavailable member', initials: '?' };
}

export function displayPerson(id: string, name: string): PersonView {
  return { id, name, initials: initials(name) };
}

export function initials(name: string): string {
  // Array.from splits by code point, keeping '🦊' whole; a blank name leaves no letters and gives
  // '?'.
  const letters = name
    .trim()
    .split(/\s+/)
    .slice(0, 2)
    .map((word) => Array.from(word)[0] ?? '');
  return letters.join('').toLocaleUpperCase() || '?';
}
