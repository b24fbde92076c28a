/*
 * Checks how typed texts become values and how values become text in a field, across regions. The
 * first table expects either the value or the name of the fault; the second test sends numbers
 * through both directions.
 */
import { expect, test } from 'vitest';
import { readTyped, typedText } from './values.ts';

test.each([
  ['number', 'en-GB', '1,250.5', 1250.5],
  ['number', 'de', '1.250,5', 1250.5],
  ['number', 'fr', '1 250,5', 1250.5],
  ['number', 'en-GB', '-0.5', -0.5],
  // A comma that the country does not use is no thousands sign in the wrong place.
  ['number', 'en-GB', '2,5', 'number'],
  ['number', 'de', '2.5', 'number'],
  ['number', 'en-GB', '25 bags', 'number'],
  ['number', 'en-GB', '1e999', 'number'],
  ['email', 'en-GB', 'ann@northfold.com', 'ann@northfold.com'],
  ['email', 'en-GB', 'ann@northfold', 'email'],
  ['url', 'en-GB', 'northfold.com/price', 'https://northfold.com/price'],
  ['url', 'en-GB', 'javascript:alert(1)', 'url'],
  ['url', 'en-GB', 'two words', 'url'],
  ['list', 'en-GB', ' Huila \n\n Cauca', ['Huila', 'Cauca']],
  ['text', 'en-GB', '  ', null],
] as const)('a %s written in %s as "%s"', (type, region, typed, expected) => {
  const reading = readTyped(typed, { type }, { region });
  // Value and fault share one column, so a text that is wrongly accepted fails the comparison too.
  expect(reading.ok ? reading.value : reading.fault).toEqual(expected);
});

test.each(['en-GB', 'de', 'fr', 'pt-PT'])(
  'a number that is only looked at in %s stays what it is',
  (region) => {
    // The last two are written with an exponent, "1e-7" and "1e+21", which the reader therefore
    // has to accept.
    for (const value of [0.5, 1250.75, -3, 1e-7, 1e21]) {
      const reading = readTyped(typedText(value, { region }), { type: 'number' }, { region });
      expect(reading).toEqual({ ok: true, value });
    }
  },
);
