import { MAX_TEMPLATE_TASKS } from '../../../main/contracts/product-api/templates/editors.ts';
import type { Position } from '../../parts/flow/layout.ts';
import { boardOf, changeBoard, insertTask, removeStage, removeTaskNode } from './board.ts';
import type { Connection, Step, WorkflowTemplate } from './content.ts';

export { MAX_TEMPLATE_TASKS };

const COLUMN = 320;
const ROW = 96;
const CARD_WIDTH = 208;

/** Steps are made in one row along the top, which no drag can reach: until one has left it, the canvas arranges them. */
export const isArranged = ({ nodes }: WorkflowTemplate): boolean =>
  nodes.some(({ position }) => position.y !== 0);

/** Without positions the steps go back into their row. */
export function placeSteps(
  template: WorkflowTemplate,
  positions: ReadonlyMap<string, Position>,
): WorkflowTemplate {
  const nodes = template.nodes.map((node, index) => ({
    ...node,
    position: positions.get(node.id) ?? { x: COLUMN * index, y: 0 },
  }));
  return { ...template, nodes };
}

/** The first place below a step that no other one covers. */
function placeBelow({ nodes }: WorkflowTemplate, step: Step): Position {
  const place = { ...step.position };
  const covers = ({ position: { x, y } }: Step) =>
    Math.abs(x - place.x) < CARD_WIDTH && Math.abs(y - place.y) < ROW;
  while (nodes.some(covers)) place.y += ROW;
  return place;
}

export interface StepPlace {
  readonly afterId: string | null;
  readonly stageId?: string | undefined;
  /** The way out of a decision on which it stands. */
  readonly wayId?: string | undefined;
}

/** Adds a task behind the chosen one, or at the end. The member names it next. */
export function addStep(
  template: WorkflowTemplate,
  id: string,
  { afterId, stageId, wayId }: StepPlace,
): WorkflowTemplate {
  const after = template.nodes.find((node) => node.id === afterId);
  const place = after ? template.nodes.indexOf(after) + 1 : template.nodes.length;
  const above = isArranged(template) ? (after ?? template.nodes.at(-1)) : undefined;
  const step: Step = {
    id,
    title: '',
    description: '',
    instructions: '',
    execution: 'user',
    priority: 'medium',
    defaultOwnerId: null,
    agentConfiguration: null,
    guideStorageReference: null,
    taskBranch: null,
    position: above ? placeBelow(template, above) : { x: COLUMN * place, y: 0 },
  };
  const added = { ...template, nodes: template.nodes.toSpliced(place, 0, step) };
  const board = boardOf(template);
  if (board) {
    const place = { afterId, stageId: stageId ?? board.states[0]?.id ?? '', wayId };
    return changeBoard(added, (current) => insertTask(current, id, place));
  }
  return after ? waitFor(added, id, after.id) : added;
}

export function changeStep(template: WorkflowTemplate, id: string, change: Partial<Step>): WorkflowTemplate {
  const nodes = template.nodes.map((node) => (node.id === id ? { ...node, ...change } : node));
  return { ...template, nodes };
}

/** Whatever waited for the task waits for what it waited for. */
export function removeStep(template: WorkflowTemplate, id: string): WorkflowTemplate {
  const nodes = template.nodes.filter((node) => node.id !== id);
  const waiting = template.connections.filter(({ fromNodeId }) => fromNodeId === id);
  const before = template.connections.filter(({ toNodeId }) => toNodeId === id);
  const others = template.connections.filter(
    ({ fromNodeId, toNodeId }) => fromNodeId !== id && toNodeId !== id,
  );
  let left: WorkflowTemplate = { ...template, nodes, connections: others };
  for (const { toNodeId } of waiting) {
    for (const { fromNodeId } of before) left = waitFor(left, toNodeId, fromNodeId);
  }
  return changeBoard(left, (board) => removeTaskNode(board, id));
}

export function removeStageWithSteps(template: WorkflowTemplate, stageId: string): WorkflowTemplate {
  const inStage = new Set(
    boardOf(template)?.nodes.flatMap(({ id, stateId }) => (stateId === stageId ? [id] : [])),
  );
  const nodes = template.nodes.filter(({ id }) => !inStage.has(id));
  return changeBoard({ ...template, nodes }, (board) => removeStage(board, stageId));
}

export function waitFor(template: WorkflowTemplate, id: string, earlierId: string): WorkflowTemplate {
  const { connections } = template;
  if (id === earlierId || connections.some((one) => one.fromNodeId === earlierId && one.toNodeId === id)) {
    return template;
  }
  const connection: Connection = {
    id: crypto.randomUUID(),
    fromNodeId: earlierId,
    toNodeId: id,
    required: true,
    outcomeKey: 'completed',
  };
  return { ...template, connections: inOrder(template, [...connections, connection]) };
}

export function stopWaiting(template: WorkflowTemplate, connectionId: string): WorkflowTemplate {
  return { ...template, connections: template.connections.filter(({ id }) => id !== connectionId) };
}

/** The tasks that a task can wait for; one that waits for it itself would never begin. */
export function possibleEarlierSteps(
  ids: readonly string[],
  connections: readonly Connection[],
  id: string,
): readonly string[] {
  const later = new Set([id]);
  const following = Map.groupBy(connections, ({ fromNodeId }) => fromNodeId);
  for (const from of later) for (const { toNodeId } of following.get(from) ?? []) later.add(toNodeId);
  const known = new Set(
    connections.flatMap(({ fromNodeId, toNodeId }) => (toNodeId === id ? fromNodeId : [])),
  );
  return ids.filter((other) => !later.has(other) && !known.has(other));
}

/** The cloud keeps what a task waits for with the task, and gives it back in that order. */
function inOrder({ nodes }: WorkflowTemplate, connections: readonly Connection[]): readonly Connection[] {
  const place = new Map(nodes.map(({ id }, index) => [id, index]));
  const of = ({ toNodeId }: Connection) => place.get(toNodeId) ?? 0;
  return connections.toSorted((left, right) => of(left) - of(right));
}
