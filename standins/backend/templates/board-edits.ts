/*
 * Applies board operations to a copy of a saved workflow board. The kind of an operation picks the
 * list and its shape picks the action: a value is appended, an id changes or removes one element,
 * and anything else reorders the list. Later operations work on the result of earlier ones, and a
 * change whose before no longer fits throws.
 */
import type { WorkflowBoardDefinition } from '../../../main/contracts/boards/definition.ts';
import type { TemplateBoardOperation } from '../../../main/contracts/templates/board-operations.ts';
import { merged, mergedPatch, reject } from './rejection.ts';

interface Element {
  readonly id: string;
}

/** Applies the operations in order. The result may still hold local refs, and has not been checked. */
export function editedBoard(
  saved: WorkflowBoardDefinition,
  operations: readonly TemplateBoardOperation[],
  prefix: string,
) {
  const board = structuredClone(saved);
  const lists: Readonly<Record<string, Element[]>> = {
    state: board.states,
    field: board.entity.fields,
    flow_node: board.nodes,
    flow_edge: board.edges,
  };
  for (const [index, operation] of operations.entries()) {
    const path = `${prefix}/board_operations/${index}`;
    // The text before the first dot names the list; 'entity.update' gives 'entity', which has no
    // list and is handled by its own branch.
    const list = lists[operation.kind.replace(/\..*/, '')] ?? [];
    if (operation.kind === 'entity.update') {
      Object.assign(board.entity, mergedPatch(board.entity, operation.patch, `${path}/patch`));
    } else if ('value' in operation) list.push(operation.value);
    else if ('id' in operation) editElement(list, operation, path);
    else reorder(list, operation, path);
  }
  return board;
}

function editElement(
  list: Element[],
  operation: Extract<TemplateBoardOperation, Element>,
  path: string,
): void {
  const place = list.findIndex(({ id }) => id === operation.id.toLowerCase());
  const element =
    list[place] ??
    reject('not_found', `${path}/id`, 'The board has no such element.', 'Get the workflow again.');
  if ('patch' in operation)
    list[place] = { ...element, ...mergedPatch(element, operation.patch, `${path}/patch`) };
  else if ('after' in operation)
    list[place] = { ...merged<object>(element, operation, path), id: element.id };
  else {
    // Called for the comparison alone: it throws if the element is no longer what the agent read.
    merged(element, { before: operation.before, after: null }, `${path}/before`);
    list.splice(place, 1);
  }
}

function reorder(
  list: Element[],
  change: { readonly before: string[]; readonly after: string[] },
  path: string,
): void {
  const ids = list.map(({ id }) => id);
  const order = merged(ids, change, path);
  // Sorted, [a, b] and [a, a] differ, so a missing or doubled id is caught.
  if (order.toSorted().join() !== ids.toSorted().join()) {
    reject('invalid_argument', `${path}/after`, 'The new order must name every id exactly once.');
  }
  // Sorts in place, because the list is the board's own array.
  list.sort((left, right) => order.indexOf(left.id) - order.indexOf(right.id));
}
