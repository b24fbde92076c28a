import type { HarnessSession } from '../../../../main/contracts/harness/sessions.ts';
import { stepGroup, type Step } from '../../workflows/steps.ts';

export interface Stage {
  readonly id: string;
  readonly name: string;
  readonly steps: readonly Step[];
}

export interface Run {
  readonly step: Step;
  readonly chats: readonly HarnessSession[];
}

/** The stages in which work has begun, each with its runs. Chats keep the order in which they are given. */
export function toChapters(stages: readonly Stage[], chats: readonly HarnessSession[]) {
  const byTask = Map.groupBy<string | null, HarnessSession>(chats, ({ taskId }) => taskId);
  return stages
    .map(({ id, name, steps }) => ({
      id,
      name,
      runs: steps.map((step) => ({ step, chats: byTask.get(step.id) ?? [] })).filter(hasBegun),
    }))
    .filter(({ runs }) => runs.length > 0);
}

/** A colleague's chats are not on this computer, so the task's own state counts too. */
function hasBegun({ step, chats }: Run): boolean {
  if (chats.length > 0 || step.handoff) return true;
  return step.execution !== 'user' && (step.runStatus === 'failed' || stepGroup(step) === 'agent_working');
}
