import type { ChildProcess, SpawnOptions } from 'node:child_process';

export type Spawn = (program: string, words: readonly string[], options: SpawnOptions) => ChildProcess;

export interface Download {
  readonly version: string;
  readonly file: string;
  readonly tag: string;
}

export interface PreparingProcess {
  /** Null after a signal or a failed start. Never rejects. */
  readonly exitCode: Promise<number | null>;
  cancel(): Promise<unknown>;
  /** The member waits for it now. Returns what undoes that. */
  boost?(): Promise<() => Promise<unknown>>;
  /** What the process said about its failure. */
  failureReason?(): Promise<string | undefined>;
}

/** How one system prepares a download. */
export interface Preparer {
  isPrepared(download: Download): Promise<boolean>;
  /** Null when there is nothing to start and nothing to tell. */
  start(download: Download): Promise<PreparingProcess | 'legacy-layout' | null>;
}

export function exitCodeOf(child: ChildProcess): Promise<number | null> {
  return new Promise((resolve) => child.once('exit', resolve).on('error', () => resolve(null)));
}
