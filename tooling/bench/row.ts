/** One run of what is compared. It answers when the work is done, and with the amount where that is not time. */
export type Run = () => unknown;

/** One line of the table: how much more the project's way takes than the plain way to the same result. */
export interface Row {
  readonly name: string;
  /** The ratio that must not be passed. */
  readonly limit?: number;
  /** What the runs answer an amount of; without it they are timed. */
  readonly unit?: 'MB' | 'ms held' | 'ms waited' | 'ms used' | 'characters';
  /** Sets up both ways, with less to do for a brief run; neither the set-up nor `end` is measured. */
  prepare(brief: boolean): Promise<Prepared> | Prepared;
}

export interface Prepared {
  readonly plain: Run;
  readonly ours: Run;
  end?(): Promise<void> | void;
}
