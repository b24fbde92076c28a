import type { DesktopLocale } from '../../main/contracts/desktop/locales.ts';
import type { en } from './en/index.ts';
import type { Catalogue } from './languages.ts';
import { findMessage, writeMessage, type MessageAt, type MessageKey, type Values } from './message.ts';

type TextKey = MessageKey<typeof en>;
type Arguments<Key extends TextKey> =
  {} extends Values<MessageAt<typeof en, Key>>
    ? [values?: Values<MessageAt<typeof en, Key>>]
    : [values: Values<MessageAt<typeof en, Key>>];

/** A key whose text has no places to fill. */
export type PlainTextKey = {
  [Key in TextKey]: {} extends Values<MessageAt<typeof en, Key>> ? Key : never;
}[TextKey];

/** Writes the text of a key in the member's language. */
export type Translate = <Key extends TextKey>(key: Key, ...values: Arguments<Key>) => string;

/** Everything that depends on the language: texts, numbers and dates. */
export interface Texts {
  readonly locale: DesktopLocale;
  /** The language with the country of the computer, for how dates are written and on which day a week begins. */
  readonly region: string;
  readonly t: Translate;
  readonly numbers: Intl.NumberFormat;
  readonly date: (value: Date, style: DateStyle) => string;
  /** From one time of day to another, such as "10:00 – 11:30 AM". */
  readonly timeSpan: (start: Date, end: Date) => string;
  /** A full hour on an axis. */
  readonly hour: (hour: number) => string;
  /** As short as it can be beside a title: "9:15" and "2". */
  readonly briefTime: (value: Date) => string;
}

const DATE_STYLES = {
  time: { timeStyle: 'short' },
  day: { day: 'numeric', month: 'short' },
  dayWithYear: { day: 'numeric', month: 'short', year: 'numeric' },
  weekday: { weekday: 'long', day: 'numeric', month: 'long' },
} as const satisfies Readonly<Record<string, Intl.DateTimeFormatOptions>>;

type DateStyle = keyof typeof DATE_STYLES;

export function createTexts(locale: DesktopLocale, catalogue: Catalogue): Texts {
  const numbers = new Intl.NumberFormat(locale);
  const plurals = new Intl.PluralRules(locale);
  const region = regionOf(locale);
  const styles = new Map<DateStyle, Intl.DateTimeFormat>();
  const clock = new Intl.DateTimeFormat(region, DATE_STYLES.time);
  const hours = new Intl.DateTimeFormat(region, { hour: 'numeric' });
  // A bare hour says the time only where people write it so: "8 AM", but "08:00".
  const hasDayHalves = hours.resolvedOptions().hour12 === true;
  const t = (key: string, values: Readonly<Record<string, string | number>> = {}) => {
    const message = findMessage(catalogue, key);
    return message === undefined ? key : writeMessage(message, values, { numbers, plurals });
  };
  return {
    locale,
    region,
    t: t as Translate,
    numbers,
    date: (value, style) => {
      const known = styles.get(style) ?? new Intl.DateTimeFormat(region, DATE_STYLES[style]);
      styles.set(style, known);
      return known.format(value);
    },
    timeSpan: (start, end) =>
      start.toDateString() === end.toDateString()
        ? withoutClosingWord(clock.formatRangeToParts(start, end))
        : `${clock.format(start)} – ${clock.format(end)}`,
    hour: (hour) => (hasDayHalves ? hours : clock).format(new Date(2001, 0, 1, hour)),
    briefTime: (value) =>
      hasDayHalves
        ? clock
            .formatToParts(value)
            .filter(({ type }) => type === 'hour' || (type === 'minute' && value.getMinutes() > 0))
            .map((part) => part.value)
            .join(':')
        : clock.format(value),
  };
}

/** German ends a span with "Uhr", which only takes room. */
function withoutClosingWord(parts: readonly Intl.DateTimeFormatPart[]): string {
  const shown = parts.at(-1)?.type === 'literal' ? parts.slice(0, -1) : parts;
  return shown.map(({ value }) => value).join('');
}

function regionOf(locale: DesktopLocale): string {
  const own = navigator.languages.find((name) => name === locale || name.startsWith(`${locale}-`));
  return own ?? (locale === 'en' ? 'en-GB' : locale);
}
