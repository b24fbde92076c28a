import { randomUUID } from 'node:crypto';

/** In UTF-16 units, as all here. */
const LONG = 1_048_576;
const MAX_KEPT = 67_108_864;

interface LongText {
  readonly generationId: string;
  /** The row's payload until then. */
  readonly standIn: string;
  readonly text: string;
}

/**
 * The long texts among the records that a delta has staged. SQLite copies a text several times whenever it writes it, so
 * these are written only once, when they are published. A crash loses them with their delta, which is never gone on with.
 */
export class LongTexts {
  readonly #kept = new Map<string, LongText>();
  #length = 0;

  /** What to stage for this text: itself, unless it is long and there is room for it here. */
  keep(generationId: string, text: string): string {
    if (text.length < LONG || this.#length + text.length > MAX_KEPT) return text;
    const standIn = JSON.stringify(randomUUID());
    this.#kept.set(standIn, { generationId, standIn, text });
    this.#length += text.length;
    return standIn;
  }

  /** The text that was staged as this one. */
  textOf(staged: string): string {
    return this.#kept.get(staged)?.text ?? staged;
  }

  ofGeneration(id: string): readonly LongText[] {
    return [...this.#kept.values()].filter(({ generationId }) => generationId === id);
  }

  /** Once the generation is published or abandoned. */
  forget(generationId: string): void {
    for (const { standIn, text } of this.ofGeneration(generationId)) {
      this.#kept.delete(standIn);
      this.#length -= text.length;
    }
  }
}
