/*
 * Turns the error of a refused tool call into a short reason for diagnostics. The abort signal and
 * the error's type are checked first, and only then is the failure text matched against the table.
 */
import { isAbortError } from '../../contracts/values/errors.ts';
import { failureText } from '../runners/fields.ts';
import { PlanToolHostError } from './types.ts';

export interface PlanToolRefusal {
  readonly callId: string;
  readonly tool: string;
  /** A fixed word for diagnostics; never the message, which may name the member's files. */
  readonly reason: string;
}

/** The first match decides; "$1" stands for its group. */
const REASONS: readonly (readonly [RegExp, string])[] = [
  [/^Tool permission was (denied|cancelled|invalidated)\b/, 'approval_$1'],
  [/^\[([a-z_]{1,64})\]/, 'blocked:$1'],
  [/^Temporary files belong to/, 'other_chat_files'],
  [/^Ostrel policy blocks this tool\.$/, 'tool_blocked'],
  [/^The tool action changed during approval/, 'changed_during_approval'],
  [/^(?:Tool approval service is unavailable|Too many pending tool operations)\.$/, 'approval_unavailable'],
  [
    /^(?:Tool approval is already pending|The tool call no longer belongs|The parent chat is no longer active|Main harness connection failed)/,
    'approval_unavailable',
  ],
  [/^Invalid (?:tool arguments|tool request|file target|patch|command)\b/, 'invalid_input'],
];

/**
 * The text "Tool permission was denied" matches the first pattern with the group "denied" and
 * gives "approval_denied". A text that fits no pattern gives "other".
 */
export function planRefusalReason(error: unknown, signal: AbortSignal): string {
  // Goes first, because a cancelled call may surface as an error of another kind.
  if (signal.aborted) return 'cancelled';
  if (error instanceof PlanToolHostError) return 'tools_unavailable';
  if (isAbortError(error)) return 'cancelled';
  for (const [pattern, reason] of REASONS) {
    const match = pattern.exec(failureText(error));
    if (match) return reason.replace('$1', match[1] ?? '');
  }
  return 'other';
}
