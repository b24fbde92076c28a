import type { Stats } from 'node:fs';
import { RecentMap } from '../../main/contracts/values/recent-map.ts';

const MAX_FILES = 10_000;

type Facts = Pick<Stats, 'mtimeMs' | 'size'>;

interface KnownText {
  readonly version: string;
  /** The first line that the chat has not seen; Infinity when it has seen all. */
  readonly next: number;
}

/** Which files each chat has seen whole, so that it replaces no text that it does not know. */
export class KnownTexts {
  readonly #texts = new RecentMap<KnownText>(MAX_FILES);

  /** The chat has seen the lines from `first` up to, but without, `next`. */
  saw(sessionId: string, file: string, facts: Facts, [first, next]: readonly [number, number]): void {
    const version = versionOf(facts);
    const known = this.#texts.get(keyOf(sessionId, file));
    const reached = known?.version === version ? known.next : 1;
    if (first <= reached)
      this.#texts.touch(keyOf(sessionId, file), { version, next: Math.max(reached, next) });
  }

  has(sessionId: string, file: string, facts: Facts): boolean {
    const known = this.#texts.get(keyOf(sessionId, file));
    return facts.size === 0 || (known?.version === versionOf(facts) && known.next === Infinity);
  }
}

const keyOf = (sessionId: string, file: string) => JSON.stringify([sessionId, file]);
const versionOf = ({ mtimeMs, size }: Facts) => `${mtimeMs} ${size}`;
