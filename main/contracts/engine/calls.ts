// Every call that the engine answers: POST /call/NAME?directory=FOLDER with a JSON record.
// The engine, the transport and the plugin's client all read this table.
import { z } from 'zod';
import {
  EngineAgentSchema,
  EngineIdSchema,
  EngineMessageSchema,
  EnginePartSchema,
  EngineProviderSchema,
  EngineSessionSchema,
  EngineTodoSchema,
  FilePartSchema,
  McpServerConfigSchema,
  McpStatusesSchema,
  ModelReferenceSchema,
  PermissionReplySchema,
  PermissionRequestSchema,
  PermissionRuleSchema,
  QuestionRequestSchema,
  SessionStatusSchema,
  TextPartSchema,
  UserMessageSchema,
} from './parts.ts';

export const ENGINE_CALL_PATH = '/call/';

const id = EngineIdSchema;
const nothing = z.strictObject({});
const session = z.strictObject({ sessionID: id });
const done = z.literal(true);
const rules = z.array(PermissionRuleSchema);
const storedIds = { id: true, sessionID: true, messageID: true } as const;

const PromptSchema = session.extend({
  /** A stored id with no parts runs that prompt again. */
  messageID: id.optional(),
  model: ModelReferenceSchema.optional(),
  agent: z.string().optional(),
  variant: z.string().optional(),
  ...UserMessageSchema.pick({ tools: true, system: true, format: true }).shape,
  parts: z.array(
    z.discriminatedUnion('type', [
      TextPartSchema.omit(storedIds).extend({ id: id.optional() }),
      FilePartSchema.omit(storedIds).extend({ id: id.optional() }),
    ]),
  ),
});
export type EnginePrompt = z.infer<typeof PromptSchema>;

const signIn = z.strictObject({ providerID: z.string(), method: z.int() });

export const ENGINE_CALLS = {
  health: { input: nothing, answer: z.object({ healthy: z.boolean(), version: z.string() }) },

  'session.create': {
    input: z.strictObject({
      title: z.string().optional(),
      parentID: id.optional(),
      permission: rules.optional(),
    }),
    answer: EngineSessionSchema,
  },
  /** A repeat answers the same session; the same id in another folder is a conflict. */
  'session.createWithId': {
    input: z.strictObject({ id, location: z.strictObject({ directory: z.string() }) }),
    answer: EngineSessionSchema,
  },
  'session.get': { input: session, answer: EngineSessionSchema },
  'session.list': {
    input: z.strictObject({
      limit: z.int().min(1).max(1000),
      order: z.enum(['asc', 'desc']),
      cursor: z.string().optional(),
    }),
    answer: z.object({ sessions: z.array(EngineSessionSchema), next: z.string().nullable() }),
  },
  'session.update': {
    input: session.extend({
      title: z.string().optional(),
      /** Without `archived` it restores the session. */
      time: z.strictObject({ archived: z.number().optional() }).optional(),
      /** Added to the session's rules. */
      permission: rules.optional(),
    }),
    answer: EngineSessionSchema,
  },
  /** Has the session and its children work in another folder from their next turn on. Those at work stay. */
  'session.move': { input: session.extend({ directory: z.string() }), answer: EngineSessionSchema },
  'session.delete': { input: session, answer: done },
  /** Copies what lies before the message. */
  'session.fork': { input: session.extend({ messageID: id.optional() }), answer: EngineSessionSchema },
  'session.revert': {
    input: session.extend({ messageID: id, partID: id.optional() }),
    answer: EngineSessionSchema,
  },
  'session.unrevert': { input: session, answer: EngineSessionSchema },
  /** Resolves when the summary is written. */
  'session.summarize': { input: session.extend({ auto: z.boolean() }), answer: done },
  /** Resolves when the turn has ended. */
  'session.abort': { input: session, answer: done },
  /** Only the folder's sessions that are not idle. */
  'session.status': { input: nothing, answer: z.record(z.string(), SessionStatusSchema) },
  'session.todo': { input: session, answer: z.array(EngineTodoSchema) },
  'session.message': { input: session.extend({ messageID: id }), answer: EngineMessageSchema },
  /** The newest `limit` messages before the cursor, oldest first. */
  'session.messages': {
    input: session.extend({ limit: z.int().min(1).optional(), before: z.string().optional() }),
    answer: z.array(EngineMessageSchema),
  },
  /** Resolves when the prompt is stored. */
  'session.promptAsync': { input: PromptSchema, answer: done },
  /** Returns the message that ended the turn. */
  'session.prompt': { input: PromptSchema, answer: EngineMessageSchema },
  'part.update': { input: EnginePartSchema, answer: EnginePartSchema },

  'question.list': { input: nothing, answer: z.array(QuestionRequestSchema) },
  'question.reply': {
    input: z.strictObject({ requestID: id, answers: z.array(z.array(z.string())) }),
    answer: done,
  },
  'question.reject': { input: z.strictObject({ requestID: id }), answer: done },
  'permission.list': { input: nothing, answer: z.array(PermissionRequestSchema) },
  'permission.reply': {
    input: z.strictObject({ requestID: id, reply: PermissionReplySchema }),
    answer: done,
  },

  'provider.list': {
    input: nothing,
    answer: z.object({ all: z.array(EngineProviderSchema), connected: z.array(z.string()) }),
  },
  'provider.auth': {
    input: nothing,
    answer: z.record(z.string(), z.array(z.object({ type: z.string(), label: z.string() }))),
  },
  'provider.oauth.authorize': {
    input: signIn.extend({ inputs: z.record(z.string(), z.string()) }),
    answer: z.unknown(),
  },
  'provider.oauth.callback': { input: signIn, answer: done },
  'auth.remove': { input: signIn.pick({ providerID: true }), answer: done },

  'mcp.status': { input: nothing, answer: McpStatusesSchema },
  /** The outcome is in the statuses; a server that cannot be reached does not fail the call. */
  'mcp.connect': { input: z.strictObject({ name: z.string() }), answer: McpStatusesSchema },
  'mcp.add': {
    input: z.strictObject({ name: z.string().regex(/^[\w-]{1,100}$/), config: McpServerConfigSchema }),
    answer: McpStatusesSchema,
  },
  'app.agents': { input: nothing, answer: z.array(EngineAgentSchema) },
  'instance.dispose': { input: nothing, answer: done },
} as const;

export type EngineCallName = keyof typeof ENGINE_CALLS;
export type EngineInput<Name extends EngineCallName> = z.infer<(typeof ENGINE_CALLS)[Name]['input']>;
export type EngineAnswer<Name extends EngineCallName> = z.infer<(typeof ENGINE_CALLS)[Name]['answer']>;

const REFUSAL_STATUS = {
  BadRequestError: 400,
  UnauthorizedError: 401,
  ForbiddenError: 403,
  NotFoundError: 404,
  ConflictError: 409,
  UnknownError: 500,
  UnavailableError: 503,
  StorageFullError: 507,
} as const;

/** A call that the engine refused. On the wire it is its status and `{name, message}`. */
export class EngineRefusal extends Error {
  readonly status: number;

  constructor(name: keyof typeof REFUSAL_STATUS, message: string) {
    super(message);
    this.name = name;
    this.status = REFUSAL_STATUS[name];
  }

  static ofStatus(status: number, message: string): EngineRefusal {
    const names = Object.keys(REFUSAL_STATUS) as (keyof typeof REFUSAL_STATUS)[];
    return new EngineRefusal(
      names.find((name) => REFUSAL_STATUS[name] === status) ?? 'UnknownError',
      message,
    );
  }
}

const CursorSchema = z.strictObject({ id, time: z.number() });
export type PagePosition = z.infer<typeof CursorSchema>;

/** The paging token of messages and sessions. Ids are ASCII, so `btoa` takes them. */
export function encodeCursor({ id, time }: PagePosition): string {
  return btoa(JSON.stringify({ id, time })).replaceAll('+', '-').replaceAll('/', '_').replace(/=+$/, '');
}

export function decodeCursor(cursor: string): PagePosition {
  try {
    return CursorSchema.parse(JSON.parse(atob(cursor.replaceAll('-', '+').replaceAll('_', '/'))));
  } catch {
    throw new EngineRefusal('BadRequestError', 'The cursor is invalid.');
  }
}
