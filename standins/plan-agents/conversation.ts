import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { Entry, Usage } from '../gateway/exchange.ts';

const SUMMARY_OPENING = 'The earlier part of this conversation was summarized:\n\n';

interface Stored {
  readonly entries: Entry[];
  /** From each checkpoint to the number of entries up to it. */
  readonly marks: Record<string, number>;
  usage: Usage;
}

const fileOf = (folder: string, id: string) =>
  path.join(folder, 'conversations', `${encodeURIComponent(id)}.json`);

/** Saved with every change, so that it can be resumed after a kill. Without a folder it is not kept. */
export class Conversation {
  readonly id: string;
  readonly #folder: string | null;
  readonly #stored: Stored;

  constructor(folder: string | null, id: string = randomUUID(), stored?: Stored) {
    this.id = id;
    this.#folder = folder;
    this.#stored = stored ?? { entries: [], marks: {}, usage: { input: 0, output: 0 } };
    this.#save();
  }

  static resume(folder: string, id: string): Conversation | undefined {
    const file = fileOf(folder, id);
    return existsSync(file)
      ? new Conversation(folder, id, JSON.parse(readFileSync(file, 'utf8')) as Stored)
      : undefined;
  }

  /** The tokens of all its requests. */
  get usage(): Usage {
    return this.#stored.usage;
  }

  /** What the model reads: the last summary and all after it. */
  get context(): Entry[] {
    const { entries } = this.#stored;
    const summary = entries.findLastIndex(
      (entry) => entry.kind === 'user' && entry.text.startsWith(SUMMARY_OPENING),
    );
    return entries.slice(Math.max(0, summary));
  }

  /** A copy that ends at the checkpoint. The checkpoints of the original mean nothing in it. */
  fork(checkpoint: string): Conversation | undefined {
    const end = this.#stored.marks[checkpoint];
    if (end === undefined) return undefined;
    const stored = { entries: this.#stored.entries.slice(0, end), marks: {}, usage: { input: 0, output: 0 } };
    return new Conversation(this.#folder, randomUUID(), stored);
  }

  add(entries: readonly Entry[], checkpoint?: string): void {
    // A model takes no prompt while a call lacks its result, as it does after a stop or a cut.
    if (entries.some(({ kind }) => kind === 'user')) this.#stored.entries.push(...this.#interruptedCalls());
    this.#stored.entries.push(...entries);
    if (checkpoint) this.#stored.marks[checkpoint] = this.#stored.entries.length;
    this.#save();
  }

  addSummary(text: string, checkpoint: string): void {
    this.add([{ kind: 'user', text: SUMMARY_OPENING + text }], checkpoint);
  }

  charge({ input, output }: Usage): void {
    this.#stored.usage = { input: this.usage.input + input, output: this.usage.output + output };
    this.#save();
  }

  #interruptedCalls(): Entry[] {
    const open = new Set<string>();
    for (const entry of this.#stored.entries) {
      if (entry.kind === 'call') open.add(entry.id);
      if (entry.kind === 'result') open.delete(entry.id);
    }
    return [...open].map((id) => ({ kind: 'result', id, text: 'The call was interrupted.' }));
  }

  #save(): void {
    if (!this.#folder) return;
    const file = fileOf(this.#folder, this.id);
    mkdirSync(path.dirname(file), { recursive: true });
    writeFileSync(`${file}.tmp`, JSON.stringify(this.#stored));
    renameSync(`${file}.tmp`, file);
  }
}
