/*
 * Reads a workflow's board out of the local copy and proves that the copy is complete enough to
 * answer from. A stored record becomes a checked `MirroredBoardInstance`, which
 * `mirroredTaskCoverage` then compares with the workflow's card and tasks. Data that is absent,
 * malformed or inconsistent throws `MirrorMiss`, while a record of another organization throws a
 * refusal that must reach the caller. The lookup of a template's workflows differs: it answers
 * undefined where it cannot name them all.
 */
import type { PlainRecord } from '../../contracts/values/records.ts';
import type { CacheRecordView } from '../cache/records.ts';
import {
  MirrorMiss,
  assertMirrorTenant,
  canonicalId,
  mirrorInteger,
  mirrorObject,
  mirrorString,
  mirroredWorkflowStore,
  type MirroredWorkflowAccess,
} from './mirror.ts';

/** As many workflows as one receipt can bring back. */
const MAX_BRANCH_WORKFLOWS = 20;

export interface MirroredBoardDefinition {
  readonly value: PlainRecord;
  /** From left to right. */
  readonly stateIds: readonly string[];
  /**
   * Nothing here checks that a `stateId` is among `stateIds`.
   */
  readonly nodes: readonly { readonly id: string; readonly kind: string; readonly stateId: string }[];
  readonly entityFields: readonly { readonly id: string; readonly visible: boolean }[];
}

export interface MirroredBoardInstance {
  readonly value: PlainRecord;
  readonly definition: MirroredBoardDefinition;
  /**
   * Node id to state, as stored. The values are checked only where the coverage reads them.
   */
  readonly nodeStates: PlainRecord;
}

/**
 * Lets a caller that reads many instances pass in a reader that remembers definitions.
 */
export type BoardDefinitionReader = (instance: PlainRecord, label: string) => MirroredBoardDefinition;

function mirroredBoardDefinition(value: unknown, label: string): MirroredBoardDefinition {
  const definition = mirrorObject(value, label);
  const { states, nodes } = definition;
  if (!Array.isArray(states) || !Array.isArray(nodes))
    throw new MirrorMiss(`${label} has no states or nodes`);
  const { fields } = mirrorObject(definition['entity'], `${label}.entity`);
  if (!Array.isArray(fields)) throw new MirrorMiss(`${label}.entity has no fields`);
  return {
    value: definition,
    stateIds: states.map((state: unknown) => mirrorString(mirrorObject(state, label), 'id', label)),
    nodes: nodes.map((entry: unknown) => {
      const node = mirrorObject(entry, `${label}.node`);
      const text = (key: string) => mirrorString(node, key, `${label}.node`);
      return { id: text('id'), kind: text('kind'), stateId: text('stateId') };
    }),
    entityFields: fields.map((entry: unknown) => {
      const field = mirrorObject(entry, `${label}.field`);
      // Only a stored `true` makes a field visible; a missing flag hides it.
      return { id: mirrorString(field, 'id', `${label}.field`), visible: field['visible'] === true };
    }),
  };
}

function instanceBoardDefinition(instance: PlainRecord, label: string): MirroredBoardDefinition {
  return mirroredBoardDefinition(instance['definition'], `${label}.definition`);
}

/** For one read: the items of a board mostly have the very same definition, which is then read once. */
export function boardDefinitionReader(): BoardDefinitionReader {
  // Kept as long as the reader lives, so make a new reader for each read.
  const known = new Map<string, MirroredBoardDefinition>();
  return (instance, label) => {
    // The whole text is the key, so equal definitions with their keys in another order are simply
    // read twice. Without `?? null` a missing definition would give undefined in place of a text.
    const text = JSON.stringify(instance['definition'] ?? null);
    // Instances with the same text share one object, so it must not be changed. A definition that
    // fails to read throws here and is not remembered.
    const definition = known.get(text) ?? instanceBoardDefinition(instance, label);
    known.set(text, definition);
    return definition;
  };
}

export function mirroredBoardInstance(
  record: Pick<CacheRecordView, 'payload'> | null | undefined,
  workflowId: string,
  organizationId: string,
  readDefinition: BoardDefinitionReader = instanceBoardDefinition,
): MirroredBoardInstance {
  if (!record) throw new MirrorMiss('board instance');
  const value = mirrorObject(record.payload, 'board instance');
  // Stands before the identity check, so that a record of another organization ends in a refusal
  // and not in a miss, which would send the read to the cloud.
  assertMirrorTenant(value, organizationId);
  if (canonicalId(mirrorString(value, 'workflow_id', 'board instance')) !== canonicalId(workflowId)) {
    throw new MirrorMiss('board instance identity');
  }
  return {
    value,
    definition: readDefinition(value, 'board instance'),
    nodeStates: mirrorObject(value['node_states'], 'board node states'),
  };
}

export interface CoveredTask {
  readonly id: string;
  readonly nodeId: string | null;
  /**
   * Missing, undefined and null all mean that the task is current.
   */
  readonly supersededByTaskId?: string | null | undefined;
}

interface TaskCoverageInput {
  readonly workflowId: string;
  readonly organizationId: string;
  /**
   * Without a card the count is not compared; the board, if there is one, is still checked.
   */
  readonly card: Pick<CacheRecordView, 'payload'> | null | undefined;
  readonly board: MirroredBoardInstance | null;
  readonly tasks: readonly CoveredTask[];
}

/**
 * Proves that the copy holds all tasks of a workflow: as many as its card counts, and on a board exactly one for each
 * task node. Returns the state of each current task's node, or null without a board.
 */
export function mirroredTaskCoverage({
  workflowId,
  organizationId,
  card,
  board,
  tasks,
}: TaskCoverageInput): ReadonlyMap<string, string> | null {
  const isCurrent = ({ supersededByTaskId = null }: CoveredTask) => supersededByTaskId === null;
  if (card) {
    const payload = mirrorObject(card.payload, 'workflow card');
    assertMirrorTenant(payload, organizationId);
    if (canonicalId(mirrorString(payload, 'workflow_id', 'workflow card')) !== canonicalId(workflowId)) {
      throw new MirrorMiss('card identity');
    }
    // Replaced tasks are left out of the count: three tasks of which one is superseded match a
    // card that says 2.
    if (mirrorInteger(payload, 'total_task_count', 'workflow card') !== tasks.filter(isCurrent).length) {
      throw new MirrorMiss('card task count');
    }
  }
  if (board === null) return null;
  const taskNodes = new Set(board.definition.nodes.filter(({ kind }) => kind === 'task').map(({ id }) => id));
  const covered = new Set<string>();
  const states = new Map<string, string>();
  for (const task of tasks) {
    const { nodeId } = task;
    // Comes before the skip below, so even a superseded task must belong to a task node of this
    // board.
    if (nodeId === null || !taskNodes.has(nodeId)) throw new MirrorMiss('board task node');
    if (!isCurrent(task)) continue;
    if (covered.has(nodeId)) throw new MirrorMiss('board task node');
    covered.add(nodeId);
    const state = board.nodeStates[nodeId];
    if (typeof state !== 'string') throw new MirrorMiss('board node state');
    // Keyed by the task's id, not the node's: task 2 at node `second` with state `ready` gives 2
    // to `ready`.
    states.set(task.id, state);
  }
  // Every covered id is a task node, so equal sizes mean equal sets. Two task nodes with a task at
  // only one give 1 against 2, a miss.
  if (covered.size !== taskNodes.size) throw new MirrorMiss('board tasks');
  return states;
}

/** The workflows started from a template; undefined when the copy cannot name all of them now. */
export function mirroredBranchWorkflowIds(
  access: MirroredWorkflowAccess,
  branchId: string,
): readonly string[] | undefined {
  const store = mirroredWorkflowStore(access);
  // Shared by both rounds, so a workflow listed twice, or in another case, counts once.
  const ids = new Set<string>();
  try {
    for (const lifecycle of ['active', 'archived'] as const) {
      const { records, hasMore } = store.listWorkflowCards({
        branchId: canonicalId(branchId),
        lifecycle,
        query: '',
        after: null,
        limit: MAX_BRANCH_WORKFLOWS + 1,
      });
      for (const { payload } of records) {
        const card = mirrorObject(payload, 'workflow card');
        ids.add(canonicalId(mirrorString(card, 'workflow_id', 'workflow card')));
      }
      // The bound is for both lifecycles together: 12 active and 9 archived workflows make 21, one
      // too many, though each page is within it. A cut list would look complete, hence no answer
      // at all.
      if (hasMore || ids.size > MAX_BRANCH_WORKFLOWS) return undefined;
    }
  } catch {
    // Any failure ends here, malformed cards included, so the caller has just one case to handle.
    return undefined;
  }
  return [...ids];
}
