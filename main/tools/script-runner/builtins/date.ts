// The string form and the locale forms are in UTC, so that a date's text is the same on every computer.
import type { Interpreter } from '../run/interpreter.ts';
import { toPrimitive, toPrimitiveNumber } from '../values/conversions.ts';
import { rangeError } from '../values/failures.ts';
import { coerceToNumber, coerceToString, type Value } from '../values/object.ts';
import { DateObj } from '../values/wrappers.ts';
import { constructor, forNames, methods, Prototype } from './framework.ts';

/** With the number of arguments that each one's setter takes. */
const COMPONENTS = {
  FullYear: 3,
  Month: 2,
  Date: 1,
  Hours: 4,
  Minutes: 3,
  Seconds: 2,
  Milliseconds: 1,
} as const;
/**
 * From the year down to the milliseconds; further arguments are dropped.
 */
const MAX_COMPONENTS = 7;

/**
 * Only satisfies the host's signatures: the list at run time may hold up to seven numbers.
 */
type Components = [year: number, month: number];

/**
 * Passes on no more arguments than were given. An explicit `undefined` in place of a missing one
 * would turn the whole date into an invalid one.
 */
const numbers = (ctx: Interpreter, args: readonly Value[], count: number) =>
  args.slice(0, count).map((argument) => toPrimitiveNumber(ctx, argument));

function constructDate(ctx: Interpreter, args: readonly Value[]): Date {
  const [first] = args;
  if (args.length === 0) return new Date();
  // Two or more arguments are components in the computer's own time zone, unlike those of
  // `Date.UTC`.
  if (args.length > 1) return new Date(...(numbers(ctx, args, MAX_COMPONENTS) as Components));
  // Copies the time value itself, before the conversion below could make a text of the date.
  if (first instanceof DateObj) return new Date(first.data);
  const primitive = toPrimitive(ctx, first, 'default');
  // Texts are parsed and all else is a number of milliseconds: `'2020'` is a year, `2020` is about
  // two seconds after the epoch.
  return new Date(typeof primitive === 'string' ? primitive : coerceToNumber(primitive));
}

export function dateGlobal(ctx: Interpreter): Value {
  // An invalid date has NaN as its time. `toISOString` throws for it, while `toJSON` gives null.
  const isValid = ({ data }: DateObj) => !Number.isNaN(data.getTime());
  const prototype = new Prototype(ctx, 'Date', DateObj)
    .methods({
      toISOString: [
        0,
        (self) => {
          if (!isValid(self)) throw rangeError('Invalid time value.');
          return self.toString();
        },
      ],
      toJSON: [1, (self) => (isValid(self) ? self.toString() : null)],
      toString: [0, (self) => self.toString()],
      toGMTString: [0, ({ data }) => data.toUTCString()],
      setTime: [1, ({ data }, [time]) => data.setTime(toPrimitiveNumber(ctx, time))],
    })
    .methods(
      forNames(
        [
          'getTime',
          'valueOf',
          'getDay',
          'getUTCDay',
          'getTimezoneOffset',
          'toDateString',
          'toTimeString',
          'toUTCString',
        ],
        (name) => [0, ({ data }) => data[name]()],
      ),
    )
    .methods(
      forNames(['toLocaleString', 'toLocaleDateString', 'toLocaleTimeString'], (name) => [
        0,
        ({ data }) => data[name]('en-US', { timeZone: 'UTC' }),
      ]),
    );
  // Makes four methods for each component: `Hours` gives `getHours`, `setHours`, `getUTCHours` and
  // `setUTCHours`. The setters take as many arguments as the table says, so `setHours` can also
  // set minutes, seconds and milliseconds.
  for (const [name, length] of Object.entries(COMPONENTS)) {
    for (const zone of ['', 'UTC'] as const) {
      const member = `${zone}${name as keyof typeof COMPONENTS}` as const;
      prototype.methods({
        [`get${member}`]: [0, ({ data }) => data[`get${member}`]()],
        [`set${member}`]: [
          length,
          ({ data }, args) => data[`set${member}`](...(numbers(ctx, args, length) as [number])),
        ],
      });
    }
  }
  const made = constructor(ctx, {
    name: 'Date',
    length: MAX_COMPONENTS,
    // Without `new`, the arguments are ignored and the current time comes back as text, not as a
    // date object.
    call: () => new Date().toISOString(),
    construct: (args) => new DateObj(ctx.builtins.Date, constructDate(ctx, args)),
  });
  return methods(ctx, made, {
    now: [0, () => Date.now()],
    parse: [1, (_self, [text]) => Date.parse(coerceToString(text))],
    UTC: [MAX_COMPONENTS, (_self, args) => Date.UTC(...(numbers(ctx, args, MAX_COMPONENTS) as Components))],
  });
}
