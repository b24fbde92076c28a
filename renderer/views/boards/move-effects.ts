import { runOn, type RunOn } from '../../../main/contracts/boards/board-rules.ts';
import type { WorkflowBoardContext } from '../../../main/contracts/boards/responses.ts';
import type { Step } from '../workflows/steps.ts';

/** Where a moved item ends up, and what that does to its tasks. Work in progress is left alone. */
export interface MoveEffects {
  readonly end: RunOn;
  readonly skipped: readonly Step[];
  readonly reopened: readonly Step[];
}

const UNSTARTED: readonly Step['status'][] = ['blocked', 'not_started'];
const OVER: readonly Step['status'][] = ['completed', 'cancelled', 'error'];

export function moveEffects(
  { definition, taskIds }: Pick<WorkflowBoardContext, 'definition' | 'taskIds'>,
  steps: readonly Step[],
  stateId: string,
): MoveEffects {
  const indexOf = (id: string) => definition.states.findIndex((state) => state.id === id);
  const end = runOn(definition, stateId);
  const target = indexOf(end.stateId);
  const placed = definition.nodes.flatMap((node) => {
    const step = steps.find(({ id }) => id === taskIds[node.id]);
    return step ? { step, isBefore: indexOf(node.stateId) < target } : [];
  });
  return {
    end,
    skipped: placed
      .filter(({ step, isBefore }) => isBefore && UNSTARTED.includes(step.status))
      .map(({ step }) => step),
    // Those of later stages run again when the item gets there.
    reopened: placed
      .filter(({ step, isBefore }) => !isBefore && OVER.includes(step.status))
      .map(({ step }) => step),
  };
}
