import { z } from 'zod';
import { areDistinct } from '../../contracts/values/distinct.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import { utf8Size } from '../../contracts/values/text.ts';
import { checkedReply, invalidArgument } from './replies.ts';
import { asTimestamp, invalidRow } from './row-values.ts';
import { edgeCall, type RepositoryTransport } from './transport.ts';

type CommandSchema = z.ZodType<PlainRecord>;

/** One operation of an edge function: what goes out, what comes back, and whether the two belong together. */
interface EdgeOperation<Command extends CommandSchema, Reply extends z.ZodType> {
  readonly name: string;
  readonly command: Command;
  readonly reply: Reply;
  readonly answers?: (reply: z.output<Reply>, command: z.output<Command>) => boolean;
}

export function edgeOperation<Command extends CommandSchema, Reply extends z.ZodType>(
  operation: EdgeOperation<Command, Reply>,
): EdgeOperation<Command, Reply> {
  return operation;
}

export interface EdgeService {
  readonly call: 'resourceControl' | 'mcpOAuthStart';
  readonly invalidCommand: string;
  readonly invalidReply: string;
}

/** Commands may hold secrets: they leave only whole and checked, and no failure repeats anything of them. */
async function runEdgeOperation<Command extends CommandSchema, Reply extends z.ZodType>(
  transport: RepositoryTransport,
  { call, invalidCommand, invalidReply }: EdgeService,
  { name, command: schema, reply: replySchema, answers }: EdgeOperation<Command, Reply>,
  input: z.input<Command>,
  signal?: AbortSignal,
): Promise<z.output<Reply>> {
  const { success, data: command } = schema.safeParse(input);
  if (!success) throw invalidArgument(invalidCommand);
  const answer = await edgeCall(transport, call)({ operation: name, ...command }, signal);
  const reply = checkedReply(replySchema, answer, invalidReply);
  return (answers?.(reply, command) ?? true) ? reply : invalidRow(invalidReply);
}

/** Makes methods of a repository out of the operations of its edge function. */
export function edgeOperationsOver(transport: () => RepositoryTransport, service: EdgeService) {
  return <Command extends CommandSchema, Reply extends z.ZodType>(operation: EdgeOperation<Command, Reply>) =>
    (input: z.input<Command>, signal?: AbortSignal): Promise<z.output<Reply>> =>
      runEdgeOperation(transport(), service, operation, input, signal);
}

const MAX_TIMESTAMP_LENGTH = 40;

/** Any date-time, handed on in the runtime's one form. */
export const timestamp = z
  .string()
  .max(MAX_TIMESTAMP_LENGTH)
  .transform((text, context) => {
    try {
      return asTimestamp(text);
    } catch {
      context.addIssue({ code: 'invalid_format', format: 'datetime', message: 'Expected a date and time.' });
      return z.NEVER;
    }
  });

/** One line: neither a header nor a log can be broken up by it. */
export function lineOfText(longest: number) {
  return z
    .string()
    .min(1)
    .max(longest)
    .regex(/^[^\u0000-\u001f\u007f]*$/);
}

export function boundedSecret(maxBytes: number) {
  return lineOfText(maxBytes).refine((secret) => utf8Size(secret) <= maxBytes);
}

export function distinct<Item extends z.ZodType>(item: Item, most: number, least = 0) {
  return z.array(item).min(least).max(most).refine(areDistinct, 'Expected each value once.');
}
