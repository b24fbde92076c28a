import { z } from 'zod';
import { ChatIdSchema } from '../values/text-forms.ts';

/** One job of a subagent, and how far its result has come on the way to the parent chat. */
export const SubagentWorkSchema = z.strictObject({
  jobId: ChatIdSchema,
  childSessionId: ChatIdSchema,
  phase: z.enum(['pending', 'delivering', 'delivered', 'cancelled']),
});
export type SubagentWork = z.infer<typeof SubagentWorkSchema>;

type Phase = SubagentWork['phase'];

/** Reports can arrive late. For each recorded phase, those that would take the job back. */
const OUTDATED: Readonly<Record<Phase, readonly Phase[]>> = {
  pending: [],
  cancelled: ['pending'],
  delivering: ['pending', 'cancelled'],
  delivered: ['pending', 'cancelled', 'delivering', 'delivered'],
};

export function isOutdatedSubagentPhase(recorded: Phase, reported: Phase): boolean {
  return OUTDATED[recorded].includes(reported);
}

/** Returns false for a report that comes too late, and throws for one that cannot be true. */
export function advancesSubagentWork(
  recorded: SubagentWork | undefined,
  { childSessionId, phase }: SubagentWork,
  parent: 'Chat' | 'Task',
): boolean {
  if (!recorded) {
    if (phase !== 'pending') throw new Error(`${parent} child admission is missing`);
    return true;
  }
  if (recorded.childSessionId !== childSessionId) throw new Error(`${parent} child identity changed`);
  if (recorded.phase === 'cancelled' && phase === 'delivered') {
    throw new Error('Cancelled child result must be delivered to its parent first');
  }
  return !isOutdatedSubagentPhase(recorded.phase, phase);
}
