/*
 * Checks that every desktop language carries the same messages and places as English, that
 * writeMessage picks plural forms and fills places correctly, and that times follow the browser's
 * regional language. The first check loads catalogues through loadCatalogue, as they are after any
 * processing on loading; the others use small fixed inputs.
 */
import { expect, test, vi } from 'vitest';
import { DESKTOP_LOCALES } from '../../main/contracts/desktop/locales.ts';
import { en } from './en/index.ts';
import { loadCatalogue } from './languages.ts';
import { writeMessage, type Messages } from './message.ts';
import { createTexts } from './texts.ts';

/**
 * Flattens a catalogue into pairs of dotted key and sorted place names: `{ a: { b: 'Hi {name}' }
 * }` becomes `[['a.b', ['{name}']]]`.
 */
function places(messages: Messages, path = ''): [string, string[]][] {
  return Object.entries(messages).flatMap(([key, message]) => {
    // An object without a string under `other` is a group and is entered; with one it is a plural
    // message and counts as a single entry, the same rule isPlural uses.
    if (typeof message === 'object' && typeof message['other'] !== 'string') {
      return places(message as Messages, `${path}${key}.`);
    }
    const texts = typeof message === 'string' ? [message] : Object.values(message as Record<string, string>);
    // Names are united over all plural forms, so languages may have different forms, and one form
    // may omit a place that another has.
    const names = new Set(texts.flatMap((text) => text.match(/\{\w+\}/g) ?? []));
    // Sorting lets a translation put its places in a different order from English.
    return [[path + key, [...names].toSorted()]];
  });
}

test.each(DESKTOP_LOCALES)('%s has every text, each with the same places to fill', async (locale) => {
  // Missing and surplus keys both fail here, as do renamed places. `await` also accepts the
  // English catalogue, which is returned directly and not as a promise.
  expect(Object.fromEntries(places(await loadCatalogue(locale)))).toEqual(Object.fromEntries(places(en)));
});

test('a message takes the form of its number and fills each place once', () => {
  const tools = { numbers: new Intl.NumberFormat('de'), plurals: new Intl.PluralRules('de') };
  const message = { one: '{count} Aufgabe für {name}', other: '{count} Aufgaben für {name}' };
  // The name is itself "{count}" and must survive: inserted values are not searched for places
  // again.
  expect(writeMessage(message, { count: 1, name: '{count}' }, tools)).toBe('1 Aufgabe für {count}');
  // 1200 selects `other`, and the number is written with the German thousands separator.
  expect(writeMessage(message, { count: 1200, name: 'Ann' }, tools)).toBe('1.200 Aufgaben für Ann');
});

// The first two rows share the locale `en` but expect different clocks, which shows that the
// browser's languages decide the format and not the language of the texts.
test.each([
  { locale: 'en', languages: ['en-US'], span: '10:00 – 11:30 AM', hour: '8 AM', brief: ['9:15', '2'] },
  { locale: 'en', languages: ['en-GB'], span: '10:00–11:30', hour: '08:00', brief: ['09:15', '14:00'] },
  { locale: 'de', languages: ['de-DE'], span: '10:00–11:30', hour: '08:00', brief: ['09:15', '14:00'] },
] as const)('times are written as in $languages', ({ locale, languages, span, hour, brief }) => {
  // Stubbed before createTexts runs, so that the formats can be built from these languages.
  vi.stubGlobal('navigator', { languages });
  // English texts serve for the German row too, since only times are compared.
  const { timeSpan, ...texts } = createTexts(locale, en);
  // Months count from 0, so this is February 2026, in local time.
  const at = (hours: number, minutes = 0, day = 1) => new Date(2026, 1, day, hours, minutes);
  // Browsers differ in which kind of space they write.
  const plain = (text: string) => text.replace(/\s/gu, ' ');
  expect(plain(timeSpan(at(10), at(11, 30)))).toBe(span);
  // This span runs from 22:00 to 01:00 on the next day; crossing midnight must not bring the full
  // date with its year into the text.
  expect(timeSpan(at(22), at(1, 0, 2))).not.toContain('2026');
  expect(plain(texts.hour(8))).toBe(hour);
  // In en-US a full hour shrinks to "2" while 9:15 keeps its minutes; the 24-hour formats write
  // both in full.
  expect([at(9, 15), at(14)].map(texts.briefTime)).toEqual(brief);
  vi.unstubAllGlobals();
});
