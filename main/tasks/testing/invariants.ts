import { isDeepStrictEqual } from 'node:util';
import { areDistinct } from '../../contracts/values/distinct.ts';
import { TASK_CONTINUATION_PROMPT } from '../../contracts/work-items/launch-prompt.ts';

/** A prompt that an engine holds, and what came of it. */
export interface Turn {
  readonly promptId: string;
  readonly text: string;
  /** Its final answers; none when it was cut off. */
  readonly replies: readonly string[];
  /** The model could not be reached, or refused. */
  readonly hasFailed: boolean;
}

/** What the backend and the engines know of one task. Nothing here comes from a journal. */
interface TaskEvidence {
  /** The launch ids whose claim took effect. */
  readonly claims: number;
  readonly resets: number;
  /** Of all engines. */
  readonly chats: readonly (readonly Turn[])[];
  readonly replies: readonly string[];
  readonly status: string;
  readonly error: string | null;
  /** The backend accepted the agent's completion. */
  readonly isFinished: boolean;
  /** A fault struck while its first prompt was on the way to the engine. */
  readonly wasSendCutOff: boolean;
}

/** Empty for a task that was claimed once, prompted once, had each reply published once and ended in a true state. */
export function violations(evidence: TaskEvidence): string[] {
  const { claims, resets, chats, replies } = evidence;
  const prompted = chats.filter(({ length }) => length > 0);
  const turns = prompted.flat();
  const said = turns.flatMap((turn) => turn.replies);
  // Also when it is finished: the answer is its result.
  const needsAnswer = turns.length > 0 && !turns.at(-1)?.hasFailed;
  const rules = {
    'is claimed once, and once more only for its one relaunch': claims === resets + 1 && resets <= 1,
    'has one chat for each claim at most': chats.length <= claims,
    'is prompted in one chat only': prompted.length <= 1,
    'has each prompt once': areDistinct(turns.map(({ promptId }) => promptId)),
    'gets only continuations after its first prompt': turns
      .slice(1)
      .every(({ text }) => text === TASK_CONTINUATION_PROMPT),
    'is continued only after a turn that was cut off': turns
      .slice(0, -1)
      .every((turn) => turn.replies.length === 0),
    'is answered once, unless the model failed': said.length === (needsAnswer ? 1 : 0),
    'has each reply published once': isDeepStrictEqual(replies, said),
    'ends in a true state': isTrueState(evidence, turns.at(-1)),
  };
  return Object.entries(rules).flatMap(([rule, holds]) => (holds ? [] : [rule]));
}

function isTrueState({ status, error, isFinished, wasSendCutOff }: TaskEvidence, last: Turn | undefined) {
  if (isFinished) return status === 'completed';
  if (!last) return wasSendCutOff && status === 'error' && error === 'outcome_unknown';
  if (last.replies.length > 0) return status === 'needs_input' && error === null;
  return last.hasFailed && status === 'error' && error !== 'outcome_unknown';
}
