/*
 * Pins edge cases of the address, text, record and listener helpers, mostly through tables of
 * inputs and expected results.
 */
import { expect, test } from 'vitest';
import { EmailSchema } from './email.ts';
import { ListenerSet } from './listeners.ts';
import { isPlainRecord } from './records.ts';
import { cutText, includesFolded, utf8Size } from './text.ts';

test.each(['r&d@example.com', 'info@example.xn--p1ai'])('%s is a valid address', (address) => {
  expect(EmailSchema.parse(address)).toBe(address);
});

// The emoji takes two units: at limit 4 the cut would fall inside it, so the result is only three
// units long; at limit 5 it fits whole before the ellipsis.
test.each([
  ['short', 5, 'short'],
  ['longer', 5, 'long…'],
  ['ab😀cd', 4, 'ab…'],
  ['ab😀cd', 5, 'ab😀…'],
])('%s cut to %d', (text, limit, expected) => {
  expect(cutText(text, limit)).toBe(expected);
});

// Surrogates without a partner count three bytes each, so the last text, a pair in the wrong
// order, has six.
test.each(['', 'plain', 'é', '€uro', '😀', 'a\ud800b', '\udc00\ud800'])('the UTF-8 size of %j', (text) => {
  expect(utf8Size(text)).toBe(Buffer.byteLength(text));
});

test.each([
  ['Mu\u0308ller, Zu\u0308rich', 'MÜLLER'],
  ['ハ\u3099ッグ', 'バッグ'],
  ['L’annonce', "l'annonce"],
])('%j is found by %j', (text, search) => {
  expect(includesFolded(text, search)).toBe(true);
});

test('only plain records pass as records', () => {
  // `JSON.parse` makes `__proto__` an own key and leaves the prototype alone, so the record stays
  // plain.
  const foreign: unknown = JSON.parse('{"__proto__":1}');
  expect([{}, Object.create(null), foreign].map(isPlainRecord)).toEqual([true, true, true]);
  expect([null, [], new Date(), new Map(), new (class {})(), 'text'].some(isPlainRecord)).toBe(false);
});

test('a throwing listener stops no other, and a removed one hears nothing more', () => {
  const heard: string[] = [];
  const listeners = new ListenerSet<string>();
  listeners.add(() => {
    throw new Error('listener');
  });
  const remove = listeners.add((value) => {
    heard.push(value);
    // The listener removes itself during the first notice, so "two" reaches only the throwing one.
    remove();
  });
  listeners.notify('one');
  listeners.notify('two');
  expect(heard).toEqual(['one']);
});
