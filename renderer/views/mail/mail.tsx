/*
 * Lays out the mail view: folders, list of conversations and reading pane, with search, filter and
 * the dialog for new mail around them. The chosen place, filter and delayed search text form the
 * query for the list. The selection in that list decides what the pane shows: a hint for none, the
 * conversation for one, joint actions for several. Changing the place or the search text clears
 * the selection. Two width limits decide whether the folders become selects and whether list and
 * pane take turns.
 */
import { MailOpen, Mails, SquarePen } from 'lucide-react';
import { useState } from 'react';
import { MAIL_CALENDAR_LIMITS as LIMITS } from '../../../main/contracts/mail/fields.ts';
import type { MailAccount, MailMessage } from '../../../main/contracts/mail/mail-records.ts';
import type { MailListQuery } from '../../../main/contracts/mail/mail-requests.ts';
import { useDelayed } from '../../data/delayed.ts';
import { useKeptState } from '../../data/kept.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { Switcher } from '../../parts/choices.tsx';
import { SearchField } from '../../parts/field.tsx';
import { focusIfLost, focusSoon } from '../../parts/focus.ts';
import { ViewFrame } from '../../parts/frame.tsx';
import { Select } from '../../parts/menu.tsx';
import { useNarrow } from '../../parts/narrow.ts';
import { Empty } from '../../parts/states.tsx';
import { AreaChat } from '../chats/area/area-chat.tsx';
import { useServiceReading } from '../mail-calendar/calls.ts';
import { AccountNotice, ConnectedPage, RefreshButton } from '../mail-calendar/page.tsx';
import { ThreadActions } from './actions.tsx';
import { FolderColumn, FolderSelect, inboxOf, useFolders, type Place } from './folders.tsx';
import css from './mail.module.css';
import { Conversation } from './reading/conversation.tsx';
import { ThreadList, useThreads } from './thread-list.tsx';
import { useNewMail } from './writing/new-mail.tsx';

/**
 * The order here is the order of the choices on screen, and each value also needs a text under
 * mail.filters.
 */
const FILTERS = ['all', 'unread', 'needs_reply', 'attachments'] as const;
const SEARCH_PAUSE_MS = 400;
/**
 * Limits how many chosen conversations are named to the chat in the foot, however many are
 * selected.
 */
const MAX_NAMED_THREADS = 10;
/**
 * The larger limit is for the folder column, the smaller one for showing list and pane side by
 * side. At a width of 1000 the folders are selects, but the list still stands beside the pane.
 */
const FOLDER_COLUMN_WIDTH = 1180;
const TWO_COLUMN_WIDTH = 940;

export default function Mail() {
  const accounts = useServiceReading('mail', 'mailAccounts');
  return (
    <ConnectedPage scope="mail" accounts={accounts}>
      {(ready) => <Mailboxes accounts={ready} />}
    </ConnectedPage>
  );
}

/**
 * The tuple type promises at least one account, which the fallback to accounts[0] relies on.
 */
function Mailboxes({ accounts }: { readonly accounts: readonly [MailAccount, ...MailAccount[]] }) {
  const { t } = useTexts();
  const compact = useNarrow(FOLDER_COLUMN_WIDTH);
  const stepwise = useNarrow(TWO_COLUMN_WIDTH);
  // Null means that nothing was chosen yet. The place is kept under a key, unlike the filter,
  // search and selection, which start afresh when the view is mounted again.
  const [chosen, setChosen] = useKeptState<Place | null>('mail:place', () => null);
  const [filter, setFilter] = useState<MailListQuery['filter']>('all');
  const [typed, setTyped] = useState('');
  const [selection, setSelection] = useState<readonly string[]>([]);
  const [lastRead, setLastRead] = useState<MailMessage | null>(null);
  // Control characters become spaces before trimming, and an empty result becomes null, which
  // means no search. The delay keeps the list from being queried for every key typed.
  const search = useDelayed(typed.replace(/\p{Cc}/gu, ' ').trim(), SEARCH_PAUSE_MS) || null;

  const account = accounts.find(({ id }) => id === chosen?.accountId) ?? accounts[0];
  // A kept place may name an account that is no longer connected. Then both account and place fall
  // back together, so that a folder id is never combined with a foreign account.
  const place = account.id === chosen?.accountId ? chosen : inboxOf(account);
  const folders = useFolders(account);
  const folder = folders.find(({ id }) => id === place.folderId);
  const list = useThreads({ ...place, filter, search });
  const threads = list.value?.threads ?? [];
  const newMail = useNewMail(accounts, account);

  // The selected ids belong to the list of the old place, so they are dropped with it. Filter and
  // search text stay.
  const choosePlace = (next: Place) => {
    setChosen(next);
    setSelection([]);
  };
  // Without an id, the focus goes to the list itself.
  const rowOf = (id: string | undefined) =>
    document.getElementById(id === undefined ? 'mail-threads' : `thread-${id}`);
  const close = () => {
    setSelection([]);
    // The callback still sees the selection from before it was cleared, and so finds the row that
    // was open. Of several, it takes the first in the order of the list.
    focusSoon(() => rowOf(threads.find(({ id }) => selection.includes(id))?.id));
  };
  /** The chosen conversations have left the list: the focus goes to their neighbour. */
  const leave = () => {
    // The first chosen row's position, applied to the remaining rows, gives the row that moves up.
    // With a, b, c, d and b, c chosen, position 1 in a, d is d. With c, d chosen, position 2 in a,
    // b is empty, so the last one, b, is taken. If nothing remains, the list gets the focus.
    const position = threads.findIndex(({ id }) => selection.includes(id));
    const rest = threads.filter(({ id }) => !selection.includes(id));
    // Clears only the selection that this call was made for. If the member has chosen something
    // else in the meantime, the array is another one and stays.
    setSelection((current) => (current === selection ? [] : current));
    focusIfLost(() => rowOf((rest[position] ?? rest.at(-1))?.id));
  };

  const filters = {
    label: t('mail.filter'),
    value: filter,
    options: FILTERS.map((value) => ({ value, label: t(`mail.filters.${value}`) })),
    onChange: setFilter,
  };
  // Undefined when nothing is selected. With several selected it merely shows that there is a
  // selection; the pane then uses the whole array.
  const [openId] = selection;
  const isReading = stepwise && openId !== undefined;
  // What the chat is told about: the mailbox first, then the selected conversations that are in
  // the loaded list. A message id is added only where the last message read belongs to that
  // conversation, since lastRead outlives a change of selection.
  const resources = [
    { kind: 'mailbox', label: account.address, reference: { provider: account.provider } },
    ...threads
      .filter(({ id }) => selection.slice(0, MAX_NAMED_THREADS).includes(id))
      .map(({ id, subject }) => ({
        kind: 'mail_thread',
        label: subject || t('mail.noSubject'),
        // Outlook's tools find a mail by its message alone.
        reference: { threadId: id, ...(lastRead?.threadId === id && { messageId: lastRead.id }) },
      })),
  ];
  // Shared by the actions for several conversations and by the single conversation, so both report
  // through the same leave.
  const context = { account, folders, folder, onLeft: leave };
  return (
    <ViewFrame
      title={t('navigation.email')}
      {...(isReading && { onBack: close })}
      beside={!compact && <Switcher {...filters} />}
      strip={<AccountNotice scope="mail" />}
      foot={<AreaChat resources={resources} />}
      actions={
        <>
          <SearchField
            label={t(account.provider === 'outlook' ? 'mail.searchSubjects' : 'mail.search')}
            value={typed}
            maxLength={LIMITS.search}
            onChange={(text) => {
              setTyped(text);
              // Cleared at once, not after the pause, so no conversation stays open while the text
              // for a new list is being typed.
              setSelection([]);
            }}
          />
          <RefreshButton scope="mail" />
          <Button small onClick={newMail.open}>
            <SquarePen size={14} strokeWidth={1.75} aria-hidden="true" />
            {t('mail.new')}
          </Button>
        </>
      }
    >
      <div className={css.columns}>
        {!compact && <FolderColumn accounts={accounts} place={place} onChoose={choosePlace} />}
        <div className={css.list} hidden={isReading}>
          {compact && (
            <div className={css.pickers}>
              <FolderSelect accounts={accounts} folders={folders} place={place} onChoose={choosePlace} />
              <Select look="quiet" {...filters} />
            </div>
          )}
          <ThreadList
            list={list}
            selection={selection}
            opensOnMove={!stepwise}
            ownDrafts={folder?.role === 'drafts' ? account.address : null}
            emptyText={t(
              search !== null && account.provider === 'outlook'
                ? 'mail.noSubjectMatch'
                : filter !== 'all' || search !== null
                  ? 'mail.noMatch'
                  : 'mail.empty',
            )}
            onSelect={setSelection}
          />
        </div>
        <section
          className={css.pane}
          aria-label={t('mail.conversation')}
          hidden={stepwise && !isReading}
          tabIndex={-1}
          data-region
        >
          {openId === undefined ? (
            <Empty small icon={MailOpen} title={t('mail.choose')} />
          ) : selection.length > 1 ? (
            <>
              <ThreadActions {...context} threads={threads.filter(({ id }) => selection.includes(id))} />
              <Empty small icon={Mails} title={t('mail.chosen', { count: selection.length })} />
            </>
          ) : (
            <Conversation
              key={`${account.id}:${openId}`}
              {...context}
              threadId={openId}
              listed={threads.find(({ id }) => id === openId)}
              takesFocus={stepwise}
              onWrite={newMail.openWith}
              onRead={setLastRead}
            />
          )}
        </section>
      </div>
      {newMail.dialog}
    </ViewFrame>
  );
}
