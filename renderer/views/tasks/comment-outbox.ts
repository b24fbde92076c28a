import { z } from 'zod';
import { ListenerSet } from '../../../main/contracts/values/listeners.ts';
import type { ProductMethods } from '../../../bridge/desktop-api.ts';
import type { Observable } from '../../data/cell.ts';
import type { DraftStore } from '../../data/draft-store.ts';
import { settle, type Fault } from '../../data/outcome.ts';
import type { ChosenFile } from './chosen-files.ts';

/** What every place reads that shows comments. */
export const FIRST_COMMENTS = { cursor: null, limit: 50 } as const;

/** A comment on its way; its id is also the identity of the command, so that it never arrives twice. */
export interface OutgoingComment {
  readonly id: string;
  readonly body: string;
  readonly files: readonly ChosenFile[];
  /** It was written with files, which do not outlive a restart. */
  readonly hasFiles: boolean;
  /** Why it did not arrive, or null while it is being sent. */
  readonly fault: Fault | null;
  /** How often it was sent again without the member asking for it. */
  readonly resent: number;
}

interface OutboxState {
  readonly text: string;
  readonly outgoing: readonly OutgoingComment[];
}

const StoredOutboxSchema = z.object({
  text: z.string(),
  outgoing: z.array(z.object({ id: z.uuid(), body: z.string(), hasFiles: z.boolean().default(false) })),
});
export type StoredOutbox = z.infer<typeof StoredOutboxSchema>;

export function hasLostFiles({ files, hasFiles }: OutgoingComment): boolean {
  return hasFiles && files.length === 0;
}

/** Something between here and the cloud may refuse just this one each time. */
const MAX_RESENT = 5;

/** Whether it goes out by itself once the cloud can be reached. */
export function waitsForCloud(comment: OutgoingComment): boolean {
  const { fault, resent } = comment;
  return (fault === 'offline' || fault === 'cancelled') && !hasLostFiles(comment) && resent < MAX_RESENT;
}

/** What a member writes under a task, from the first letter until it shows among the comments. */
export class CommentOutbox {
  readonly #taskId: string;
  readonly #methods: ProductMethods;
  /** Reads the comments again, before the sent one leaves the outbox. */
  readonly #onSent: (comment: OutgoingComment) => Promise<void>;
  readonly #store: DraftStore<StoredOutbox>;
  readonly #listeners = new ListenerSet<null>();
  readonly #unfollow: () => void;
  #state: OutboxState = { text: '', outgoing: [] };
  #queue: Promise<void> = Promise.resolve();

  constructor(
    taskId: string,
    methods: ProductMethods,
    store: DraftStore<StoredOutbox>,
    reachable: Observable<boolean>,
    onSent: (comment: OutgoingComment) => Promise<void>,
  ) {
    this.#taskId = taskId;
    this.#methods = methods;
    this.#store = store;
    this.#onSent = onSent;
    this.#unfollow = reachable.subscribe(() => {
      if (reachable.get()) this.#resend();
    });
    void store.load(StoredOutboxSchema).then((stored) => stored && this.#restore(stored));
  }

  /** Nothing more goes out by itself; what did not arrive stays on this computer. */
  [Symbol.dispose](): void {
    this.#unfollow();
  }

  readonly get = (): OutboxState => this.#state;
  readonly subscribe = (listener: () => void): (() => void) => this.#listeners.add(listener);

  write(text: string): void {
    this.#show({ ...this.#state, text });
  }

  send(files: readonly ChosenFile[] = []): void {
    const body = this.#state.text.trim();
    if (body === '' && files.length === 0) return;
    const comment = {
      id: crypto.randomUUID(),
      body,
      files,
      hasFiles: files.length > 0,
      fault: null,
      resent: 0,
    };
    this.#show({ text: '', outgoing: [...this.#state.outgoing, comment] });
    this.#deliver(comment);
  }

  retry(id: string): void {
    const comment = this.#state.outgoing.find((candidate) => candidate.id === id);
    // "See the attached plan" must not arrive without the plan.
    if (!comment?.fault || hasLostFiles(comment)) return;
    this.#sendAgain({ ...comment, resent: 0 });
  }

  /** Back into the field, to be changed. Returns the files that went with it. */
  takeBack(id: string): readonly ChosenFile[] {
    const comment = this.#state.outgoing.find((candidate) => candidate.id === id);
    if (!comment?.fault) return [];
    this.#update(id, null);
    this.write([comment.body, this.#state.text].filter(Boolean).join('\n\n'));
    return comment.files;
  }

  /** An interrupted comment keeps its id: if it did arrive, sending it again adds nothing. */
  #restore({ text, outgoing }: StoredOutbox): void {
    const interrupted = outgoing.map((comment) => ({
      ...comment,
      files: [],
      fault: 'cancelled' as const,
      resent: 0,
    }));
    this.#show({
      text: [text, this.#state.text].filter(Boolean).join('\n\n'),
      outgoing: [...interrupted, ...this.#state.outgoing],
    });
    this.#resend();
  }

  #resend(): void {
    for (const comment of this.#state.outgoing.filter(waitsForCloud)) {
      this.#sendAgain({ ...comment, resent: comment.resent + 1 });
    }
  }

  #sendAgain(comment: OutgoingComment): void {
    this.#update(comment.id, { ...comment, fault: null });
    this.#deliver(comment);
  }

  #deliver(comment: OutgoingComment): void {
    this.#queue = this.#queue.then(async () => {
      const { id, files } = comment;
      // The backend keeps no comment without words.
      const body = comment.body || files.map(({ name }) => name).join('\n');
      const attachmentHandleIds = files.flatMap(({ handle }) => handle ?? []);
      const command = { kind: 'add_comment', taskId: this.#taskId, body, attachmentHandleIds } as const;
      const outcome = await settle(this.#methods['tasks.execute']({ command }, id));
      if (!outcome.ok && outcome.fault !== 'saved') {
        this.#update(id, { ...comment, fault: outcome.fault });
        return;
      }
      await this.#onSent(comment);
      this.#update(id, null);
    });
  }

  #update(id: string, next: OutgoingComment | null): void {
    const outgoing = this.#state.outgoing.flatMap((comment) => (comment.id === id ? (next ?? []) : comment));
    this.#show({ ...this.#state, outgoing });
  }

  #show(state: OutboxState): void {
    this.#state = state;
    const { text } = state;
    const outgoing = state.outgoing.flatMap(({ id, body, hasFiles }) =>
      body === '' ? [] : { id, body, hasFiles },
    );
    this.#store.save(text === '' && outgoing.length === 0 ? null : { text, outgoing });
    this.#listeners.notify(null);
  }
}
