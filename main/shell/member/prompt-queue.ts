import { ListenerSet } from '../../contracts/values/listeners.ts';

interface OpenPrompt<Prompt, Answer> {
  readonly prompt: Prompt;
  /** Takes the prompt away and hands the answer to whoever asked; nothing when it was withdrawn meanwhile. */
  readonly settle: (answer: Answer) => void;
}

/** Questions for the member, in the order in which they were asked. Only the oldest one shows. */
export class PromptQueue<Prompt extends { readonly id: string }, Answer> {
  readonly #changed = new ListenerSet<void>();
  #open: readonly OpenPrompt<Prompt, Answer>[] = [];
  #revision = 0;

  get revision(): number {
    return this.#revision;
  }

  get shown(): Prompt | null {
    return this.#open[0]?.prompt ?? null;
  }

  /** Waits for the member. The signal withdraws the prompt; `withdrawn` then says why to whoever asked. */
  async ask(prompt: Prompt, signal: AbortSignal, withdrawn: (reason: unknown) => Error): Promise<Answer> {
    signal.throwIfAborted();
    const { promise, resolve, reject } = Promise.withResolvers<Answer>();
    const settle = (answer: Answer) => {
      if (remove()) resolve(answer);
    };
    const withdraw = () => {
      if (remove()) reject(withdrawn(signal.reason));
    };
    const entry = { prompt, settle };
    const remove = () => {
      if (!this.#open.includes(entry)) return false;
      signal.removeEventListener('abort', withdraw);
      this.#open = this.#open.filter((other) => other !== entry);
      this.publish();
      return true;
    };
    signal.addEventListener('abort', withdraw);
    this.#open = [...this.#open, entry];
    this.publish();
    return promise;
  }

  /** The shown prompt if this is its id: any other answer came too late or too early. */
  find(id: string): OpenPrompt<Prompt, Answer> | null {
    const [oldest] = this.#open;
    return oldest?.prompt.id === id ? oldest : null;
  }

  publish(): void {
    this.#revision += 1;
    this.#changed.notify();
  }

  subscribe(listener: () => void): () => void {
    return this.#changed.add(listener);
  }
}
