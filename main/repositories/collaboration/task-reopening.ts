/*
 * Previews which tasks go along when one is reopened, and sends the reopening itself, both through
 * remote procedures. Replies are checked against schemas before they are mapped to the app's own
 * shape, and the reply to a reopening must also agree with itself on the revision. Nothing is kept
 * between the two calls, so the caller holds the preview and hands its task ids back with the
 * command.
 */
import { z } from 'zod';
import type { CloudTransport } from '../../cloud/transport.ts';
import { UuidSchema } from '../../contracts/values/identifiers.ts';
import { mapTask, type TaskRecord } from '../mappers/task.ts';
import { asRow, checkedReply, invalidArgument } from '../shared/replies.ts';
import { shownStatus, taskDatabaseStatusSchema } from '../shared/row-schemas.ts';
import { invalidRow } from '../shared/row-values.ts';
import { taskCommand, taskNotFound, type TaskCommand } from './tasks.ts';
import { CommandResultSchema } from './workflow-results.ts';

/**
 * Bounds the preview and the acknowledgement alike, so an accepted preview can be acknowledged in
 * full: 500 ids pass both checks, 501 fail both.
 */
const MAX_AFFECTED_TASKS = 500;

const CascadePreviewSchema = z
  .strictObject({
    root_task_id: UuidSchema,
    affected_tasks: z
      .array(
        z.strictObject({
          task_id: UuidSchema,
          title: z.string().min(1).max(512),
          status: taskDatabaseStatusSchema,
          outcome_key: z.literal('completed').nullable(),
        }),
      )
      .min(1)
      .max(MAX_AFFECTED_TASKS),
  })
  .refine(({ root_task_id: root, affected_tasks: tasks }) => {
    // A repeated id makes the set smaller than the list: A, B, A gives size 2 against length 3 and
    // is refused.
    const ids = new Set(tasks.map(({ task_id: id }) => id));
    return ids.size === tasks.length && ids.has(root);
  }, 'Expected the root task once among the affected tasks.');

export type CascadeReopenPreview = ReturnType<typeof mapCascadeReopenPreview>;

export function mapCascadeReopenPreview(reply: unknown) {
  const preview = checkedReply(CascadePreviewSchema, reply, 'Cascade reopen preview is malformed.');
  // Object.freeze reaches one level deep, so the list and its entries are frozen separately.
  return Object.freeze({
    rootTaskId: preview.root_task_id,
    affectedTasks: Object.freeze(
      preview.affected_tasks.map((task) =>
        Object.freeze({
          taskId: task.task_id,
          title: task.title,
          status: shownStatus(task.status),
          outcomeKey: task.outcome_key,
        }),
      ),
    ),
  });
}

/** Which tasks a reopened task would take along. */
export async function previewCascadeReopen(
  transport: CloudTransport,
  organizationId: string,
  taskId: string,
  signal?: AbortSignal,
): Promise<CascadeReopenPreview> {
  const input = { p_organization_id: organizationId, p_task_id: taskId };
  const reply = await transport.rpc('preview_cascade_reopen', input, signal);
  // An empty answer means a missing task. Without this step the schema check would report a
  // malformed preview instead.
  if (reply === null || reply === undefined) throw taskNotFound();
  return mapCascadeReopenPreview(reply);
}

export interface TaskReopening extends TaskCommand {
  readonly cascade: boolean;
  /** What the member saw in the preview. */
  readonly acknowledgedAffectedTaskIds: readonly string[];
}

export async function reopenTask(
  transport: CloudTransport,
  input: TaskReopening,
  signal?: AbortSignal,
): Promise<readonly TaskRecord[]> {
  const { acknowledgedAffectedTaskIds: acknowledged, cascade } = input;
  if (acknowledged.length > MAX_AFFECTED_TASKS) {
    throw invalidArgument('Cascade acknowledgement is too large.');
  }
  // The acknowledged ids are sent whether or not cascade is set.
  const command = { acknowledged_affected_task_ids: acknowledged, cascade, ...taskCommand(input) };
  // The list has one element even when cascade is true; it does not report the other tasks.
  return [mapTaskCommandResult(await transport.rpc('reopen_task_command_result', command, signal))];
}

function mapTaskCommandResult(reply: unknown): TaskRecord {
  const malformed = 'Task command result is malformed.';
  const { revision, value } = checkedReply(CommandResultSchema, reply, malformed);
  const task = mapTask(asRow(value, malformed));
  // The envelope and the task inside it each carry a revision. If they differ, the caller could
  // not tell which one to send as expectedRevision next.
  return task.revision === revision ? task : invalidRow('Task command result revision is inconsistent.');
}
