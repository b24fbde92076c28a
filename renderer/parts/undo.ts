import { RecentMap } from '../../main/contracts/values/recent-map.ts';
import { useKept } from '../data/kept.tsx';
import type { Toast } from './toasts.tsx';

const MAX_OFFERS = 1000;

export type UndoOffer = Required<Pick<Toast, 'action' | 'until'>>;

/** "Undo" for the last change of something, for as long as that does not change again. */
export function useUndoOffers(kind: string) {
  const offers = useKept(`undo:${kind}`, () => new RecentMap<AbortController>(MAX_OFFERS));

  const withdraw = (ids: readonly string[]) => {
    for (const id of ids) offers.get(id)?.abort();
  };

  /** For the toast about the change. `run` gets it too, to offer it again when undoing fails. */
  const offer = (ids: readonly string[], label: string, run: (again: UndoOffer) => void): UndoOffer => {
    withdraw(ids);
    const offered = new AbortController();
    for (const id of ids) offers.touch(id, offered);
    const undo: UndoOffer = { action: { label, run: () => run(undo) }, until: offered.signal };
    return undo;
  };

  return { offer, withdraw };
}
