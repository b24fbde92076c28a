/*
 * Works out which achievements a command could earn, from the command alone and before anything is
 * saved. The functions return keys and award nothing; an empty list means that there is nothing to
 * earn. For a workflow template the answer also rests on its shape, so its nodes and connections
 * are checked as a graph before the keys about structure are added.
 */
import type { ProductAchievementKey } from '../../contracts/achievements/keys.ts';
import type { LibraryCommand } from '../../contracts/product-api/library/commands.ts';
import type { TaskCommand } from '../../contracts/product-api/tasks/commands.ts';
import type { WorkflowCommand } from '../../contracts/product-api/workflows/commands.ts';

export type Candidates = readonly ProductAchievementKey[];

/**
 * Exactly 500 nodes and 2,000 connections are still examined; one more of either leaves the basic
 * keys only.
 */
const MAX_GRAPH_NODES = 500;
const MAX_GRAPH_CONNECTIONS = 2_000;

export const when = (condition: boolean, key: ProductAchievementKey): Candidates => (condition ? [key] : []);

/**
 * With no known actor the answer is false, so the keys that rest on this are not earned.
 */
const isSomeoneElse = (userId: string, actorId: string | undefined) =>
  actorId !== undefined && userId !== actorId;

export function taskAchievementCandidates(command: TaskCommand, actorId: string | undefined): Candidates {
  switch (command.kind) {
    case 'create_from_chat':
      return ['task_created'];
    case 'create':
      return ['task_created', ...when(Boolean(command.dueOn), 'task_planned')];
    case 'edit':
      return when(Boolean(command.dueOn), 'task_planned');
    case 'complete':
      return ['first_task_complete'];
    case 'review':
      return ['human_in_loop'];
    case 'apply_template':
      return ['reusable_by_design'];
    case 'reassign':
      return when(isSomeoneElse(command.ownerId, actorId), 'task_delegated');
    case 'add_comment':
      // A comment of mere blanks counts only when it has an attachment.
      return when(command.body.trim() !== '' || command.attachmentHandleIds.length > 0, 'task_documented');
    case 'configure_agent':
      return when(command.skillPins.length + command.connectorServerIds.length > 0, 'task_agent_prepared');
    default:
      return [];
  }
}

export function workflowAchievementCandidates(
  command: WorkflowCommand,
  actorId: string | undefined,
): Candidates {
  // A replacement with a null role earns nothing.
  const addsMember = command.kind === 'replace_member' && command.role !== null;
  return when(addsMember && isSomeoneElse(command.memberUserId, actorId), 'workflow_teammate');
}

export function libraryAchievementCandidates(
  command: LibraryCommand,
  actorId: string | undefined,
): Candidates {
  if (command.kind === 'share') return when(command.recipientUserId !== actorId, 'library_shared');
  if (command.kind !== 'create') return [];
  return [
    ...when(command.componentType === 'workflow_template', 'flow_architect'),
    ...when(command.componentType === 'task_template', 'task_template_created'),
  ];
}

type Connection = readonly [from: string, to: string];

export function templateAchievementCandidates(
  nodeIds: readonly string[],
  connections: readonly Connection[],
  isCustomized: boolean,
): Candidates {
  const basic: Candidates = ['flow_architect', ...when(isCustomized, 'template_customized')];
  if (nodeIds.length > MAX_GRAPH_NODES || connections.length > MAX_GRAPH_CONNECTIONS) return basic;
  const nodes = new Map(nodeIds.map((id) => [id, { after: new Set<string>(), before: new Set<string>() }]));
  // A repeated node id leaves the map smaller than the list, and a connection may name a node that
  // is not there. The walks below rely on neither being the case.
  if (nodes.size !== nodeIds.length || !connections.flat().every((id) => nodes.has(id))) return basic;
  // Sets make a connection that is listed twice count once, so it cannot pass for a fork or a
  // join.
  for (const [from, to] of connections) {
    nodes.get(from)?.after.add(to);
    nodes.get(to)?.before.add(from);
  }
  // A set is walked to its end, also past what is added on the way.
  const ordered = new Set(nodeIds.filter((id) => nodes.get(id)?.before.size === 0));
  for (const id of ordered) {
    for (const next of nodes.get(id)?.after ?? []) {
      // A node follows once all nodes before it are in. With A to B, A to C, B to D and C to D,
      // the walk starts with A, adds B and C, and then D.
      if (nodes.get(next)?.before.isSubsetOf(ordered)) ordered.add(next);
    }
  }
  // Nodes on a cycle, or behind one, do not get in: with A to B and B to A there is no start, and
  // 0 is less than 2.
  if (ordered.size < nodes.size) return basic;
  // Connections are followed both ways from the first node, so this ends up as the connected piece
  // that the node belongs to.
  const joined = new Set(nodeIds.slice(0, 1));
  for (const id of joined) {
    const { after = [], before = [] } = nodes.get(id) ?? {};
    for (const neighbour of [...after, ...before]) joined.add(neighbour);
  }
  const all = [...nodes.values()];
  // The four nodes of the example above earn dependency, parallel and join, but are one short of
  // template_system. That key also asks for a single piece: with five nodes of which one stands
  // alone, at most 4 of 5 are joined.
  return [
    ...basic,
    ...when(connections.length > 0, 'workflow_dependency'),
    ...when(
      all.some(({ after }) => after.size > 1),
      'workflow_parallel',
    ),
    ...when(
      all.some(({ before }) => before.size > 1),
      'workflow_join',
    ),
    ...when(nodes.size >= 5 && joined.size === nodes.size, 'template_system'),
  ];
}
