/*
 * Pins down the edges of the primitive parsers in two tables. The first lists values that must be
 * accepted, with the exact result, and the second lists values that must be refused, with the
 * exact message. Each row wraps its call in a function, so the parser runs inside its own test and
 * a throw counts against that row alone.
 */
import { expect, test } from 'vitest';
import {
  WORKFLOW_ACTIONS,
  boundedString,
  boundedWriteOnlySecret,
  exactRecord,
  finiteNumber,
  integer,
  nullableDate,
  nullableString,
  parseActionSet,
  parseAuthEmail,
  parseHttpsUrl,
  parseId,
  parseIdArray,
  parseLibraryPath,
  parsePage,
  parsePaginationCursor,
  parseTemplateJsonValue,
  parseTimestamp,
  parseUuid,
  requiredDate,
} from './index.ts';

/**
 * Its letters are capitals, so a parser that lowered them would fail the row on letter case.
 */
const uuid = 'AAAAAAAA-1111-4111-8111-AAAAAAAAAAAA';
/**
 * Wraps the number 1 in `depth` arrays: `nested(2)` is `[[1]]`.
 */
const nested = (depth: number): unknown =>
  Array.from({ length: depth }).reduce<unknown>((inner) => [inner], 1);
/**
 * Everything but `nextCursor` is fixed and valid, so the outcome of a row depends on the cursor
 * alone.
 */
const page = (nextCursor: unknown) => parsePage({ items: [], nextCursor }, parseId, 1, 'page');

// Several rows sit exactly on a limit. An emoji of this kind takes two UTF-16 units, so five fill
// a maximum of 10, and `a` with 127 dots makes an id of 128 characters. The rows for the web
// address and the e-mail address are the ones whose result differs from the input on purpose.
test.each<[string, () => unknown, unknown]>([
  ['a blank is a text', () => boundedString(' ', 'x', 10), ' '],
  ['five emoji are ten units', () => boundedString('😀'.repeat(5), 'x', 10), '😀'.repeat(5)],
  ['an empty text where null is allowed', () => nullableString('', 'x', 1), ''],
  ['the longest id', () => parseId(`a${'.'.repeat(127)}`, 'x'), `a${'.'.repeat(127)}`],
  ['a UUID keeps its letter case', () => parseUuid(uuid, 'x'), uuid],
  ['ids that differ in case', () => parseIdArray(['a', 'A'], 'x', 2), ['a', 'A']],
  [
    'a timestamp as the backend writes it',
    () => parseTimestamp('2026-02-28T23:59:59.123456+00:00', 'x'),
    '2026-02-28T23:59:59.123456+00:00',
  ],
  ['a leap day', () => nullableDate('2028-02-29', 'x'), '2028-02-29'],
  ['an address in its normal form', () => parseHttpsUrl('https://EXAMPLE.org', 'x'), 'https://example.org/'],
  ['a package path', () => parseLibraryPath('docs/a:b.md'), 'docs/a:b.md'],
  ['the deepest template value', () => parseTemplateJsonValue(nested(20), 'x'), nested(20)],
  [
    'actions in the order received',
    () => [...parseActionSet(['restore', 'archive'], WORKFLOW_ACTIONS, 'x')],
    ['restore', 'archive'],
  ],
  [
    'an e-mail address without outer blanks',
    () => parseAuthEmail('\u00a0ann@example.org\n'),
    'ann@example.org',
  ],
  ['a control character above ASCII in a secret', () => boundedWriteOnlySecret('a\u0085', 'x'), 'a\u0085'],
])('accepts %s', (_, read, expected) => {
  // `toEqual` compares by structure, which the template row needs: each call of `nested` builds
  // new arrays.
  expect(read()).toEqual(expected);
});

// The messages tell apart refusals that one parser makes for different reasons: an id of 129
// characters fails on length, `-a` on its form. The secret of 8193 `é` has few enough units but
// takes 16386 bytes, two over the limit. The `__proto__` row goes through `JSON.parse` because
// that creates a real field of this name, which an object literal would not.
test.each<[string, () => unknown, string]>([
  ['an unexpected key before a missing one', () => exactRecord({ b: 1 }, ['a']), 'Unexpected field: b'],
  ['a class instance', () => exactRecord(new Date(), []), 'Expected a plain object'],
  ['an empty text', () => boundedString('', 'x', 10), 'x is invalid'],
  ['a NUL', () => boundedString('a\0', 'x', 10), 'x is invalid'],
  ['an id that is too long', () => parseId('a'.repeat(129), 'x'), 'x is invalid'],
  ['an id of another form', () => parseId('-a', 'x'), 'x must be an opaque identifier'],
  ['the nil UUID', () => parseUuid('00000000-0000-0000-0000-000000000000', 'x'), 'x must be an identifier'],
  ['a number in a text', () => integer('5', 'x', 0, 9), 'x is invalid'],
  ['a number beyond the safe ones', () => integer(2 ** 53, 'x', 0, Infinity), 'x is invalid'],
  ['a number that is none', () => finiteNumber(NaN, 'x', 0, 9), 'x is invalid'],
  [
    'an hour that no day has',
    () => parseTimestamp('2026-01-01T25:00:00Z', 'x'),
    'x must be an ISO timestamp',
  ],
  ['a month that no year has', () => nullableDate('2026-13-01', 'x'), 'x must be an ISO date'],
  ['null for a required date', () => requiredDate(null, 'x'), 'x is required'],
  ['an address with a user name', () => parseHttpsUrl('https://a@example.org', 'x'), 'x is invalid'],
  ['a path that climbs out', () => parseLibraryPath('a/../b'), 'Library path must be package-relative'],
  ['a path for another system', () => parseLibraryPath('a\\b'), 'Library path must be package-relative'],
  ['a link as a path', () => parseLibraryPath('HTTPS:a'), 'Library path must be package-relative'],
  [
    'a template value that is too deep',
    () => parseTemplateJsonValue(nested(21), 'x'),
    'x is too deeply nested',
  ],
  [
    'an inherited name in a template',
    () => parseTemplateJsonValue(JSON.parse('{"__proto__":1}'), 'x'),
    'x contains an invalid field name',
  ],
  ['a link as a cursor', () => page('HTTPS://x'), 'nextCursor must be opaque'],
  ['an empty cursor', () => page(''), 'nextCursor is invalid'],
  [
    'a cursor of another alphabet',
    () => parsePaginationCursor('a='),
    'cursor must be an opaque pagination token',
  ],
  ['an address with two at signs', () => parseAuthEmail('a@b@example.org'), 'Invalid email input.'],
  ['a line break in a secret', () => boundedWriteOnlySecret('a\n', 'x'), 'x is invalid'],
  ['a secret of too many bytes', () => boundedWriteOnlySecret('é'.repeat(8193), 'x'), 'x is invalid'],
])('refuses %s', (_, read, message) => {
  // `read` is handed over uncalled so that `expect` can catch the throw.
  expect(read).toThrow(expect.objectContaining({ name: 'ProductContractError', message }));
});
