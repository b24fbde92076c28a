/*
 * Shows the search field, the archive switch and the chats under their groups. Typing or switching
 * asks the shared directory for another filter, and listRows then turns its sessions, the
 * workspaces and the navigation into one flat list for the virtualizer. A single row is in the tab
 * order at a time, and the arrow keys move that place through useVirtualFocus, because a row that
 * is scrolled away may not be in the DOM.
 */
import { Archive, FolderPlus } from 'lucide-react';
import { useEffect, useMemo, useState, type KeyboardEvent } from 'react';
import { Virtualizer } from 'virtua';
import type { HarnessSessionId } from '../../../../main/contracts/harness/identifiers.ts';
import { useCell } from '../../../data/cell.ts';
import { useDelayed } from '../../../data/delayed.ts';
import { useTexts } from '../../../i18n/context.tsx';
import { IconButton, LinkButton } from '../../../parts/button.tsx';
import { SearchField } from '../../../parts/field.tsx';
import { SkeletonRows } from '../../../parts/states.tsx';
import { useVirtualFocus } from '../../../parts/virtual-focus.ts';
import { useWorkInFolder } from '../commands.ts';
import { useChats, useOpenChat, useWaitsByChat } from '../state/context.tsx';
import { ACTIVE_CHATS } from '../state/directory.ts';
import { MAX_TITLE_LENGTH } from '../titles.ts';
import { ChatEntry } from './chat-entry.tsx';
import { GroupHead } from './group-head.tsx';
import css from './list.module.css';
import { listRows } from './rows.ts';

const SEARCH_DELAY_MS = 200;

export function ChatList({ selectedId }: { readonly selectedId: HarnessSessionId | undefined }) {
  const { t } = useTexts();
  const chats = useChats();
  const openChat = useOpenChat();
  const workInFolder = useWorkInFolder();
  const { sessions, filter, status, cursor } = useCell(chats.directory.state);
  const workspaces = useCell(chats.workspaces.state);
  const navigation = useCell(chats.navigation);
  const waits = useWaitsByChat();
  const [typed, setTyped] = useState('');
  const [archived, setArchived] = useState(false);
  const [lastSelectedId, setLastSelectedId] = useState(selectedId);
  // Compares with the selection of the previous render, so the block runs once for each change.
  // Without the comparison the archive could not be opened while an active chat is selected. The
  // new id has to be stored here, or React would render again and again. A chat that the directory
  // doesn't hold counts as not archived.
  if (selectedId !== lastSelectedId) {
    setLastSelectedId(selectedId);
    // The archive would hide the chat that was just opened or begun.
    if (selectedId !== undefined && sessions.get(selectedId)?.lifecycle !== 'archived') setArchived(false);
  }
  // Trimmed first, so spaces alone never start a search.
  const query = useDelayed(typed.trim(), SEARCH_DELAY_MS);
  // The cleanup brings the active chats back when the search ends or the list is unmounted, since
  // the directory outlives this component. When the query goes from 'a' to 'ab', React runs the
  // cleanup first, so the directory is asked for the active chats and right after that for 'ab'.
  useEffect(() => {
    if (query === '' && !archived) return undefined;
    void chats.directory.show({ query, lifecycle: archived ? 'archived' : 'active' });
    return () => void chats.directory.show(ACTIVE_CHATS);
  }, [chats, query, archived]);

  const rows = useMemo(
    () => listRows({ sessions, filter }, workspaces, navigation),
    [sessions, filter, workspaces, navigation],
  );
  // The keys are memoized, so the hook gets a new array only when the rows change.
  const { list, virtual, active, focusAt, onFocus } = useVirtualFocus(
    useMemo(() => rows.map(({ key }) => key), [rows]),
  );
  const onKeyDown = (event: KeyboardEvent) => {
    // Other keys give undefined and keep their usual effect. React also passes on events from the
    // menu and the dialogs of a row, and these must not move the focus in the list, so only a
    // target with `data-row` counts.
    const target = { ArrowDown: active + 1, ArrowUp: active - 1, Home: 0, End: rows.length - 1 }[event.key];
    if (target === undefined || !(event.target as HTMLElement).matches('[data-row]')) return;
    // Otherwise the browser would scroll the list as well.
    event.preventDefault();
    focusAt(target);
  };
  const addWorkspace = async () => {
    // Goes on to a new chat only if a folder was really taken up. After a falsy result the open
    // chat stays.
    if (await workInFolder()) openChat(null);
  };
  // Chats without an entry count as 0: waits of 2, none and 1 give 3.
  const waitCount = (ids: readonly HarnessSessionId[]) =>
    ids.reduce((sum, id) => sum + (waits.get(id)?.length ?? 0), 0);

  // The active row stays mounted when it scrolls out of view, as the focus would be lost with its
  // element. A folded group shows the sum of its chats' waits, an expanded one passes 0 because
  // each chat shows its own. Below the rows stands the first remark that applies: a failure with a
  // retry, a link to read more, nothing if there are rows, a skeleton while loading, or the reason
  // why the list is empty.
  return (
    <section className={css.list} aria-label={t('chats.list.label')}>
      <div className={css.tools}>
        <SearchField
          label={t(archived ? 'chats.list.searchArchived' : 'chats.list.search')}
          maxLength={MAX_TITLE_LENGTH}
          value={typed}
          onChange={setTyped}
        />
        <IconButton
          small
          icon={Archive}
          label={t('chats.list.archived')}
          aria-pressed={archived}
          onClick={() => setArchived(!archived)}
        />
        <IconButton
          small
          icon={FolderPlus}
          label={t('chats.workspace.add')}
          onClick={() => void addWorkspace()}
        />
      </div>
      <div ref={list} className={css.rows} onFocus={onFocus} onKeyDown={onKeyDown}>
        {rows.length > 0 && (
          <Virtualizer ref={virtual} as="ul" item="li" data={rows} keepMounted={[active]}>
            {(row, index) => (
              <div key={row.key} data-key={row.key}>
                {row.kind === 'group' ? (
                  <GroupHead
                    row={row}
                    waiting={row.expanded ? 0 : waitCount(row.sessions.map(({ id }) => id))}
                    tabIndex={index === active ? 0 : -1}
                  />
                ) : (
                  <ChatEntry
                    row={row}
                    selected={row.session.id === selectedId}
                    waiting={waitCount([row.session.id])}
                    tabIndex={index === active ? 0 : -1}
                  />
                )}
              </div>
            )}
          </Virtualizer>
        )}
        {status === 'failed' ? (
          <p className={css.remark} role="alert">
            {t('chats.list.failed')}{' '}
            <LinkButton onClick={() => void chats.readLocal()}>{t('common.retry')}</LinkButton>
          </p>
        ) : cursor !== null ? (
          <p className={css.remark}>
            <LinkButton onClick={() => void chats.directory.readMore()}>{t('chats.list.more')}</LinkButton>
          </p>
        ) : rows.length > 0 ? null : status === 'loading' ? (
          <SkeletonRows count={5} />
        ) : (
          <p className={css.remark}>
            {t(
              query !== '' ? 'chats.list.noMatch' : archived ? 'chats.list.noneArchived' : 'chats.list.none',
            )}
          </p>
        )}
      </div>
    </section>
  );
}
