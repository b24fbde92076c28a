/*
 * Runs Codex turns, and the two side calls that title or compact a conversation, each on an app
 * server of its own. A turn is kept by session id while it runs, so that `steer` can find it. Side
 * calls share one path: `#call` starts the server, lets the `SideCall` send its requests, and
 * waits until its `read` reaches a verdict on some notification. The model catalog is shared by
 * turns and side calls alike.
 */
import { fieldsOf, type PlainRecord } from '../../../contracts/values/records.ts';
import { cutWhole } from '../../../contracts/values/text.ts';
import { systemScheduler, type Scheduler } from '../../../support/deadline.ts';
import { raceSignal } from '../../../support/wait.ts';
import { MAX_TITLE_SOURCE_LENGTH, PLAN_TITLE_PROMPT, planTitle } from '../../text/title.ts';
import { scalar } from '../fields.ts';
import type {
  PlanCompactInput,
  PlanCompactResult,
  PlanTitleInput,
  PlanTurnInput,
  PlanTurnResult,
  PlanTurnRunner,
  PlanUsage,
} from '../runner.ts';
import { AppServer } from './app-server.ts';
import { declineAll } from './approvals.ts';
import type { AppServerConnection } from './connection.ts';
import { CodexModelCatalog, resolveCodexModel } from './models.ts';
import { idOf, threadUsage, turnStatus } from './reports.ts';
import { CodexTurn, textItem } from './turn.ts';

/** A call outside a turn, in which nothing may run. */
interface SideCall {
  /** `thread` holds the settings that its thread is opened with. */
  start(connection: AppServerConnection, thread: object): Promise<void>;
  /** Returns whether the call succeeded, once a notification tells. */
  read(method: string, params: PlainRecord): boolean | undefined;
  /**
   * Asked once, after the server has closed. Undefined means that no usage was reported, and then
   * `onUsage` is not called.
   */
  usage(): PlanUsage | undefined;
}

export class CodexPlanRunner implements PlanTurnRunner {
  readonly cli = 'codex';
  readonly #scheduler: Scheduler;
  readonly #catalog = new CodexModelCatalog();
  readonly #turns = new Map<string, CodexTurn>();

  constructor(scheduler: Scheduler = systemScheduler) {
    this.#scheduler = scheduler;
  }

  async run(input: PlanTurnInput): Promise<PlanTurnResult> {
    const { sessionId, binary, environment, signal } = input;
    const turn = new CodexTurn(input, this.#scheduler);
    // Entered before the first await, so a message that comes while the server is still starting
    // finds the turn; `CodexTurn.steer` answers false until a turn id is known.
    this.#turns.set(sessionId, turn);
    try {
      // The catalog path is awaited inside the `try`, so that a rejection there also removes the
      // map entry.
      return await turn.run(await this.#catalog.path(binary, environment, signal));
    } finally {
      // A later run of the same session may have replaced the entry. Without the identity check,
      // the end of the older turn would make the newer one unreachable for `steer`.
      if (this.#turns.get(sessionId) === turn) this.#turns.delete(sessionId);
    }
  }

  async steer(sessionId: string, text: string, messageId: string): Promise<boolean> {
    return this.#turns.get(sessionId)?.steer(text, messageId) ?? false;
  }

  async compact(input: PlanCompactInput): Promise<PlanCompactResult> {
    const { vendorSessionId: threadId, systemPrompt } = input;
    let checkpoint: string | null = null;
    let usage: PlanUsage | undefined;
    const completed = await this.#call(input, {
      async start(connection, thread) {
        await connection.request('thread/resume', {
          ...thread,
          threadId,
          developerInstructions: systemPrompt,
        });
        // Resuming repeats the usage of the thread's last turn.
        usage = undefined;
        await connection.request('thread/compact/start', { threadId });
      },
      read(method, params) {
        // A notification without a thread id is taken as one about this thread; one that names
        // another thread is ignored.
        if (scalar(params['threadId'], threadId) !== threadId) return undefined;
        // The turn that does the compacting becomes the checkpoint. A turn record without an id
        // leaves the earlier value.
        if (method === 'turn/started') checkpoint = idOf(params['turn']) || checkpoint;
        // The thread's total would include the turns before the compaction, so the last request
        // alone is counted.
        if (method === 'thread/tokenUsage/updated') usage = threadUsage(params['tokenUsage'], 'last');
        if (method === 'thread/compacted') return true;
        if (method === 'turn/completed') return turnStatus(params['turn']) === 'completed';
        // An error that the agent will retry decides nothing yet; any other error fails the call.
        return method === 'error' && params['willRetry'] !== true ? false : undefined;
      },
      usage: () => usage,
    });
    return { completed, checkpoint };
  }

  async title(input: PlanTitleInput): Promise<string | null> {
    let reply = '';
    let usage: PlanUsage | undefined;
    const completed = await this.#call(input, {
      async start(connection, thread) {
        const settings = { ...thread, developerInstructions: PLAN_TITLE_PROMPT, ephemeral: true };
        const threadId = idOf((await connection.request('thread/start', settings))['thread']);
        // Thrown inside `#call`, which turns it into false, so the title becomes null.
        if (!threadId) throw new Error('Codex did not start a thread');
        const text = textItem(cutWhole(input.text, MAX_TITLE_SOURCE_LENGTH));
        await connection.request('turn/start', { threadId, effort: 'low', input: [text] });
      },
      read(method, params) {
        const { type, text } = fieldsOf(params['item']);
        // A reply may come as several messages, which are joined in the order of their completion.
        if (method === 'item/completed' && type === 'agentMessage') reply += scalar(text);
        // The thread is new, so its total is exactly what this title cost.
        if (method === 'thread/tokenUsage/updated') usage = threadUsage(params['tokenUsage'], 'total');
        return method === 'turn/completed' ? turnStatus(params['turn']) === 'completed' : undefined;
      },
      usage: () => usage,
    });
    return completed ? planTitle(reply) : null;
  }

  /** Returns whether the call succeeded; never rejects. */
  async #call(input: PlanTitleInput | PlanCompactInput, call: SideCall): Promise<boolean> {
    const { binary, environment, workingDirectory, signal } = input;
    const outcome = Promise.withResolvers<boolean>();
    // Notifications can bring the verdict while `start` still awaits a reply. The promise keeps
    // it, and since the first resolve wins, later notifications cannot change it.
    const onNotification = (method: string, params: PlainRecord) => {
      const succeeded = call.read(method, params);
      if (succeeded !== undefined) outcome.resolve(succeeded);
    };
    let { model } = input;
    let server: AppServer | undefined;
    try {
      const modelCatalog = await this.#catalog.path(binary, environment, signal);
      // An abort during the catalog lookup must not lead to the start of a server.
      signal.throwIfAborted();
      const setup = { tools: null, mode: 'read-only', modelCatalog } as const;
      server = await AppServer.start(input, setup, { onRequest: declineAll, onNotification });
      // A server that ends before any verdict would otherwise leave the call waiting for its
      // signal. After a verdict this has no effect.
      void server.connection.closed.then(() => outcome.resolve(false));
      await server.initialize();
      model = await resolveCodexModel(server.connection, model);
      await call.start(server.connection, {
        cwd: workingDirectory,
        approvalPolicy: 'never',
        ...(model && { model }),
      });
      return await raceSignal(outcome.promise, signal);
    } catch {
      return false;
    } finally {
      // Closing comes first, so usage that arrives until then is still counted. It is reported for
      // failed calls too, since their tokens were spent as well.
      await server?.close();
      const usage = call.usage();
      // `model` is the resolved one, or the requested one when the call failed before resolving
      // it.
      if (usage) input.onUsage({ usage, costUsd: null, model, turns: 1 });
    }
  }
}
