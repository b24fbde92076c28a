/** Milliseconds. Services take one as their `now` option, so that tests can set the time. */
export type Clock = () => number;

/** Since 1970; jumps when the computer's time is changed. */
export const systemClock: Clock = () => Date.now();

/** Since the process started; never jumps, so it measures durations. */
export const monotonicClock: Clock = () => performance.now();

/** The clock's time as a canonical UTC timestamp. */
export function timestamp(now: Clock = systemClock): string {
  return new Date(now()).toISOString();
}
