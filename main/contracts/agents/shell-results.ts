import { isPlainRecord } from '../values/records.ts';
import { publicSummary } from '../safety/public-text.ts';
import { ShellExitOutcomeSchema, type ShellExitOutcome } from './tool-outcome.ts';

/** Keys that the engine plugin adds to a tool result's metadata. */
export const TOOL_STAGES_METADATA = 'ostrelStages';
export const SEARCH_PROGRESS_METADATA = 'ostrelSearch';

export interface ShellOutcome {
  readonly outcome: ShellExitOutcome;
  readonly exitCode: number | null;
}

/** How a command ended. Only the metadata counts: a command can print anything. */
export function nativeShellOutcome(metadata: unknown): ShellOutcome {
  const { exit, outcome } = isPlainRecord(metadata) ? metadata : {};
  const exitCode = Number.isSafeInteger(exit) ? (exit as number) : null;
  const stated = ShellExitOutcomeSchema.safeParse(outcome).data;
  if (stated === 'timed_out' || stated === 'cancelled') return { outcome: stated, exitCode };
  if (exitCode === null) return { outcome: 'unknown', exitCode };
  return { outcome: exitCode === 0 ? 'succeeded' : 'failed', exitCode };
}

/** The agent's own description of a command or script, as one line fit to show. */
export function shellActivityDescription(description: unknown): string | null {
  return typeof description === 'string'
    ? publicSummary(description.replaceAll(/[\p{Cc}\s]+/gu, ' '), 160)
    : null;
}
