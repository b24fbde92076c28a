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
  };
}

function regionOf(locale: DesktopLocale): string {
  const own = navigator.languages.find((name) => name === locale || name.startsWith(`${locale}-`));
  return own ?? (locale === 'en' ? 'en-GB' : locale);
}
