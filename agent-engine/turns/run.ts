import { setMaxListeners } from 'node:events';
import type {
  EngineAssistantMessage,
  EngineError,
  EngineMessage,
  EngineUserMessage,
  SessionStatus,
} from '../../main/contracts/engine/parts.ts';
import { raceSignal } from '../../main/support/wait.ts';
import type { Instance } from '../instances/instances.ts';
import { logFailure } from '../log.ts';
import { toEngineError } from '../models/failures.ts';
import { isNearlyFull } from '../models/usage.ts';
import { newPartOf, type Chat } from '../sessions/chat.ts';
import type { TrackedPrompt } from '../sessions/reverts.ts';
import { COMPACTION_AGENT, summarise } from './compaction.ts';
import { runStep } from './step.ts';
import type { Turn, TurnServices } from './turn.ts';

interface RunListener {
  /** The plugins have seen the prompt. */
  admitted(turn: Turn, prompt: EngineUserMessage, parts: EngineMessage['parts']): void;
  /** Called just before "idle" is published. */
  ended(): void;
}

/** Works on one chat until nothing is left to answer. Prompts that arrive meanwhile join at the next step. */
export class Run {
  readonly chat: Chat;
  readonly #turn: Turn;
  readonly #listener: RunListener;
  readonly #stop = new AbortController();
  readonly #ended = Promise.withResolvers<EngineError | undefined>();
  readonly #arrived: string[] = [];
  #status: SessionStatus = { type: 'idle' };
  #answer: EngineAssistantMessage | undefined;
  #tracked: TrackedPrompt | undefined;
  /** Never rejects. */
  #filesKept: Promise<void> = Promise.resolve();

  constructor(chat: Chat, instance: Instance, services: TurnServices, listener: RunListener) {
    const { signal } = this.#stop;
    // Every call of an answer listens to it.
    setMaxListeners(0, signal);
    this.chat = chat;
    this.#listener = listener;
    this.#turn = {
      ...services,
      chat,
      instance,
      signal,
      filesKept: () => this.#filesKept,
      misunderstood: new Map(),
      setStatus: (status) => this.#setStatus(status),
    };
  }

  get status(): SessionStatus {
    return this.#status;
  }

  get isStopping(): boolean {
    return this.#stop.signal.aborted;
  }

  /** With the failure of the last round, if it had one. Never rejects. */
  get ended(): Promise<EngineError | undefined> {
    return this.#ended.promise;
  }

  /** Publishes "busy" at once; the work begins when the caller has published the rest. */
  start(summary?: { readonly auto: boolean }): void {
    this.#setStatus({ type: 'busy' });
    queueMicrotask(() => void this.#work(summary));
  }

  add(promptID: string): void {
    this.#arrived.push(promptID);
  }

  async stop(): Promise<void> {
    this.#stop.abort();
    await this.ended;
  }

  async #work(summary: { readonly auto: boolean } | undefined): Promise<void> {
    let error = summary && (await this.#round(() => this.#compact(summary.auto)));
    do {
      while (this.#arrived.length > 0 && !this.isStopping)
        error = await this.#round(() => this.#answerPrompts());
      // Prompts still arrive while the files are compared, which takes seconds in a large folder.
      await this.#trackEnd().catch((failure: unknown) => logFailure('end of a turn', failure));
    } while (this.#arrived.length > 0 && !this.isStopping);
    this.#listener.ended();
    this.#setStatus({ type: 'idle' });
    this.#ended.resolve(error);
  }

  async #round(work: () => Promise<void>): Promise<EngineError | undefined> {
    try {
      await work();
      return undefined;
    } catch (failure) {
      const error = toEngineError(failure, this.#stop.signal);
      if (error.name === 'UnknownError') logFailure('turn', failure);
      try {
        // Also a failure before the first step leaves an answer that says so.
        this.#close(this.#answer ?? this.chat.open(this.#prompt()), error);
      } catch (storing) {
        logFailure('storing a failure', storing);
      }
      this.chat.publish({ type: 'session.error', properties: { sessionID: this.chat.id, error } });
      return error;
    }
  }

  async #answerPrompts(): Promise<void> {
    let justCompacted = false;
    for (;;) {
      for (let id = this.#arrived.shift(); id !== undefined; id = this.#arrived.shift())
        await this.#admit(id);
      this.#stop.signal.throwIfAborted();
      if (!justCompacted && this.#isNearlyFull()) {
        await this.#compact(true);
        justCompacted = true;
        continue;
      }
      // No wait from here to the open message: a prompt that is stored before it is part of its history.
      const prompt = this.#prompt();
      const history = this.chat.context();
      const answer = this.chat.open(prompt);
      this.#answer = answer;
      try {
        await runStep(this.#turn, answer, prompt, history);
      } catch (failure) {
        if (justCompacted || toEngineError(failure, this.#stop.signal).name !== 'ContextOverflowError')
          throw failure;
        this.chat.removeMessage(answer.id);
        this.#answer = undefined;
        await this.#compact(true);
        justCompacted = true;
        continue;
      }
      this.#close(answer);
      justCompacted = false;
      if (answer.finish !== 'tool-calls') return;
    }
  }

  /** Lets the plugins see a new prompt, stores what they change, and begins its snapshot. */
  async #admit(promptID: string): Promise<void> {
    const { info, parts } = this.chat.message(promptID);
    const before = new Map(parts.map((part) => [part.id, { part, json: JSON.stringify(part) }]));
    const hooks = this.#turn.instance.plugins.run('chat.message', { sessionID: this.chat.id }, { parts });
    const after = (await raceSignal(hooks, this.#stop.signal)).parts;
    for (const part of after) {
      if (before.get(part.id)?.json !== JSON.stringify(part)) {
        this.chat.savePart({ ...part, sessionID: info.sessionID, messageID: info.id });
      }
      before.delete(part.id);
    }
    for (const { part } of before.values()) this.chat.removePart(part);
    if (info.role !== 'user') return;
    this.#listener.admitted(this.#turn, info, after);
    // The model can think meanwhile.
    const keep = () => this.#keepFiles(info);
    this.#filesKept = this.#filesKept.then(keep).catch((error: unknown) => logFailure('snapshot', error));
  }

  async #keepFiles(info: EngineUserMessage): Promise<void> {
    const { reverts } = this.#turn;
    const snapshot = this.#tracked
      ? await reverts.saveStep(this.chat, this.#tracked)
      : await reverts.snapshot(this.chat);
    if (!snapshot) return;
    this.#tracked = { prompt: info, before: snapshot };
    // A prompt that runs again still goes back to before its first run.
    if (info.snapshot === undefined) this.chat.saveSnapshots(info.id, { snapshot });
  }

  /** Tells what the turn did to the files from what others do to them. */
  async #trackEnd(): Promise<void> {
    const tracked = this.#tracked;
    if (!tracked) return;
    const answers = this.chat.messages({ from: tracked.prompt.time.created });
    if (!answers.some(({ parts }) => parts.some(({ type }) => type === 'tool'))) return;
    this.#tracked = undefined;
    await this.#turn.reverts.saveStep(this.chat, tracked);
  }

  async #compact(auto: boolean): Promise<void> {
    const prompt = this.#prompt();
    const history = this.chat.context();
    const summary = this.chat.open(prompt, { agent: COMPACTION_AGENT, summary: true });
    this.#answer = summary;
    this.chat.savePart({ ...newPartOf(summary), type: 'compaction', auto });
    await summarise(this.#turn, summary, prompt, history);
    this.#close(summary);
    this.chat.publish({ type: 'session.compacted', properties: { sessionID: this.chat.id } });
  }

  #isNearlyFull(): boolean {
    const answer = this.chat.newest('answer');
    const model = this.#turn.instance.providers.find(this.#prompt().model)?.model;
    if (!answer || !model || answer.time.created < (this.chat.newest('summary')?.time.created ?? 0))
      return false;
    return isNearlyFull(model, answer.tokens);
  }

  #prompt(): EngineUserMessage {
    const prompt = this.chat.newestPrompt();
    if (!prompt) throw new Error('The chat has no prompt.');
    return prompt;
  }

  #close(answer: EngineAssistantMessage, error?: EngineError): void {
    this.#answer = undefined;
    this.chat.close(answer, error);
  }

  #setStatus(status: SessionStatus): void {
    this.#status = status;
    this.chat.publish({ type: 'session.status', properties: { sessionID: this.chat.id, status } });
  }
}
