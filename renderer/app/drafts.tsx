import type { z } from 'zod';
import { Cell, useCell } from '../data/cell.ts';
import { useRuntime } from '../data/context.tsx';
import { DraftStore } from '../data/draft-store.ts';
import { useKept } from '../data/kept.tsx';
import { useTexts } from '../i18n/context.tsx';
import { FaultLine } from '../parts/fault-line.tsx';
import { useAccount } from './account.tsx';

export function useDraftStore<Value>(key: string): DraftStore<Value> {
  const { desktop } = useRuntime();
  const { userId, organizationId } = useAccount();
  return useKept(
    `draft-store:${key}`,
    () => new DraftStore<Value>(desktop.product, { userId, organizationId }, key),
  );
}

/** The content of a form, which survives closing it and a restart until it is cleared. */
export function useDraft<Value>(key: string, schema: z.ZodType<Value>, create: () => Value) {
  const store = useDraftStore<Value>(key);
  const cell = useKept(`draft:${key}`, () => {
    const initial = create();
    const draft = new Cell(initial);
    void store.load(schema).then((saved) => {
      if (saved !== null && draft.get() === initial) draft.set(saved);
    });
    return draft;
  });
  const stored = useCell(store.stored);
  const setDraft = (value: Value) => {
    cell.set(value);
    const isBlank = JSON.stringify(value) === JSON.stringify(create());
    store.save(isBlank ? null : value);
  };
  return {
    draft: useCell(cell),
    setDraft,
    /** Builds on what the draft is by now, which after a wait is more than the form knew before it. */
    changeDraft: (change: (current: Value) => Value) => setDraft(change(cell.get())),
    clearDraft: () => {
      cell.set(create());
      store.save(null);
    },
    /** To be rendered with the form. */
    draftWarning: !stored && <NotKept />,
  };
}

export function NotKept() {
  return <FaultLine>{useTexts().t('common.notKept')}</FaultLine>;
}
