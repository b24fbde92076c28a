import { DAY_MS } from '../../contracts/values/wall-time.ts';
import { attribute, child, elements, type XmlElement } from './xml.ts';

const EPOCH_1900 = Date.UTC(1899, 11, 30);
const EPOCH_1904 = Date.UTC(1904, 0, 1);
const END_OF_9999 = Date.UTC(10_000, 0, 1);
/** The day that the 1900 system has and the calendar has not. */
const FALSE_LEAP_DAY = 60;
const BUILTIN_ELAPSED_FORMAT = 46;
const BUILTIN_DATE_FORMATS = [
  [14, 22],
  [27, 36],
  [45, 47],
  [50, 58],
] as const;
/** Excel allows 255. The patterns below are slow on megabytes. */
const MAX_FORMAT_CHARACTERS = 1_024;

/** "elapsed" counts hours beyond a day, as a time sheet does. */
export type DateStyle = 'date' | 'elapsed';

/** For each cell format in its order, how it shows time; null for any other. */
export function dateStyles(part: XmlElement | undefined): readonly (DateStyle | null)[] {
  const sheet = child(part, 'styleSheet');
  const idOf = (format: XmlElement) => Number(attribute(format, 'numFmtId') ?? 0);
  const custom = new Map(
    elements(child(sheet, 'numFmts')).map((format) => [
      idOf(format),
      styleOfCode(attribute(format, 'formatCode') ?? ''),
    ]),
  );
  return elements(child(sheet, 'cellXfs'))
    .map(idOf)
    .map((id) => {
      const own = custom.get(id);
      if (own !== undefined) return own;
      if (id === BUILTIN_ELAPSED_FORMAT) return 'elapsed';
      return BUILTIN_DATE_FORMATS.some(([first, last]) => id >= first && id <= last) ? 'date' : null;
    });
}

function styleOfCode(code: string): DateStyle | null {
  const unquoted = code
    .slice(0, MAX_FORMAT_CHARACTERS)
    .replace(/"[^"]*"/g, '')
    .replace(/\\./gs, '');
  const rest = unquoted.replace(/\[[^\]]*\]/g, '').replace(/[_*]./gs, '');
  if (!/[dmyhs]/i.test(rest)) return null;
  return /\[(?:h+|m+|s+)\]/i.test(unquoted) ? 'elapsed' : 'date';
}

/** A value that is no serial day of the years up to 9999 stays as it is stored. */
export function excelDate(value: string, style: DateStyle, is1904: boolean): string {
  const serial = Number(value);
  const days = !is1904 && serial < FALSE_LEAP_DAY ? serial + 1 : serial;
  const instant = (is1904 ? EPOCH_1904 : EPOCH_1900) + Math.round(days * DAY_MS);
  if (value.trim() === '' || !(serial >= 0 && instant < END_OF_9999)) return value;
  const [date = '', time = ''] = new Date(instant).toISOString().split(/[T.]/);
  if (serial < 1) return time;
  if (style === 'elapsed') return Math.floor(Math.round(serial * DAY_MS) / 3_600_000) + time.slice(2);
  if (!is1904 && Math.floor(serial) === FALSE_LEAP_DAY) return '1900-02-29';
  return Number.isInteger(serial) ? date : `${date} ${time}`;
}
