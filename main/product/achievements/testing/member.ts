/*
 * Runs the real achievement service over a migrated SQLite store, with the clock, the session and
 * the command answers in the hands of a test. A turn has two halves joined by one prompt message
 * id: the prompt is accepted inside `whileMemberWrites`, then the reply plays tool, approval and
 * finish events into `observe`. The command service gets the same achievement service, so commands
 * and chat events work on one state. Time stands still until a test sets `now` or calls
 * `celebrate`, and causes that the service reports gather in `failures`.
 */
import { randomUUID } from 'node:crypto';
import type { HarnessMessage } from '../../../contracts/harness/messages.ts';
import { applyAchievementMigrations } from '../../../local-data/achievements/migrations.ts';
import { SqliteAchievementRepository } from '../../../local-data/achievements/repository.ts';
import { SqliteConnection } from '../../../local-data/sqlite.ts';
import { CloudProductCommandService } from '../../commands/service.ts';
import { achievementDefinitions } from '../catalogue.ts';
import { LocalAchievementService } from '../service.ts';

/**
 * Made once per load of the module, so all members of a test file share one scope, even on
 * separate connections.
 */
export const SCOPE = { accountId: randomUUID(), organizationId: randomUUID() };

export interface Turn {
  /** Native tools by name; "skill" loads one; "server-…" is a connector, and "server-2" has no tool ids. */
  readonly tools?: readonly string[];
  /** The tools answer with a failure. */
  readonly inVain?: boolean;
  readonly approval?: boolean;
  readonly attachment?: boolean;
  readonly model?: string;
  readonly agent?: string;
  readonly status?: 'completed' | 'failed';
}

/**
 * `fields` is spread last and wins over every default: `message({ role: 'user' })` still carries
 * the finish reason `stop`. The cast lets such partial shapes pass the type check.
 */
export function message(fields: object): HarnessMessage {
  const createdAt = '2026-01-01T00:00:00.000Z';
  const reply = { role: 'assistant', state: 'complete', finishReason: 'stop', error: null, summary: false };
  return {
    id: randomUUID(),
    sessionId: 'chat',
    createdAt,
    completedAt: createdAt,
    ...reply,
    ...fields,
  } as never;
}

/** The real service and store, under a clock of the test. Every command succeeds. */
export class TestMember {
  readonly connection: SqliteConnection;
  readonly failures: unknown[] = [];
  /** The payloads of "user_achievements" in the organization's copy. */
  readonly replicated: object[] = [];
  /**
   * Listeners are dropped here, so a test that alters the snapshot notifies nobody by doing so.
   */
  readonly session = {
    snapshot: {
      phase: 'authenticated',
      user: { id: SCOPE.accountId },
      selectedOrganizationId: SCOPE.organizationId,
    },
    subscribe: () => () => undefined,
  };
  readonly service: LocalAchievementService;
  readonly commands: CloudProductCommandService;
  /**
   * Equals the fixed date in `message`, but moving this clock leaves the dates of later messages
   * where they are.
   */
  now = Date.parse('2026-01-01T00:00:00Z');
  /**
   * Looked up at each command, so a test may replace it after construction.
   */
  answer: () => object = () => ({ ok: true, value: { id: randomUUID() } });

  constructor(connection = SqliteConnection.open(':memory:')) {
    this.connection = connection;
    applyAchievementMigrations(connection);
    const achievementAccess = { scope: SCOPE, repository: new SqliteAchievementRepository(connection) };
    // Maps `replicated` anew on each call, so payloads pushed after construction are found too.
    const listRecords = () => ({ records: this.replicated.map((payload) => ({ payload })) });
    this.service = new LocalAchievementService({
      localData: {
        achievementAccess,
        access: { scope: SCOPE, cache: { listRecords } } as never,
        // Calls the listener once, while it subscribes; later changes to `replicated` are not
        // announced.
        subscribe: (listener) => {
          listener(undefined as never);
          return () => undefined;
        },
      },
      session: this.session as never,
      definitions: achievementDefinitions(),
      now: () => this.now,
      diagnostic: (_code, cause) => this.failures.push(cause),
    });
    // Every property reads as an async function, so one object can play six owners. That includes
    // `then`: awaiting this proxy would hang, because its `then` ignores the callbacks it is
    // given.
    const owner = new Proxy({}, { get: () => async () => this.answer() }) as never;
    this.commands = new CloudProductCommandService({
      context: { achievementActionId: () => undefined, withCommandId: (_id, operation) => operation() },
      tasks: owner,
      workflows: owner,
      library: owner,
      templates: owner,
      projects: owner,
      workspaces: owner,
      achievements: this.service,
      actorId: () => SCOPE.accountId,
      firstRunOf: (id) => id,
    });
  }

  get unlocked(): readonly string[] {
    return this.service
      .list()
      .filter(({ unlockedAt }) => unlockedAt !== null)
      .map(({ key }) => key);
  }

  /** Closes the celebration, and waits until the next may come. */
  celebrate(waitMs = 20_000): void {
    // Acknowledges one celebration per call, the first pending in list order. The clock moves on
    // even when none is pending.
    const pending = this.service.list().find(({ pendingCelebration }) => pendingCelebration);
    if (pending) this.service.acknowledge(pending.key);
    this.now += waitMs;
  }

  /** What the member writes into a chat. */
  prompt(messageId: string, turn: Turn = {}): void {
    // Nothing awaits this promise, and `chat` replies straight after, so the prompt precedes its
    // reply only if the service calls the callback at once.
    void this.service.whileMemberWrites('chat', async () => this.accept(messageId, turn));
  }

  /** A prompt that reaches the chat, whoever sent it. */
  accept(messageId: string, { attachment, model = 'fast', agent }: Turn = {}): void {
    const prompt = { sessionId: 'chat', messageId, selectedModelId: model, selectedAgent: agent ?? null };
    const attachmentHandleIds = attachment ? ['file'] : [];
    this.service.acceptedPrompt(
      SCOPE,
      { ...prompt, attachmentHandleIds, skillSelections: [] } as never,
      true,
    );
  }

  reply(promptMessageId: string, { tools = [], inVain, approval, status = 'completed' }: Turn = {}): void {
    // `fields` comes after the prompt id and can therefore erase it, which the approval event
    // below relies on.
    const tell = (kind: string, fields: object = {}) =>
      this.service.observe({ kind, sessionId: 'chat', promptMessageId, ...fields } as never);
    for (const tool of tools) {
      if (tool === 'skill') this.service.skillActivated('chat');
      const identity = tool.startsWith('server-')
        ? {
            source: 'external_mcp',
            mcpServerId: tool,
            mcpToolId: tool === 'server-2' ? null : `${tool}-tool`,
          }
        : {
            source: 'local',
            mcpServerId: null,
            mcpToolId: null,
            nativeTool: tool === 'skill' ? 'load_capabilities' : tool,
          };
      const partId = randomUUID();
      // A tool in vain still reports `completed` as its activity; the failure shows in the issues
      // of its part. Both events carry the same part id, and the part goes first.
      const issues = inVain ? [{ label: null, status: 'failed', reason: 'connector_connect' }] : [];
      tell('message.part.upserted', { part: { kind: 'tool', id: partId, issues } });
      tell('tool.activity', { partId, state: 'completed', ...identity });
    }
    // The explicit `undefined` overwrites the prompt id, leaving the session id to tie the
    // approval to the turn.
    if (approval) tell('approval.resolved', { promptMessageId: undefined });
    // A `failed` status changes this event alone; the assistant message after it still looks
    // complete.
    tell('execution.finished', { status });
    tell('message.upserted', { message: message({ parentMessageId: promptMessageId }) });
  }

  chat(turn: Turn = {}): void {
    const id = randomUUID();
    this.prompt(id, turn);
    this.reply(id, turn);
  }
}
