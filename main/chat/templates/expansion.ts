// The backend wants every change with its earlier value, so that it can refuse one made on a stale read.
import { isDeepStrictEqual } from 'node:util';
import { RETIRED_TEMPLATE_FOLDER_FIELDS } from '../../contracts/templates/folder-setting.ts';
import {
  templateFailure,
  type TemplateIssue,
  type TemplateResult,
} from '../../contracts/templates/results.ts';
import { applyTextEdits, isTextEdits, textEditFailure } from '../../contracts/templates/text-edits.ts';
import type { TemplateToolName } from '../../contracts/templates/tools.ts';
import type { JsonValue } from '../../contracts/values/json.ts';
import { fieldsOf, isPlainRecord, itemsOf, type PlainRecord } from '../../contracts/values/records.ts';
import { cutWhole } from '../../contracts/values/text.ts';
import { TemplateRefusal } from './failures.ts';

/**
 * Only these two fields may come as a list of edits in place of a whole text, so they are the
 * fields that can force a read of the saved task.
 */
const TEXT_FIELDS = ['description', 'instructions'] as const;
const MAX_ISSUES = 50;

type Read = (target: unknown) => Promise<TemplateResult>;

/** Throws a `TemplateRefusal` for what the agent can correct. */
export async function expandTemplateCommand(
  tool: TemplateToolName,
  args: PlainRecord,
  read: Read,
): Promise<PlainRecord> {
  switch (tool) {
    case 'ostrel_templates_task_update':
      return expandTaskUpdate(args, read);
    case 'ostrel_templates_workflow_update':
      return expandWorkflowUpdate(args, read, '');
    case 'ostrel_templates_workflow_validate': {
      const proposal = fieldsOf(args['proposal']);
      // A proposal with another action needs no earlier values from here and goes on as it came.
      if (proposal['action'] !== 'update') return args;
      // The prefix makes issue paths point into the nested proposal, such as
      // "/proposal/arguments/task_operations/0/patch/instructions/edits/1/find".
      const update = await expandWorkflowUpdate(fieldsOf(proposal['arguments']), read, '/proposal/arguments');
      return { ...args, proposal: { ...proposal, arguments: update } };
    }
    case 'ostrel_templates_fork': {
      // The value is only renamed here; `agentPath` in results.ts turns "/before" back into
      // "/source_version" when an issue comes back.
      const { source_version: before, ...rest } = args;
      return { ...rest, before };
    }
    default:
      return args;
  }
}

async function readData(read: Read, target: unknown): Promise<PlainRecord> {
  const result = await read(target);
  // A failed read becomes a refusal with its result intact, while a successful read without a
  // record is a plain `Error`, since the agent could not correct that.
  if (!result.ok) throw new TemplateRefusal(result);
  if (!isPlainRecord(result.data)) throw new Error('Template read returned no data.');
  return result.data;
}

const hasEdits = (patch: PlainRecord) => TEXT_FIELDS.some((field) => isTextEdits(patch[field]));

async function expandTaskUpdate(args: PlainRecord, read: Read): Promise<PlainRecord> {
  const patch = fieldsOf(args['patch']);
  // Without text edits nothing has to be looked up, so the arguments go on unchanged and no read
  // is made.
  if (!hasEdits(patch)) return args;
  const data = await readData(read, args['target']);
  // A read of a workflow node holds its task under `node`; for other targets the data is the task
  // itself.
  const task = fieldsOf(args['target'])['kind'] === 'workflow_template_node' ? data['node'] : data;
  if (!isPlainRecord(task)) throw new Error('Template read returned no task.');
  return { ...args, patch: expandTextFields(patch, task, '/patch') };
}

function expandTextFields(patch: PlainRecord, task: PlainRecord, path: string): PlainRecord {
  const expanded = { ...patch };
  for (const field of TEXT_FIELDS) {
    const [change, current] = [patch[field], task[field]];
    if (!isTextEdits(change)) continue;
    // A saved text that is absent or not a string counts as empty, so the edits run on "" and
    // `before` is "".
    const before = typeof current === 'string' ? current : '';
    const edited = applyTextEdits(before, change.edits);
    if (!edited.ok) {
      const { code, message, hint } = textEditFailure(edited.index, edited.reason);
      // The path names the exact edit that failed: the third edit of the instructions of a single
      // task gives "/patch/instructions/edits/2/find".
      throw new TemplateRefusal(
        templateFailure(code, message, hint, `${path}/${field}/edits/${edited.index}/find`),
      );
    }
    // The edits are replaced by the two whole texts, so the backend compares `before` with the
    // entire saved text and not just with the edited passage.
    expanded[field] = { before, after: edited.value };
  }
  return expanded;
}

async function expandWorkflowUpdate(args: PlainRecord, read: Read, prefix: string): Promise<PlainRecord> {
  // Both lists are taken out of `rest`, because they are put back below in converted form and the
  // task list under another key.
  const { task_operations: taskOperations, board_operations: boardOperations, ...rest } = args;
  const target = { kind: 'workflow_template', workflow_template_id: args['workflow_template_id'] };
  let workflow: PlainRecord | undefined;
  const savedNode = async (id: string) => {
    // The workflow is read at most once, and only when an operation needs it. The loop below
    // awaits one operation at a time, so two of them can't start the read together.
    workflow ??= await readData(read, target);
    return itemsOf(workflow['nodes'])
      .map(fieldsOf)
      .find((node) => node['node_id'] === id);
  };
  /** The texts as the earlier operations of this call leave them, by node. */
  const texts = new Map<string, PlainRecord>();

  const operations: PlainRecord[] = [];
  for (const [index, operation] of itemsOf(taskOperations).map(fieldsOf).entries()) {
    const path = `${prefix}/task_operations/${index}`;
    // Lower case lets two operations that spell one id differently share an entry in `texts`, and
    // it is also the form compared with the saved `node_id`.
    const id = String(operation['node_id']).toLowerCase();
    if (operation['kind'] === 'node.update') {
      let patch = fieldsOf(operation['patch']);
      if (hasEdits(patch)) {
        // Edits need a saved text to start from, so an id that isn't in the saved workflow is
        // refused, even if an earlier operation of this call adds a task.
        const node = (await savedNode(id)) ?? missingNode(path);
        // The later spread wins: if the saved instructions are "A" and operation 0 sets them to
        // "B", edits in operation 1 start from "B" and send it as `before`.
        patch = expandTextFields(patch, { ...node, ...texts.get(id) }, `${path}/patch`);
      }
      // This runs for patches without edits too, because a whole-text change also moves the
      // starting point for later edits of the same node.
      texts.set(id, { ...texts.get(id), ...textsAfter(patch) });
      operations.push({ ...operation, patch });
    } else if (operation['kind'] === 'node.remove') {
      // The agent's `before` may name just some fields. Once those agree with the saved node, the
      // whole node takes its place; an unknown node is left for the backend to judge.
      const node = await savedNode(id);
      if (node) checkExpectedFields(fieldsOf(operation['before']), node, `${path}/before`);
      operations.push(node ? { ...operation, before: node } : operation);
    } else operations.push(withBefore(operation));
  }
  // A list that was not given leaves no key behind, while an empty one is still sent as an empty
  // list.
  return {
    ...rest,
    ...(taskOperations !== undefined && { operations }),
    ...(boardOperations !== undefined && {
      board_operations: itemsOf(boardOperations).map(fieldsOf).map(withBefore),
    }),
  };
}

function withBefore(operation: PlainRecord): PlainRecord {
  // Something that is being added has no earlier value, which is written as null. Other kinds keep
  // the `before` they came with.
  return String(operation['kind']).endsWith('.add') ? { ...operation, before: null } : operation;
}

function textsAfter(patch: PlainRecord): PlainRecord {
  // Untouched fields must stay out of the result: as undefined values they would overwrite the
  // node's saved texts in the spread that uses them.
  const changed = TEXT_FIELDS.filter((field) => field in patch);
  return Object.fromEntries(changed.map((field) => [field, fieldsOf(patch[field])['after']]));
}

function missingNode(path: string): never {
  const hint = 'Get the workflow again and copy a returned node_id. Nothing was saved.';
  throw new TemplateRefusal(
    templateFailure('missing_node', 'This workflow does not contain the task.', hint, `${path}/node_id`),
  );
}

function checkExpectedFields(expected: PlainRecord, node: PlainRecord, path: string): void {
  const retired: readonly string[] = RETIRED_TEMPLATE_FOLDER_FIELDS;
  // The map holds just the node's own entries, so an expected field called "constructor" finds
  // nothing instead of an inherited member.
  const saved = new Map(Object.entries(node));
  // Only the fields the agent named are compared, and retired folder fields are passed over. The
  // comparison is deep, so key order in nested objects doesn't matter.
  const issues = Object.entries(expected)
    .filter(([field, value]) => !retired.includes(field) && !isDeepStrictEqual(value, saved.get(field)))
    .slice(0, MAX_ISSUES)
    .map(([field, value]): TemplateIssue => ({
      code: 'field_conflict',
      path: cutWhole(`${path}/${field}`, 500),
      message: "The task's current value differs from the value you expected.",
      hint: 'Get the workflow again and confirm this is still the task to remove. Nothing was saved.',
      before: value as JsonValue,
      current: (saved.get(field) ?? null) as JsonValue,
    }));
  if (issues.length === 0) return;
  const { error } = templateFailure('field_conflict', 'The task changed since it was read.', '');
  // The general failure supplies code and message, and its issues give way to one per differing
  // field.
  throw new TemplateRefusal({ ok: false, error: { ...error, issues } });
}
