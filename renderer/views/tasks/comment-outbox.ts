import { ListenerSet } from '../../../main/contracts/values/listeners.ts';
import type { ProductMethods } from '../../../bridge/desktop-api.ts';
import { settle, type Fault } from '../../data/outcome.ts';

/** A comment on its way; its id is also the identity of the command, so that it never arrives twice. */
export interface OutgoingComment {
  readonly id: string;
  readonly body: string;
  /** Why it did not arrive, or null while it is being sent. */
  readonly fault: Fault | null;
}

export interface OutboxState {
  readonly text: string;
  readonly outgoing: readonly OutgoingComment[];
}

/** What a member writes under a task, from the first letter until it shows among the comments. */
export class CommentOutbox {
  readonly #taskId: string;
  readonly #methods: ProductMethods;
  /** Reads the comments again, before the sent one leaves the outbox. */
  readonly #onSent: () => Promise<void>;
  readonly #listeners = new ListenerSet<null>();
  #state: OutboxState = { text: '', outgoing: [] };
  #queue: Promise<void> = Promise.resolve();

  constructor(taskId: string, methods: ProductMethods, onSent: () => Promise<void>) {
    this.#taskId = taskId;
    this.#methods = methods;
    this.#onSent = onSent;
  }

  readonly get = (): OutboxState => this.#state;
  readonly subscribe = (listener: () => void): (() => void) => this.#listeners.add(listener);

  write(text: string): void {
    this.#show({ ...this.#state, text });
  }

  send(): void {
    const body = this.#state.text.trim();
    if (body === '') return;
    const comment = { id: crypto.randomUUID(), body, fault: null };
    this.#show({ text: '', outgoing: [...this.#state.outgoing, comment] });
    this.#deliver(comment);
  }

  retry(id: string): void {
    const comment = this.#state.outgoing.find((candidate) => candidate.id === id);
    if (!comment?.fault) return;
    this.#update(id, { ...comment, fault: null });
    this.#deliver(comment);
  }

  /** Back into the field, to be changed. */
  takeBack(id: string): void {
    const comment = this.#state.outgoing.find((candidate) => candidate.id === id);
    if (!comment?.fault) return;
    this.#update(id, null);
    this.write([comment.body, this.#state.text].filter(Boolean).join('\n\n'));
  }

  #deliver(comment: OutgoingComment): void {
    this.#queue = this.#queue.then(async () => {
      const { id, body } = comment;
      const command = { kind: 'add_comment', taskId: this.#taskId, body, attachmentHandleIds: [] } as const;
      const outcome = await settle(this.#methods['tasks.execute']({ command }, id));
      if (!outcome.ok && outcome.fault !== 'saved') {
        this.#update(id, { ...comment, fault: outcome.fault });
        return;
      }
      await this.#onSent();
      this.#update(id, null);
    });
  }

  #update(id: string, next: OutgoingComment | null): void {
    const outgoing = this.#state.outgoing.flatMap((comment) => (comment.id === id ? (next ?? []) : comment));
    this.#show({ ...this.#state, outgoing });
  }

  #show(state: OutboxState): void {
    this.#state = state;
    this.#listeners.notify(null);
  }
}
