import type { ProductLocalData } from '../context/local-data.ts';

/** Asks again for what could not be had while the local data was not current, as soon as it is. */
export class DisplayChecks {
  readonly #localData: Pick<ProductLocalData, 'subscribe'>;
  readonly #checks: readonly (() => Promise<void>)[];
  #end: (() => void) | null = null;

  constructor(localData: Pick<ProductLocalData, 'subscribe'>, checks: readonly (() => Promise<void>)[]) {
    this.#localData = localData;
    this.#checks = checks;
  }

  start(): void {
    if (this.#end) return;
    let wasFresh = false;
    this.#end = this.#localData.subscribe(({ phase }) => {
      const isFresh = phase === 'fresh';
      if (isFresh && !wasFresh) for (const check of this.#checks) void check().catch(() => undefined);
      wasFresh = isFresh;
    });
  }

  stop(): void {
    this.#end?.();
    this.#end = null;
  }
}
