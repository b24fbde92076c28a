export const MEDIA_TOO_LARGE_NOTE =
  '[This file is too large to be sent to the model, so you have not seen it. Work with a smaller version or a part of it.]';

/** Stands in the place of media that had to make room for newer media. */
export function droppedMediaNote(label: string, answered: boolean): string {
  return answered
    ? `[${label} is no longer sent, to make room for newer media. You saw it when you answered earlier; open it again only if you must check it.]`
    : `[${label} was left out to make room for newer media, so you have not seen it. Open it on its own if you need it.]`;
}

interface MediaBudget<Item> {
  /** Returns false when the item alone exceeds the limit. Otherwise the oldest items are dropped until it fits. */
  add(item: Item, size: number): boolean;
  /** Marks every item admitted so far as answered by the assistant. */
  reply(): void;
  readonly dropped: ReadonlySet<Item>;
  readonly answered: ReadonlySet<Item>;
}

/** Keeps the newest media of one model request within a limit. Sizes are lengths of data URLs. */
export function createMediaBudget<Item>(limit: number): MediaBudget<Item> {
  const kept = new Map<Item, number>();
  const dropped = new Set<Item>();
  const answered = new Set<Item>();
  let total = 0;
  return {
    dropped,
    answered,
    add(item, size) {
      if (size > limit) return false;
      kept.set(item, size);
      total += size;
      for (const [oldest, oldestSize] of kept) {
        if (total <= limit) break;
        kept.delete(oldest);
        dropped.add(oldest);
        total -= oldestSize;
      }
      return true;
    },
    reply() {
      for (const item of [...dropped, ...kept.keys()]) answered.add(item);
    },
  };
}
