/*
 * Drives useThreads through a bare list whose two buttons read on and report a change by raising
 * the mail revision. The ids on the page tell from which round of fetching each page came.
 */
import { expect, test } from 'vitest';
import { click, refusal, showPage, value } from '../../testing/page.tsx';
import { useRevision } from '../mail-calendar/calls.ts';
import { useThreads } from './thread-list.tsx';

/**
 * Uses the hook without ThreadList, so the test sees the joined ids and not the rows.
 */
function List() {
  const revision = useRevision('mail');
  const list = useThreads({ accountId: 'a1', folderId: 'INBOX', filter: 'all', search: null });
  return (
    <>
      <p>{list.value?.threads.map(({ id }) => id).join(' ')}</p>
      <button type="button" onClick={list.readOn}>
        Read on
      </button>
      <button type="button" onClick={() => revision.set(revision.get() + 1)}>
        Change
      </button>
    </>
  );
}

test('the pages read so far stay while the network is away, and are fetched anew once it is back', async () => {
  let isOffline = false;
  let round = 'old';
  await showPage(<List />, {
    'mail.listThreads': ({ cursor }: { cursor: string | null }) => {
      // The first page comes from the copy.
      if (isOffline && cursor !== null) return refusal('offline');
      // A null cursor means page 1, and page 4 is the last. Cursor "2" in the first round thus
      // gives the thread "old2" and nextCursor "3".
      const page = Number(cursor ?? 1);
      const nextCursor = page < 4 ? String(page + 1) : null;
      return value({ threads: [{ id: `${round}${page}` }], nextCursor, total: null });
    },
  });
  // Polls, because the click returns before the pages need have arrived.
  const shows = (ids: string) => expect.poll(() => document.querySelector('p')?.textContent).toBe(ids);
  await click('Read on');
  await click('Read on');
  await shows('old1 old2 old3');
  isOffline = true;
  round = 'new';
  await click('Change');
  await click('Change');
  await shows('new1 old2 old3');
  isOffline = false;
  await click('Read on');
  await shows('new1 new2 new3');
  await click('Read on');
  await shows('new1 new2 new3 new4');
});
