import type { ProductLocalData } from '../context/local-data.ts';
import type { PeopleDisplay } from './people.ts';

/** Asks again for names that could not be had while the local data was not current, as soon as it is. */
export class DisplayChecks {
  readonly #localData: Pick<ProductLocalData, 'subscribe'>;
  readonly #people: PeopleDisplay;
  #end: (() => void) | null = null;

  constructor(localData: Pick<ProductLocalData, 'subscribe'>, people: PeopleDisplay) {
    this.#localData = localData;
    this.#people = people;
  }

  start(): void {
    if (this.#end) return;
    let wasFresh = false;
    this.#end = this.#localData.subscribe(({ phase }) => {
      const isFresh = phase === 'fresh';
      if (isFresh && !wasFresh) void this.#people.recheckPeople('placeholders').catch(() => undefined);
      wasFresh = isFresh;
    });
  }

  stop(): void {
    this.#end?.();
    this.#end = null;
  }
}
