import { z } from 'zod';
import type { TaskRecord } from '../../../repositories/records.ts';
import type { MutationReceipt } from '../../envelope.ts';
import type { ProductTaskCommand } from '../../ports.ts';
import { assertInScope, assertWithinBounds, type ToolCall } from '../tool.ts';
import { taskGuidance, TaskGuidanceSchema, type TaskCircumstances } from './guidance.ts';
import { MAX_INPUT_CONNECTIONS, presentTask, ProductMcpTaskViewSchema } from './view.ts';

export const TaskDataSchema = z.strictObject({
  task: ProductMcpTaskViewSchema,
  guidance: TaskGuidanceSchema,
});

export function taskData(task: TaskRecord, { actorUserId }: ToolCall, known?: TaskCircumstances) {
  assertWithinBounds(task.inputConnections.length <= MAX_INPUT_CONNECTIONS);
  return { task: presentTask(task, actorUserId), guidance: taskGuidance(task, actorUserId, known) };
}

/** The one write of a task tool. */
export async function executeTaskCommand(call: ToolCall, command: ProductTaskCommand) {
  const { value: task, ...result } = await call.write(async () => {
    const saved = await call.ports.commands.execute(command, call.signal, call.scope);
    assertInScope(saved.value.organizationId === call.organizationId);
    return saved;
  });
  assertInScope(command.kind === 'task.create' || task.id === command.taskId.toLowerCase());
  assertWithinBounds(result.revision === task.revision);
  const mutation: MutationReceipt = {
    idempotency_key: command.idempotencyKey,
    authoritative_revision: result.revision,
    audit_event_id: result.auditEventId,
    replayed: result.replayed,
  };
  return { ...result, task, mutation };
}
