/*
 * Builds a workflow template in memory from a creation, an update or single operations, and hands
 * out what is to be saved. The constructor copies the saved definition, and `create`, `update` and
 * `apply` change that copy. `content` comes last, since it compares the result with the saved
 * state before it lets the workflow through. Ids in a call may be local refs; one map turns them
 * into UUIDs, so that tasks, board and links agree on them.
 */
import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import type { z } from 'zod';
import {
  workflowBoardDefinition,
  WorkflowBoardDefinitionSchema,
  type WorkflowBoardDefinition,
} from '../../../main/contracts/boards/definition.ts';
import { templateValidationFailure } from '../../../main/contracts/templates/results.ts';
import type { TemplateTaskOperation } from '../../../main/contracts/templates/task-operations.ts';
import type { TEMPLATE_MERGE_TOOL_SCHEMAS as Schemas } from '../../../main/contracts/templates/tools.ts';
import { isUuid } from '../../../main/contracts/values/identifiers.ts';
import { branchWorkflowIds } from '../boards/branches.ts';
import { findBranch, type WorkflowTemplate } from '../library/branches.ts';
import type { Step, WorkflowDefinition } from '../library/steps.ts';
import type { Context } from '../procedures/procedure.ts';
import { editedBoard } from './board-edits.ts';
import { boardFaults } from './board-rules.ts';
import { merged, reject, Rejection } from './rejection.ts';
import { newTask, patchedTask } from './tasks.ts';
import { nodeView } from './views.ts';

/**
 * Both inputs are picked by action out of the validate tool's schema, so a change to that schema
 * reaches `create` and `update` here.
 */
type Proposal = z.output<typeof Schemas.ostrel_templates_workflow_validate>['proposal'];
type Creation = Extract<Proposal, { action: 'create' }>['arguments'];
type Update = Extract<Proposal, { action: 'update' }>['arguments'];

const MAX_TASKS = 200;
const STEP_DISTANCE = 280;
/**
 * The keys under which a board holds ids, at whatever depth. `#setBoard` resolves just these, so
 * an id under a key not listed would keep its local ref.
 */
const ID_KEYS: ReadonlySet<string> = new Set(['id', 'stateId', 'targetStateId', 'from', 'to', 'outputId']);

/** A workflow template as a command would leave it. Nothing is written here, so validating is saving without the write. */
export class WorkflowDraft {
  /** The UUIDs that the call's local refs stand for. */
  readonly refs = new Map<string, string>();
  readonly #context: Context;
  readonly #saved: WorkflowTemplate | undefined;
  readonly #prefix: string;
  readonly #settings: Record<string, unknown>;
  #title: string;
  #description: string | null;
  #tasks: Step[];

  /** `prefix` begins the paths of issues. */
  constructor(context: Context, saved: WorkflowTemplate | undefined, prefix = '') {
    // The copy keeps edits away from the saved template. Without it `content` would compare the
    // changed definition with itself and find no difference.
    const definition = structuredClone(saved?.definition) as WorkflowDefinition | undefined;
    this.#context = context;
    this.#saved = saved;
    this.#prefix = prefix;
    this.#settings = definition?.settings ?? {};
    this.#title = saved?.title ?? '';
    this.#description = saved?.description ?? null;
    this.#tasks = definition?.tasks ?? [];
  }

  create(input: Creation): this {
    const { title, description = null, nodes = [], dependencies = [] } = input;
    this.#title = title;
    this.#description = description;
    // The index ends up in the path of an issue: a fault in the second node's definition is
    // reported at `/nodes/1/definition`, after the prefix.
    for (const [index, node] of nodes.entries())
      this.apply({ kind: 'node.add', before: null, ...node }, `/nodes/${index}`);
    for (const [index, ends] of dependencies.entries()) {
      this.apply({ kind: 'dependency.add', before: null, ...ends }, `/dependencies/${index}`);
    }
    this.#setBoard(input.workflow_board);
    return this.#setBuildView(input);
  }

  update(input: Update): this {
    const { title, description, workflow_board: whole, board_operations: edits, operations = [] } = input;
    const prefix = this.#prefix;
    // Texts that the input leaves out stay as saved. A null description takes part in the merge as
    // an empty string.
    if (title) this.#title = merged(this.#title, title, `${prefix}/title`);
    if (description)
      this.#description = merged(this.#description ?? '', description, `${prefix}/description`);
    // Operations run before a board is set, so `#editDependency` judges by the saved board and not
    // by one that arrives in the same call.
    for (const [index, operation] of operations.entries()) this.apply(operation, `/operations/${index}`);
    const board = workflowBoardDefinition(this.#settings);
    if (edits && (whole || !board)) {
      reject(
        'invalid_argument',
        `${prefix}/board_operations`,
        'These need a saved board, and exclude workflow_board.',
      );
    }
    if (whole) this.#setBoard(merged(board, whole, `${prefix}/workflow_board`));
    // An edited board takes the same way as a whole one, so its refs are resolved and the schema
    // is checked again.
    if (edits && board) this.#setBoard(editedBoard(board, edits, prefix));
    return this.#setBuildView(input);
  }

  apply(operation: TemplateTaskOperation, place: string): this {
    const path = this.#prefix + place;
    if (operation.kind === 'node.add') this.#addTask(operation, path);
    else if (operation.kind === 'node.update') {
      const task = this.#task(operation.node_id, `${path}/node_id`);
      // The task is changed in place, so it keeps its position in the list and the connections
      // that name it.
      Object.assign(task, patchedTask(this.#context, task, operation.patch, `${path}/patch`));
    } else if (operation.kind === 'node.remove') {
      const task = this.#task(operation.node_id, `${path}/node_id`);
      // The caller's `before` is held against the task as agents see it, for the fields it
      // contains. The merged value is dropped, so the call matters only for a refusal when they
      // disagree.
      const shown = Object.entries(nodeView(task)).filter(
        ([field]) => field in operation.before && field !== 'dependencies',
      );
      for (const [field, value] of shown)
        merged(value, { before: operation.before[field], after: undefined }, `${path}/before/${field}`);
      this.#tasks = this.#tasks.filter((other) => other !== task);
      // Connections into the removed task went with it; those that start from it lie in other
      // tasks and must be taken out there.
      this.#disconnect(({ from_node_id: from }) => from === task.node_id);
    } else this.#editDependency(operation, path);
    return this;
  }

  /** What is to be saved; refuses a workflow that could not run. */
  content() {
    const path = `${this.#prefix}/workflow_board`;
    const definition = {
      schema_version: 1,
      settings: this.#settings,
      tasks: this.#tasks,
    } as WorkflowDefinition;
    const saved = this.#saved && (this.#saved.definition as WorkflowDefinition);
    const board = workflowBoardDefinition(this.#settings);
    // An older board stays editable in its texts, whatever today's rules say of it.
    if (board && !(saved && isDeepStrictEqual(flowOf(saved), flowOf(definition)))) {
      // Faults should name what the caller wrote, so a UUID made in this draft is turned back into
      // its local ref. Other ids are shown as they are.
      const nameOf = (id: string) => [...this.refs].find(([, uuid]) => uuid === id)?.[0] ?? id;
      // One fault is reported at a time, the first that `boardFaults` gives.
      const [fault] = boardFaults(board, this.#tasks, nameOf);
      if (fault) reject('invalid_graph', path, fault);
    }
    const isUsed =
      this.#saved && branchWorkflowIds(this.#context.store, this.#saved.library_branch_id).length > 0;
    // Once workflows have come from this branch, the states must keep their ids, names, final
    // marks and order. Without a board on either side both lists are undefined and count as equal.
    if (isUsed && !isDeepStrictEqual(columnsOf(workflowBoardDefinition(saved?.settings)), columnsOf(board))) {
      reject(
        'template_in_use',
        path,
        'Workflows already use the states of this template.',
        'Fork it and change the copy.',
      );
    }
    return { title: this.#title, description: this.#description, definition };
  }

  #id(ref: string): string {
    // A UUID is used in lower case. Another ref gets a random UUID on first use and the same one
    // afterwards, so a board can name a state or task before or after it is defined.
    if (isUuid(ref)) return ref.toLowerCase();
    const id = this.refs.get(ref) ?? randomUUID();
    this.refs.set(ref, id);
    return id;
  }

  #task(ref: string, path: string): Step {
    // The plain comparison comes first so that a saved node id that is not a UUID is still found.
    const task = this.#tasks.find(({ node_id: id }) => id === ref || id === this.#id(ref));
    return (
      task ??
      reject('missing_node', path, 'This workflow does not contain the task.', 'Get the workflow again.')
    );
  }

  #addTask({ ref, definition }: Extract<TemplateTaskOperation, { kind: 'node.add' }>, path: string): void {
    const id = this.#id(ref);
    if (this.#tasks.some((task) => task.node_id === id))
      reject('invalid_argument', `${path}/ref`, 'This ref is taken.');
    // The 200th task is accepted and the next one refused.
    if (this.#tasks.length >= MAX_TASKS)
      reject('invalid_argument', path, `A workflow has at most ${MAX_TASKS} tasks.`);
    // A new task goes one step to the right of the rightmost. With no tasks the maximum is -280,
    // which gives x = 0; the second then lands at 280.
    const x = Math.max(-STEP_DISTANCE, ...this.#tasks.map((task) => task.canvas_position.x)) + STEP_DISTANCE;
    const layout = { node_id: id, task_branch: null, input_connections: [], canvas_position: { x, y: 0 } };
    // The layout is spread last, so its id, position and empty connections win over whatever
    // `newTask` returns.
    this.#tasks.push({ ...newTask(this.#context, definition, `${path}/definition`), ...layout } as Step);
  }

  #editDependency(
    operation: Extract<TemplateTaskOperation, { kind: `dependency.${string}` }>,
    path: string,
  ): void {
    // An unsaved template is treated like one with a board, so dependencies passed to `create` are
    // refused too.
    if (workflowBoardDefinition(this.#settings) || !this.#saved) {
      reject(
        'invalid_argument',
        path,
        'A workflow with a board connects its tasks by the edges of the board.',
      );
    }
    if (operation.kind === 'dependency.add') {
      const [from, to] = [this.#task(operation.from, `${path}/from`), this.#task(operation.to, `${path}/to`)];
      // Collects the tasks that `from` depends on, directly or through others; the loop also
      // visits ids added while it runs. If B depends on A and C on B, then adding C to A collects
      // C, B and A, and is refused. A task cannot depend on itself, as the set starts with `from`.
      const earlier = new Set([from.node_id]);
      for (const id of earlier)
        for (const input of this.#task(id, path).input_connections) earlier.add(input.from_node_id);
      if (earlier.has(to.node_id)) reject('invalid_graph', path, 'This dependency would close a loop.');
      to.input_connections.push({
        id: randomUUID(),
        from_node_id: from.node_id,
        outcome_key: 'completed',
        required: true,
      });
      return;
    }
    // This finds the very object inside its task, so removal can match it by identity and a new
    // `required` value lands in the draft directly.
    const connection =
      this.#tasks
        .flatMap((task) => task.input_connections)
        .find(({ id }) => id === operation.connection_id) ??
      reject(
        'not_found',
        `${path}/connection_id`,
        'This workflow has no such dependency.',
        'Get the workflow again.',
      );
    if (operation.kind === 'dependency.remove') this.#disconnect((other) => other === connection);
    else connection.required = merged(connection.required, operation.required, `${path}/required`);
  }

  #disconnect(goes: (connection: Step['input_connections'][number]) => boolean): void {
    for (const task of this.#tasks)
      task.input_connections = task.input_connections.filter((one) => !goes(one));
  }

  #setBoard(board: object): void {
    // The reviver sees each key of the serialized board, nested ones included. A state with id
    // `review` and an edge to `review` therefore get the same UUID. This happens before the schema
    // check, which sees resolved ids.
    const resolve = (key: string, value: unknown) => (ID_KEYS.has(key) ? this.#id(String(value)) : value);
    const parsed = WorkflowBoardDefinitionSchema.safeParse(JSON.parse(JSON.stringify(board), resolve));
    if (!parsed.success) throw new Rejection(templateValidationFailure(parsed.error));
    this.#settings['workflow_board'] = parsed.data;
  }

  #setBuildView({ links, show_in_build: shown }: Pick<Update, 'links' | 'show_in_build'>): this {
    // An absent field leaves the saved setting alone, while an empty list of links replaces the
    // saved links with none.
    if (shown !== undefined) this.#settings['show_in_build'] = shown;
    if (!links) return this;
    this.#settings['template_links'] = links.map(
      ({ task_template_branch_id: id, role, stage_ids: stages = [] }) => {
        const branch = findBranch(this.#context, id.toLowerCase());
        return {
          taskFamilyId: branch.lineage_root_id,
          taskBranchId: branch.id,
          role,
          stateIds: stages.map((ref) => this.#id(ref)),
        };
      },
    );
    return this;
  }
}

/**
 * The parts whose change calls for the board rules: the board, the ids and order of the tasks, and
 * whether each has a retry limit. A new task title alone leaves this equal, so the rules are not
 * applied again.
 */
function flowOf({ settings, tasks }: WorkflowDefinition) {
  return [
    settings['workflow_board'],
    tasks.map((task) => [task.node_id, nodeView(task).retry_limit === null]),
  ];
}

/**
 * Only these parts of the states are locked while a template is in use; edges and other board
 * fields may still change.
 */
function columnsOf(board: WorkflowBoardDefinition | null) {
  return board?.states.map(({ id, name, final }) => ({ id, name, final }));
}
