/*
 * Turns a cell's stored text into what a reader in a given region expects to see. A format code
 * goes one of two ways: with time letters it becomes a date, a clock time or a duration, otherwise
 * it is cut into tokens and sections for numbers. Formatters are built once per cellRenderer call,
 * and the function returned can be used for many values. Codes or values that cannot be followed
 * fall back to the general number form.
 */
import type { ArtifactPreviewCellFormat } from '../../../../main/contracts/ipc/spreadsheet-preview.ts';
import { showsDate, timeLetters } from '../../../../main/contracts/values/number-formats.ts';

const DAY_SECONDS = 86_400;
/**
 * Day 0 is 30 December 1899, as months count from 0 here; day 46023 is then 1 January 2026.
 */
const EPOCH = Date.UTC(1899, 11, 30);
/** The calendar of spreadsheets has a 29 February 1900; the days before it are one off. */
const FALSE_LEAP_DAY = 60;
/**
 * The first day past the year 9999, so it is itself out of range.
 */
const END_OF_9999 = 2_958_466;
/**
 * The order of the alternatives matters: quoted, bracketed and escaped text is taken whole first,
 * so a digit sign or semicolon inside it is not read as part of the format. The last dot takes
 * whatever is left, one character at a time.
 */
const TOKEN = /"[^"]*"|\[[^\]]*\]|[\\_*].|general|[#0?](?:[#0?,.]|e[+-])*|\.[#0?]+|./gi;

type Render = (value: number) => string;

/** Shows cells as their formats say, with the separators and the order of a date that are usual in the region. */
export function cellRenderer({ kind, numberFormat }: ArtifactPreviewCellFormat, region: string) {
  if (kind === 'formula') return (value: string) => `=${value}`;
  if (kind !== 'number') return (value: string) => value;
  const code = numberFormat ?? 'General';
  const render = timeLetters(code) === '' ? numberRenderer(code, region) : timeRenderer(code, region);
  return (value: string) => render(Number(value));
}

function generalRenderer(region: string): Render {
  // Fifteen digits hide the noise of binary fractions: 0.30000000000000004 shows as 0.3.
  const plain = new Intl.NumberFormat(region, { maximumSignificantDigits: 15, useGrouping: false });
  const scientific = new Intl.NumberFormat(region, { maximumSignificantDigits: 6, notation: 'scientific' });
  // Zero is excluded because its logarithm is infinite, which would make it scientific.
  return (value) =>
    (value !== 0 && Math.abs(Math.log10(Math.abs(value))) > 15 ? scientific : plain).format(value);
}

function numberRenderer(code: string, region: string): Render {
  // Fractions, conditions and text formats are not followed; the value is still right.
  if (/[?#0]\/[?#\d]|\[[<>=]|^@$/.test(code)) return generalRenderer(region);
  const sections: string[][] = [[]];
  for (const token of code.match(TOKEN) ?? []) {
    if (token === ';') sections.push([]);
    else sections.at(-1)?.push(token);
  }
  const [positive = generalRenderer(region), negative, zero] = sections.map((tokens) =>
    sectionRenderer(tokens, region),
  );
  // A section for negatives draws its own sign, so it gets the absolute value: -5 becomes (5).
  // Without one, a minus goes before the positive form.
  return (value) => {
    if (value < 0) return negative ? negative(-value) : `-${positive(-value)}`;
    return (value === 0 && zero ? zero : positive)(Math.abs(value));
  };
}

function sectionRenderer(tokens: readonly string[], region: string): Render {
  const isDigits = (token: string) => /^(?:\.?[#0?]|general$)/i.test(token);
  // Digits spread among other characters, as in a telephone number.
  if (tokens.filter(isDigits).length > 1) return generalRenderer(region);
  const digits = digitsRenderer(tokens.find(isDigits) ?? '', region);
  const scale = tokens.includes('%') ? 100 : 1;
  return (value) =>
    tokens
      .map((token) => (isDigits(token) ? digits(value * scale) : literal(token)))
      .join('')
      .trim();
}

function digitsRenderer(pattern: string, region: string): Render {
  if (/^general$/i.test(pattern)) return generalRenderer(region);
  // The parts are whole digits, decimals, trailing commas and exponent. For "0.0,," the two commas
  // divide by 1000 twice, so 2500000 becomes 2.5; commas among the whole digits ask for grouping
  // instead.
  const [, whole = '', fraction = '', thousands = '', exponent] =
    /^([^.e]*?)(?:\.([#0?]*))?(,*)(e.*)?$/i.exec(pattern) ?? [];
  // Intl.NumberFormat throws on digit counts beyond its limits, so a long run of zeros is capped.
  const zeros = (text: string) => Math.min(20, text.split('0').length - 1);
  const format = new Intl.NumberFormat(region, {
    useGrouping: whole.includes(',') && 'always',
    minimumIntegerDigits: Math.max(1, zeros(whole)),
    minimumFractionDigits: zeros(fraction),
    maximumFractionDigits: Math.min(20, fraction.length),
    notation: exponent ? 'scientific' : 'standard',
  });
  // Without a 0 in the pattern a zero leaves no digits, which is how "-"?? shows a bare dash.
  return (value) =>
    value === 0 && !pattern.includes('0') ? '' : format.format(value / 1000 ** thousands.length);
}

function literal(token: string): string {
  if (token.length === 1) return token;
  if (token.startsWith('"')) return token.slice(1, -1);
  if (token.startsWith('\\')) return token.slice(1);
  // Of brackets and padding, only a currency is seen.
  return /^\[\$([^\]-]*)/.exec(token)?.[1] ?? '';
}

function timeRenderer(code: string, region: string): Render {
  const letters = timeLetters(code);
  const general = generalRenderer(region);
  const hasSeconds = letters.includes('s');
  // A bracket marks elapsed time, whose hours run past 24: 1.5 days are 129600 seconds, shown as
  // 36:00:00. Rounding to whole seconds comes before the split, so no part can reach 60.
  if (letters.includes('[')) {
    return (days) => {
      const seconds = Math.round(Math.abs(days) * DAY_SECONDS);
      const rest = [Math.floor(seconds / 60) % 60, ...(hasSeconds ? [seconds % 60] : [])];
      const hours = `${days < 0 ? '-' : ''}${Math.floor(seconds / 3600)}`;
      return [hours, ...rest.map((part) => String(part).padStart(2, '0'))].join(':');
    };
  }
  // The dates are built in UTC and must be read in UTC, or the computer's time zone would shift
  // the hour and even the day.
  const format = new Intl.DateTimeFormat(region, {
    timeZone: 'UTC',
    ...(showsDate(code) && {
      ...(letters.includes('y') && { year: 'numeric' }),
      ...(letters.includes('m') && { month: letters.includes('mmm') ? 'short' : '2-digit' }),
      ...(/(?<!d)dd?(?!d)/.test(letters) && { day: '2-digit' }),
      ...(letters.includes('ddd') && { weekday: 'short' }),
    }),
    ...(letters.includes('h') && { hour: '2-digit' }),
    ...(/[hs]/.test(letters) && { minute: '2-digit' }),
    ...(hasSeconds && { second: '2-digit' }),
  });
  return (days) => {
    if (days < 0 || days >= END_OF_9999) return general(days);
    // Days before 60 move on by one, so day 1 is 1 January 1900. The fraction is the time of day:
    // 0.75 gives 18:00.
    return format.format(EPOCH + Math.round((days < FALSE_LEAP_DAY ? days + 1 : days) * DAY_SECONDS) * 1000);
  };
}
