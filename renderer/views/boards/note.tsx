import { useEffect, useEffectEvent, useState } from 'react';
import { MAX_ITEM_NOTE_LENGTH } from '../../../main/contracts/product-api/member/item-notes.ts';
import { useAccount } from '../../app/account.tsx';
import { useReading, useRuntime } from '../../data/context.tsx';
import { useDelayed } from '../../data/delayed.ts';
import { useKeptState } from '../../data/kept.tsx';
import { useLatest } from '../../data/latest.ts';
import { settle } from '../../data/outcome.ts';
import { useTexts } from '../../i18n/context.tsx';
import { LinkButton } from '../../parts/button.tsx';
import { FaultLine } from '../../parts/fault-line.tsx';
import css from './item.module.css';

const SAVE_DELAY_MS = 400;

/** A text beside an item that only the member sees. It is saved after each pause in typing. */
export function ItemNote({ workflowId }: { readonly workflowId: string }) {
  const { t } = useTexts();
  const { desktop, readings } = useRuntime();
  const { userId, organizationId } = useAccount();
  const scope = { userId, organizationId };
  const request = { scope, workflowIds: [workflowId] };
  const { value: notes } = useReading('itemNotes.load', request);
  // A note that could not be saved is there again when the item is opened the next time.
  const [typed, setTyped] = useKeptState<string | null>(`note:${workflowId}`, () => null);
  const latest = useLatest(typed);
  const [failed, setFailed] = useState(false);
  const note = notes?.[workflowId] ?? '';
  const keep = async () => {
    if (typed === null || typed === note) return;
    const outcome = await settle(desktop.product['itemNotes.save']({ scope, workflowId, text: typed }));
    setFailed(!outcome.ok);
    if (!outcome.ok) return;
    readings.put('itemNotes.load', request, typed.trim() === '' ? {} : { [workflowId]: typed });
    if (latest.current === typed) setTyped(null);
  };
  const paused = useDelayed(typed, SAVE_DELAY_MS);
  const onPause = useEffectEvent(() => void keep());
  useEffect(() => onPause(), [paused]);
  // A field that goes while somebody writes in it tells of no blur.
  useEffect(() => () => onPause(), []);
  if (!notes) return null;
  return (
    <>
      <textarea
        rows={2}
        aria-label={t('boards.note')}
        placeholder={t('boards.notePlaceholder')}
        maxLength={MAX_ITEM_NOTE_LENGTH}
        value={typed ?? note}
        className={css.note}
        onChange={(event) => setTyped(event.currentTarget.value)}
        onBlur={() => void keep()}
      />
      {failed && (
        <FaultLine>
          {t('boards.noteFailed')} <LinkButton onClick={() => void keep()}>{t('common.retry')}</LinkButton>
        </FaultLine>
      )}
    </>
  );
}
