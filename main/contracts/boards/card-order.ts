import { compareCodeUnits } from '../values/text.ts';

interface CardPosition {
  readonly completed: boolean;
  readonly workflowId: string;
}

/** The order within a column. The page sorts by it too, so that a moved card stays put once the move is confirmed. */
export function compareCards(left: CardPosition, right: CardPosition): number {
  return (
    Number(left.completed) - Number(right.completed) || compareCodeUnits(left.workflowId, right.workflowId)
  );
}
