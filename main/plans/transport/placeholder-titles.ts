import { BoundedMap } from '../../contracts/values/recent-map.ts';
import { cutWhole } from '../../contracts/values/text.ts';
import type { OpenCodeTransport } from '../../harness/engine-transport.ts';
import { isOpenCodeDefaultSessionTitle } from '../../harness/transport.ts';

const MAX_PLACEHOLDERS = 64;
const MAX_PLACEHOLDER_LENGTH = 60;

type Sessions = Pick<Required<OpenCodeTransport>, 'readSession' | 'renameSession'>;

/** A new plan chat bears its first line until the model has named it. Nobody else's title is ever replaced. */
export class PlaceholderTitles {
  /** The placeholder as the engine stored it; null when none was set. */
  readonly #placeholders = new BoundedMap<string, Promise<string | null>>(MAX_PLACEHOLDERS);
  #engine: Sessions | undefined;

  /** Titles are kept by the engine, which may be started anew before the model has answered. */
  setEngine(engine: Sessions): void {
    this.#engine = engine;
  }

  /** Sets the placeholder once the prompt is admitted. */
  expect(sessionId: string, promptText: string, admitted: Promise<unknown>): void {
    const [firstLine = ''] = promptText.split('\n', 1);
    const title = cutWhole(firstLine.trim(), MAX_PLACEHOLDER_LENGTH).trimEnd();
    if (title === '') return;
    const earlier = this.#placeholders.get(sessionId);
    const renamed = Promise.all([earlier, admitted]).then(
      ([set]) => set ?? this.#renameIf(sessionId, title, isOpenCodeDefaultSessionTitle),
      () => earlier ?? null,
    );
    this.#placeholders.set(sessionId, renamed);
  }

  /** Never rejects. */
  async replace(sessionId: string, title: string): Promise<void> {
    const renamed = this.#placeholders.get(sessionId);
    this.#placeholders.delete(sessionId);
    const placeholder = await renamed;
    if (placeholder) await this.#renameIf(sessionId, title, (current) => current === placeholder);
  }

  async #renameIf(sessionId: string, title: string, isReplaceable: (current: string) => boolean) {
    const engine = this.#engine;
    try {
      if (!engine || !isReplaceable((await engine.readSession(sessionId)).title)) return null;
      return (await engine.renameSession({ sessionId, title })).title;
    } catch {
      return null;
    }
  }
}
