export type DiagnosticLevel = 'debug' | 'info' | 'warning' | 'error';
export type DiagnosticValue = string | number | boolean | null;
export type DiagnosticAttributes = Readonly<Record<string, DiagnosticValue>>;

/** What a subsystem reports: identifiers, counts, durations and reason codes; never content, paths or secrets. */
export interface DiagnosticRequest {
  readonly level: DiagnosticLevel;
  readonly component: string;
  readonly code: string;
  readonly attributes?: DiagnosticAttributes;
  /** Tallies "debug" and "info" events by these attributes instead of writing each. */
  readonly summarize?: readonly string[];
  /** Writes repeats of the same failure at most once a minute. */
  readonly coalesce?: boolean;
}

export interface DiagnosticEvent {
  readonly runId: string;
  readonly sequence: number;
  readonly recordedAt: string;
  readonly level: DiagnosticLevel;
  readonly component: string;
  readonly code: string;
  readonly attributes?: DiagnosticAttributes;
}

export type RecordDiagnostic = (request: DiagnosticRequest) => void;
