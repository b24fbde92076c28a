/*
 * Decides whether a prompt starts a run, joins the one already working on its chat, or is refused.
 * Prompts and summaries first load the instance for the session's directory, then pass a queue
 * keyed by session, where their checks and changes happen in one go. A run stays in the map from
 * just before its start until it reports its end, and busy checks, statuses and stops read that
 * map. Titles are made beside the runs and do not hold them up.
 */
import { EngineRefusal, type EnginePrompt } from '../../main/contracts/engine/calls.ts';
import type {
  EngineMessage,
  EngineSession,
  EngineUserMessage,
  ModelReference,
  SessionStatus,
} from '../../main/contracts/engine/parts.ts';
import { deadlineSignal } from '../../main/support/deadline.ts';
import { KeyedQueue } from '../../main/support/serial-queue.ts';
import { DEFAULT_AGENT } from '../agents.ts';
import { createId } from '../identifiers.ts';
import type { Instance, Instances } from '../instances/instances.ts';
import { logFailure } from '../log.ts';
import { Chat } from '../sessions/chat.ts';
import { dropReverted } from '../sessions/history.ts';
import { hasDefaultTitle, type Publish } from '../sessions/sessions.ts';
import type { Store } from '../sessions/store.ts';
import { Run } from './run.ts';
import { nameChat } from './title.ts';
import type { Turn, TurnServices } from './turn.ts';

const TITLE_TIMEOUT_MS = 60_000;

interface RunsOptions {
  readonly services: TurnServices;
  readonly instances: Instances;
  readonly store: Store;
  readonly publish: Publish;
  readonly defaultModel: ModelReference | undefined;
}

/** Admits prompts, and keeps at most one run for each chat. */
export class Runs {
  readonly #options: RunsOptions;
  readonly #runs = new Map<string, Run>();
  /**
   * Sessions whose title is being made. A second prompt admitted before the title arrives would
   * otherwise ask for another one.
   */
  readonly #naming = new Set<string>();
  readonly #exclusive = new KeyedQueue();
  #isClosed = false;

  constructor(options: RunsOptions) {
    this.#options = options;
  }

  /** That of a running chat also knows the text that is still streaming. */
  chat(sessionID: string): Chat {
    const { services, store, publish } = this.#options;
    // Without a run, each call builds a new Chat, so two callers do not share one. The Chat given
    // to a run becomes the shared one for as long as that run is in the map.
    return this.#runs.get(sessionID)?.chat ?? new Chat(services.sessions.get(sessionID), store, publish);
  }

  statuses(directory: string): Record<string, SessionStatus> {
    // Sessions without a run are left out, so a missing id means the session is not at work.
    const runs = [...this.#runs].filter(([, { chat }]) => chat.directory === directory);
    return Object.fromEntries(runs.map(([id, { status }]) => [id, status]));
  }

  isAtWork(sessionID: string): boolean {
    return this.#runs.has(sessionID);
  }

  /**
   * Holds only for the moment of the call. Code that needs the session to stay idle checks inside
   * exclusively, as summarise does.
   */
  assertIdle(sessionID: string): void {
    if (this.isAtWork(sessionID)) throw new EngineRefusal('ConflictError', 'The session is busy.');
  }

  /** No prompt of the session is admitted until the work has ended. */
  exclusively<Value>(sessionID: string, work: () => Promise<Value>): Promise<Value> {
    // Work that awaits a prompt or a summary of the same session would wait for itself, as both
    // queue under the same key.
    return this.#exclusive.run(sessionID, work);
  }

  /** Resolves when the prompt is stored, with the run that works on it; none when it needs none. */
  prompt(input: EnginePrompt): Promise<Run | undefined> {
    return this.#whenReady(input.sessionID, (session, instance) => {
      const chat = this.chat(session.id);
      const stored = input.messageID === undefined ? undefined : chat.find(input.messageID);
      if (stored) return this.#repeat(chat, instance, stored, input);

      // Comes before the revert is committed, so a refused prompt leaves the reverted messages in
      // place.
      const info = this.#describe(chat, instance, input);
      this.#commitRevert(session, chat);
      const parts = input.parts.map((part) => ({
        ...part,
        id: part.id ?? createId('prt'),
        sessionID: session.id,
        messageID: info.id,
      }));
      chat.add({ info, parts }, () => this.#runOf(chat, instance).add(info.id));
      this.#options.services.sessions.update(session.id);
      return this.#runs.get(session.id);
    });
  }

  async summarise(sessionID: string, auto: boolean): Promise<void> {
    const run = await this.#whenReady(sessionID, (session, instance) => {
      this.assertIdle(sessionID);
      const chat = this.chat(sessionID);
      this.#commitRevert(session, chat);
      // A chat without a prompt has nothing to sum up: no run starts and the call resolves
      // quietly.
      return chat.newestPrompt() && this.#runOf(chat, instance, { auto });
    });
    // Awaited outside the queue, so prompts can be admitted while the summary is written; they
    // join this run. The promise resolves with the error instead of rejecting.
    const error = await run?.ended;
    if (error) throw new EngineRefusal('UnknownError', `The summary was not written (${error.name}).`);
  }

  async stop(sessionID: string): Promise<void> {
    await this.#runs.get(sessionID)?.stop();
  }

  async stopFolder(directory: string): Promise<void> {
    await Promise.all(Object.keys(this.statuses(directory)).map((id) => this.stop(id)));
  }

  /** Stops the session and its children, then deletes them. */
  async remove(sessionID: string): Promise<void> {
    const { sessions } = this.#options.services;
    // Stopping takes time, in which a child may be added or a run may start, so the family is read
    // again after each wait. Deletion begins only in a pass that finds none running, with no wait
    // between that check and the removal.
    for (;;) {
      const family = sessions.family(sessionID);
      const running = family.filter(({ id }) => this.#runs.has(id));
      if (running.length === 0) return family.forEach((session) => sessions.remove(session));
      await Promise.all(running.map(({ id }) => this.stop(id)));
    }
  }

  async close(): Promise<void> {
    // Set before the stops: work that reaches the check in #whenReady afterwards is refused
    // instead of starting a run that nobody stops.
    this.#isClosed = true;
    await Promise.all([...this.#runs.keys()].map((id) => this.stop(id)));
    await this.#exclusive.idle();
  }

  /** Waits for the plugins, a revert and a run that is being stopped, then acts without a further wait. */
  async #whenReady<Value>(
    sessionID: string,
    act: (session: EngineSession, instance: Instance) => Value,
  ): Promise<Value> {
    const { services, instances } = this.#options;
    // Loaded before queueing, so slow plugins do not block the session's queue. The session is
    // read again further down, because it may have changed during these waits.
    const instance = await instances.load(services.sessions.get(sessionID).directory);
    return this.exclusively(sessionID, async () => {
      // Asked again after each wait, as the map may then hold another run that is stopping. A run
      // that is not stopping passes, so that a prompt can join it.
      while (this.#runs.get(sessionID)?.isStopping) await this.#runs.get(sessionID)?.ended;
      if (this.#isClosed) throw new EngineRefusal('UnavailableError', 'The engine is stopping.');
      return act(services.sessions.get(sessionID), instance);
    });
  }

  /** A prompt is stored once, however often it is sent. It runs again when asked to, or when it never ran. */
  #repeat(chat: Chat, instance: Instance, stored: EngineMessage, { parts }: EnginePrompt): Run | undefined {
    const { id, role } = stored.info;
    // Only texts are compared, and a resend may leave some out: with "a" and "b" stored, sending
    // "b" or no parts passes, while "c" is refused.
    const texts = new Set(stored.parts.flatMap((part) => (part.type === 'text' ? [part.text] : [])));
    if (role !== 'user' || parts.some((part) => part.type === 'text' && !texts.has(part.text))) {
      throw new EngineRefusal('ConflictError', 'Another message has this id.');
    }
    if (this.#runs.has(chat.id)) return this.#runs.get(chat.id);
    // With parts it is a plain resend, and a later message shows that the prompt was already taken
    // up, so nothing runs. Without parts it is a request to run again and goes on to the next
    // check.
    if (parts.length > 0 && chat.messages({ limit: 1 })[0]?.info.id !== id) return undefined;
    if (chat.newestPrompt()?.id !== id || this.#options.services.sessions.get(chat.id).revert) {
      throw new EngineRefusal('ConflictError', 'Only the newest prompt can run again.');
    }
    const run = this.#runOf(chat, instance);
    run.add(id);
    return run;
  }

  #describe(chat: Chat, { providers }: Instance, input: EnginePrompt): EngineUserMessage {
    const refuse = (why: string) => new EngineRefusal('BadRequestError', why);
    if (input.parts.length === 0) throw refuse('A new prompt needs a part.');
    const agent = this.#options.services.agents.get(input.agent ?? DEFAULT_AGENT);
    if (!agent) throw refuse('No such agent is configured.');
    // The first model named wins, and only that one is checked: an agent's model that is not
    // connected refuses the prompt even if the default model is connected.
    const model = input.model ?? agent.model ?? chat.newestPrompt()?.model ?? this.#options.defaultModel;
    if (!model || !providers.find(model)) throw refuse('The model is not connected.');
    return {
      id: input.messageID ?? createId('msg'),
      sessionID: chat.id,
      role: 'user',
      time: { created: chat.nextTime() },
      agent: agent.name,
      model: { ...model, variant: input.variant ?? model.variant },
      tools: input.tools,
      system: input.system,
      format: input.format,
    };
  }

  #commitRevert({ id, revert }: EngineSession, chat: Chat): void {
    if (!revert) return;
    // The marker is removed last, so a failure while dropping messages leaves the revert pending.
    dropReverted(chat, revert);
    this.#options.services.sessions.update(id, (session) => delete session.revert);
  }

  #runOf(chat: Chat, instance: Instance, summary?: { readonly auto: boolean }): Run {
    const running = this.#runs.get(chat.id);
    // The summary option has no effect on a run that exists, which is why summarise insists on an
    // idle session first.
    if (running) return running;
    const run = new Run(chat, instance, this.#options.services, {
      admitted: (turn, prompt, parts) => this.#name(turn, prompt, parts),
      ended: () => this.#runs.delete(chat.id),
    });
    // Entered before the start: a run that ended during it would otherwise be entered after its
    // own removal and keep the chat busy.
    this.#runs.set(chat.id, run);
    run.start(summary);
    return run;
  }

  /** Beside the turn and beyond its end. */
  #name(turn: Turn, prompt: EngineUserMessage, parts: EngineMessage['parts']): void {
    const session = turn.sessions.get(turn.chat.id);
    if (session.parentID !== undefined || !hasDefaultTitle(session) || this.#naming.has(session.id)) return;
    this.#naming.add(session.id);
    // The title has its own deadline in place of the turn's signal, so stopping the turn does not
    // cancel it.
    nameChat({ ...turn, signal: deadlineSignal(TITLE_TIMEOUT_MS) }, prompt, parts)
      .catch((error: unknown) => logFailure('title', error))
      .finally(() => this.#naming.delete(session.id));
  }
}
