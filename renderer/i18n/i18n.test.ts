import { expect, test } from 'vitest';
import { DESKTOP_LOCALES } from '../../main/contracts/desktop/locales.ts';
import { en } from './en/index.ts';
import { loadCatalogue } from './languages.ts';
import { writeMessage, type Messages } from './message.ts';

function places(messages: Messages, path = ''): [string, string[]][] {
  return Object.entries(messages).flatMap(([key, message]) => {
    if (typeof message === 'object' && typeof message['other'] !== 'string') {
      return places(message as Messages, `${path}${key}.`);
    }
    const texts = typeof message === 'string' ? [message] : Object.values(message as Record<string, string>);
    const names = new Set(texts.flatMap((text) => text.match(/\{\w+\}/g) ?? []));
    return [[path + key, [...names].toSorted()]];
  });
}

test.each(DESKTOP_LOCALES)('%s has every text, each with the same places to fill', async (locale) => {
  expect(Object.fromEntries(places(await loadCatalogue(locale)))).toEqual(Object.fromEntries(places(en)));
});

test('a message takes the form of its number and fills each place once', () => {
  const tools = { numbers: new Intl.NumberFormat('de'), plurals: new Intl.PluralRules('de') };
  const message = { one: '{count} Aufgabe für {name}', other: '{count} Aufgaben für {name}' };
  expect(writeMessage(message, { count: 1, name: '{count}' }, tools)).toBe('1 Aufgabe für {count}');
  expect(writeMessage(message, { count: 1200, name: 'Ann' }, tools)).toBe('1.200 Aufgaben für Ann');
});
