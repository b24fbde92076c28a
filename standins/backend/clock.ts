/** The server's own time. Tests shift it to let tokens and links run out. */
export class Clock {
  readonly #source: () => number;
  #shift = 0;

  constructor(source: () => number = Date.now) {
    this.#source = source;
  }

  /** Milliseconds since the epoch. */
  now(): number {
    return this.#source() + this.#shift;
  }

  shift(milliseconds: number): void {
    this.#shift += milliseconds;
  }
}

/** A reading of the clock as the database writes it: finer than milliseconds, and with an offset. */
export const timestamp = (milliseconds: number): string => utcTime(milliseconds).replace('Z', '417+00:00');

/** A time that somebody set, as the database writes it: without zeros at the end. */
export const givenTime = (milliseconds: number): string => utcTime(milliseconds).replace(/\.?0*Z$/, '+00:00');

/** As the change feed and the functions write a time. */
export const utcTime = (milliseconds: number): string => new Date(milliseconds).toISOString();
