import { randomUUID } from 'node:crypto';
import type { z } from 'zod';
import { type Context, type Procedure, command } from '../procedures/procedure.ts';
import type { TaskRow } from '../store/collections.ts';

/** What agents' writes answer. */
export const written = (task: TaskRow, more: object = {}) => ({
  auditEventId: randomUUID(),
  replayed: false,
  revision: task.revision,
  value: task,
  ...more,
});
export type Written = ReturnType<typeof written>;

/** A task write of an agent, whose repeated answer says that it is one. */
export function agentCommand<Shape extends z.core.$ZodLooseShape & { command_key: z.ZodType }>(
  shape: Shape,
  run: (context: Context, input: z.output<z.ZodObject<Shape, z.core.$strict>>) => Written,
): Procedure {
  return command('command_key', shape, run, (reply) => ({ ...reply, replayed: true }));
}
