import { runOn, type RunOn } from '../../../main/contracts/boards/board-rules.ts';
import type { WorkflowBoardContext } from '../../../main/contracts/boards/responses.ts';
import type { Step } from '../workflows/steps.ts';

/** Where a moved item ends up, and what that does to its tasks. */
export interface MoveEffects {
  readonly end: RunOn;
  readonly skipped: readonly Step[];
  readonly reopened: readonly Step[];
  /** Could begin, and have to wait again. */
  readonly withdrawn: readonly Step[];
  /** Work in progress is left alone, and an item is finished only after it. */
  readonly awaited: readonly Step[];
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
    return step ? { step, distance: indexOf(node.stateId) - target } : [];
  });
  const stepsThat = (are: (status: Step['status'], distance: number) => boolean) =>
    placed.filter(({ step, distance }) => are(step.status, distance)).map(({ step }) => step);
  return {
    end,
    skipped: stepsThat((status, distance) => distance < 0 && UNSTARTED.includes(status)),
    // Those of later stages run again when the item gets there.
    reopened: stepsThat((status, distance) => distance >= 0 && OVER.includes(status)),
    withdrawn: stepsThat((status, distance) => distance > 0 && status === 'not_started'),
    awaited: end.finishes ? stepsThat((status) => ![...UNSTARTED, ...OVER].includes(status)) : [],
  };
}
