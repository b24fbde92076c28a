/*
 * Compares reading a page of 20 items far down a large board with reading an early page of a small
 * one. `boardOf` publishes the rows of a whole board to a local cache, and `pageAfter` follows the
 * cursors up to the wanted place before anything is measured. What it returns reads that one page
 * again on each call, from the same cursor.
 */
import type { WorkflowBoardRequest } from '../main/contracts/boards/requests.ts';
import { DEFAULT_SQLITE_CACHE_LIMITS } from '../main/local-data/cache/limits.ts';
import { boardDefinitionReader, mirroredWorkflowStore } from '../main/local-data/mirrored-workflows.ts';
import { CacheFixture, now, record, scope } from '../main/local-data/testing/cache-fixture.ts';
import { pipelinePage } from '../main/product/boards/page.ts';
import type { Row } from '../tooling/bench/row.ts';

type PageRequest = Extract<WorkflowBoardRequest, { action: 'pipeline.page' }>;

/**
 * The kind becomes the first digit and the number the last twelve: id(3, 12) is
 * 30000000-0000-4000-8000-000000000012. A kind must be a single digit to keep the UUID's shape,
 * and different kinds never collide.
 */
const id = (kind: number, number: number) =>
  `${kind}0000000-0000-4000-8000-${String(number).padStart(12, '0')}`;
const branchId = id(9, 0);
const userId = scope.accountId;
const columns = [0, 1, 2, 3].map((number) => id(1, number));
const definition = {
  states: columns.map((column) => ({ id: column })),
  nodes: columns.map((stateId, number) => ({ id: id(2, number), kind: 'task', stateId })),
  entity: { fields: [] },
};

/** A board of so many items, with a task in each column. */
function boardOf(size: number): CacheFixture {
  // Tasks are the longest list published, with four for each item, so the limit follows them:
  // 5,000 items need 20,000 records.
  const device = new CacheFixture({ ...DEFAULT_SQLITE_CACHE_LIMITS, maximumPageRecords: size * 4 });
  const items = Array.from({ length: size }, (_, number) => {
    const workflow_id = id(3, number);
    // Items go round the four columns, so item 5 lands in the second and each column holds about a
    // quarter of the board.
    const state_id = columns[number % columns.length];
    const shared = { organization_id: scope.organizationId, workflow_id, revision: 1, created_at: now };
    return { workflow_id, state_id, shared, number };
  });
  device.publish({
    workflows: items.map(({ workflow_id, shared }) =>
      record(workflow_id, 1, { ...shared, id: workflow_id, settings: { workflow_board: {} } }),
    ),
    workflow_members: items.map(({ workflow_id, shared }) =>
      record(`${workflow_id}:${userId}`, 1, { ...shared, user_id: userId, role: 'editor' }),
    ),
    workflow_board_instances: items.map(({ workflow_id, shared }) => {
      // The keys must be the node ids of `definition`, the same ones that the tasks below name in
      // `workflow_node_id`.
      const node_states = Object.fromEntries(definition.nodes.map((node) => [node.id, 'ready']));
      return record(workflow_id, 1, { ...shared, branch_id: branchId, definition, node_states });
    }),
    workflow_cards: items.map(({ workflow_id, state_id, shared, number }) => {
      const card = { title: `Item ${number}`, entity_data: {}, owner_ids: [userId], total_task_count: 4 };
      return record(workflow_id, 1, { ...shared, ...card, branch_id: branchId, state_id: state_id ?? '' });
    }),
    tasks: items.flatMap(({ shared, number }) =>
      definition.nodes.map((node, index) => {
        // Leaves four numbers for each item, so that task ids stay unique: item 3 with node index
        // 2 gets 14. With more than four nodes the ids of neighbouring items would overlap.
        const taskId = id(4, number * 4 + index);
        const task = { id: taskId, title: 'Task', status: 'in_progress', execution_type: 'human' };
        const place = { workflow_node_id: node.id, owner_id: userId, updated_at: now };
        return record(taskId, 1, { ...shared, ...task, ...place });
      }),
    ),
  });
  return device;
}

/** Reads the page that follows this many items. */
function pageAfter({ cache }: CacheFixture, items: number): () => unknown {
  const request: PageRequest = {
    action: 'pipeline.page',
    branchId,
    lifecycle: 'active',
    query: '',
    after: null,
    limit: 20,
  };
  // Store and definition reader are made anew for each read, so neither object carries anything
  // over from the read before.
  const read = (after: string | null, limit = 20) =>
    pipelinePage(
      {
        store: mirroredWorkflowStore({ cache, scope }),
        actor: { organizationId: scope.organizationId, userId },
        readDefinition: boardDefinitionReader(),
        templates: () => [],
      },
      { ...request, after, limit },
    );
  let after: string | null = null;
  // Each read moves the cursor on by one page: 20 items take one read, 4,900 take 245. `items`
  // should be a multiple of 20 and lie within the board, since a null cursor would start again at
  // the first page.
  for (let passed = 0; passed < items; passed += 20) after = read(after).nextCursor;
  return () => read(after);
}

export const rows: readonly Row[] = [
  {
    name: 'a late page of a board of 5,000 items against the second page of one of 50',
    limit: 1.5,
    // Both ways read a full page, items 21 to 40 of 50 and items 4,901 to 4,920 of 5,000, so they
    // differ in depth and board size but not in the amount returned.
    prepare: () => ({ plain: pageAfter(boardOf(50), 20), ours: pageAfter(boardOf(5_000), 4_900) }),
  },
];
