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

/** The one form in which this server writes a time. */
export const timestamp = (milliseconds: number): string => new Date(milliseconds).toISOString();
