/*
 * Builds the message list of one chat from stored copies, which come singly or in pages, and from
 * deltas, which extend the text of one part. Text heard through deltas is also kept by part id,
 * because a stored copy may arrive with less of it; merging then keeps the longer text. Changes
 * replace the array and the message concerned, so a list handed out earlier stays as it was.
 */
import type { HarnessDeltaEvent } from '../../../../main/contracts/harness/events.ts';
import type { HarnessMessage, HarnessMessagePart } from '../../../../main/contracts/harness/messages.ts';

type StreamedPart = Extract<HarnessMessagePart, { readonly kind: 'text' | 'thinking' }>;

const isStreamed = (part: HarnessMessagePart | undefined): part is StreamedPart =>
  (part?.kind === 'text' || part?.kind === 'thinking') && part.completedAt === null;

/** The messages of one chat, oldest first, as reads and events together tell them. */
export class Transcript {
  #messages: readonly HarnessMessage[] = [];
  /** The text of each part that was received from its first delta on. A stored copy of the part lags behind it. */
  readonly #streams = new Map<string, string>();

  get messages(): readonly HarnessMessage[] {
    return this.#messages;
  }

  has(messageId: string): boolean {
    return this.#indexOf(messageId) >= 0;
  }

  put(message: HarnessMessage): void {
    const index = this.#indexOf(message.id);
    const known = this.#messages[index];
    if (known) {
      this.#messages = this.#messages.with(index, this.#merge(known, message));
      return;
    }
    // After the last message that is not newer, so equal times keep their order of arrival. Where
    // none is older, -1 + 1 places it first.
    const place = this.#messages.findLastIndex(({ createdAt }) => createdAt <= message.createdAt) + 1;
    this.#messages = this.#messages.toSpliced(place, 0, this.#merge(undefined, message));
  }

  remove(messageId: string): void {
    this.#messages = this.#messages.filter(({ id }) => id !== messageId);
  }

  putPart(messageId: string, part: HarnessMessagePart): void {
    this.#changeParts(messageId, (parts) => {
      const index = parts.findLastIndex(({ id }) => id === part.id);
      const merged = this.#mergePart(parts[index], part);
      return index < 0 ? [...parts, merged] : parts.with(index, merged);
    });
  }

  removePart(messageId: string, partId: string): void {
    this.#streams.delete(partId);
    this.#changeParts(messageId, (parts) => parts.filter(({ id }) => id !== partId));
  }

  append({ messageId, partId, sequence, delta }: HarnessDeltaEvent): void {
    // Sequence 0 starts the text afresh. A part first heard at a later sequence has no entry, so
    // its delta is added to the stored text instead. The map is filled even while the part is
    // unknown, and `#mergePart` picks the text up once it comes.
    const heard = sequence === 0 ? '' : this.#streams.get(partId);
    const streamed = heard === undefined ? undefined : heard + delta;
    if (streamed !== undefined) this.#streams.set(partId, streamed);
    this.#changeParts(messageId, (parts) => {
      const index = parts.findLastIndex(({ id }) => id === partId);
      const part = parts[index];
      if (!isStreamed(part)) return parts;
      // If the stored part says "Hello" and the deltas so far give "Hel", "Hello" stays; adding
      // the delta to it would repeat letters.
      const text = streamed === undefined ? part.text + delta : longer(part.text, streamed);
      return parts.with(index, { ...part, text });
    });
  }

  /**
   * Until a part starts again at sequence 0, its later deltas are added to whatever text the part
   * holds.
   */
  endStreams(): void {
    this.#streams.clear();
  }

  /**
   * Takes a fresh read of the newest messages. Those that events changed or removed while it was under way are newer
   * than the read. Returns whether the page joins on to what was known.
   */
  replaceNewest(page: readonly HarnessMessage[], changed: ReadonlySet<string>): boolean {
    const known = new Map(this.#messages.map((message) => [message.id, message]));
    // Without its first message among the known ones, the page may leave a gap, so the older
    // messages are dropped and the caller gets false.
    const overlap = page[0] ? this.#indexOf(page[0].id) : -1;
    const older = this.#messages.slice(0, Math.max(overlap, 0));
    const read = page.flatMap((message) => {
      const live = known.get(message.id);
      // Here the read decides which parts exist: one that it lacks goes away.
      if (!changed.has(message.id)) return this.#merge(live, message, false);
      // The live copy is laid over the read. A changed message that is no longer known was removed
      // meanwhile and must not come back.
      return live ? this.#merge(message, live) : [];
    });
    const placed = new Set([...older, ...read].map(({ id }) => id));
    // Changed messages that the page does not hold, such as one created after the read, go to the
    // end.
    const newer = this.#messages.filter(({ id }) => changed.has(id) && !placed.has(id));
    this.#messages = [...older, ...read, ...newer];
    return overlap >= 0;
  }

  prepend(page: readonly HarnessMessage[]): void {
    this.#messages = [...page.filter(({ id }) => !this.has(id)), ...this.#messages];
  }

  /** Parts leave by an event of their own, so a message that comes without some of them keeps them. */
  #merge(earlier: HarnessMessage | undefined, later: HarnessMessage, keepParts = true): HarnessMessage {
    // A map keeps the place of a key that is set again, so an updated part stays where it was and
    // new ones follow.
    const parts = new Map(keepParts ? earlier?.parts.map((part) => [part.id, part]) : []);
    for (const part of later.parts) {
      const known = earlier?.parts.find(({ id }) => id === part.id);
      parts.set(part.id, this.#mergePart(known, part));
    }
    return { ...later, parts: [...parts.values()] };
  }

  #mergePart(earlier: HarnessMessagePart | undefined, later: HarnessMessagePart): HarnessMessagePart {
    // A completed part is final and replaces what was heard, even if it is shorter.
    if (!isStreamed(later)) return later;
    const heard = this.#streams.get(later.id) ?? (isStreamed(earlier) ? earlier.text : '');
    return heard.length > later.text.length ? { ...later, text: heard } : later;
  }

  #changeParts(messageId: string, change: (parts: HarnessMessagePart[]) => HarnessMessagePart[]): void {
    const index = this.#indexOf(messageId);
    const message = this.#messages[index];
    if (message) this.#messages = this.#messages.with(index, { ...message, parts: change(message.parts) });
  }

  #indexOf(messageId: string): number {
    return this.#messages.findLastIndex(({ id }) => id === messageId);
  }
}

const longer = (left: string, right: string) => (left.length > right.length ? left : right);
