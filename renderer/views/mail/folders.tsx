/*
 * Draws the folders of the mail accounts in two forms: a column of buttons grouped by account, and
 * a pair of selects for a window without room for the column. Both report a choice as a Place
 * through onChoose and keep no state of their own, so the caller owns the current place and passes
 * it back in. The column reads the folders of each account itself, while the selects are handed
 * those of the current account. Both take a folder's name and mark from the same helpers, so it
 * looks alike in either form.
 */
import {
  Archive,
  CalendarClock,
  Clock,
  FilePen,
  Folder,
  Inbox,
  Send,
  ShieldAlert,
  Star,
  Trash2,
  type LucideIcon,
} from 'lucide-react';
import { Fragment } from 'react';
import type { MailAccount, MailFolder, MailFolderRole } from '../../../main/contracts/mail/mail-records.ts';
import { useTexts } from '../../i18n/context.tsx';
import type { Translate } from '../../i18n/texts.ts';
import { Attention } from '../../parts/marks.tsx';
import { Select } from '../../parts/menu.tsx';
import { useServiceReading } from '../mail-calendar/calls.ts';
import css from './mail.module.css';

/**
 * A folder id means something only together with its account: two accounts of one provider both
 * have the same inbox id.
 */
export interface Place {
  readonly accountId: string;
  readonly folderId: string;
}

/**
 * Typed as a full Record, so a role added to MailFolderRole does not compile until it has an icon
 * here.
 */
const ICONS: Readonly<Record<MailFolderRole, LucideIcon>> = {
  inbox: Inbox,
  starred: Star,
  snoozed: Clock,
  sent: Send,
  drafts: FilePen,
  scheduled: CalendarClock,
  archive: Archive,
  spam: ShieldAlert,
  trash: Trash2,
  label: Folder,
};

/**
 * Built from the account alone, so there is a valid place to show before the list of folders has
 * been read. The case matters: 'INBOX' for Gmail, 'inbox' otherwise.
 */
export const inboxOf = ({ id, provider }: MailAccount): Place => ({
  accountId: id,
  folderId: provider === 'gmail' ? 'INBOX' : 'inbox',
});

/**
 * Only a label shows the name that came with it. The other roles are translated, so each of them
 * needs a text under mail.folders.
 */
export const folderName = ({ role, name }: MailFolder, t: Translate) =>
  role === 'label' ? name : t(`mail.folders.${role}`);

/**
 * Without a value, the result is a new empty array on every render, so it should not serve as a
 * dependency of an effect.
 */
export function useFolders({ id }: MailAccount): readonly MailFolder[] {
  return useServiceReading('mail', 'mailFolders', { accountId: id }).value ?? [];
}

/**
 * A folder with a colour gets a swatch in place of its icon, whatever its role.
 */
export function FolderMark({ folder: { role, color } }: { readonly folder: MailFolder }) {
  const Icon = ICONS[role];
  return color ? (
    <span className={css.swatch} style={{ background: color }} />
  ) : (
    <Icon size={16} strokeWidth={1.75} aria-hidden="true" />
  );
}

interface FoldersProps {
  readonly accounts: readonly MailAccount[];
  readonly place: Place;
  readonly onChoose: (place: Place) => void;
}

export function FolderColumn({ accounts, ...props }: FoldersProps) {
  return (
    <nav className={css.folders} aria-label={useTexts().t('mail.folderList')}>
      {accounts.map((account) => (
        <AccountFolders key={account.id} account={account} namesProvider={accounts.length > 1} {...props} />
      ))}
    </nav>
  );
}

/** One address may have a mailbox at both providers. */
export const accountName = ({ provider, address }: MailAccount) =>
  [provider === 'gmail' ? 'Gmail' : 'Outlook', address].filter(Boolean).join(' · ');

interface AccountFoldersProps extends Omit<FoldersProps, 'accounts'> {
  readonly account: MailAccount;
  readonly namesProvider: boolean;
}

function AccountFolders({ account, namesProvider, place, onChoose }: AccountFoldersProps) {
  const { t, numbers } = useTexts();
  const folders = useFolders(account);
  // The heading is put before this one folder, found by identity, so it appears at most once, and
  // not at all without labels. It divides the list properly as long as the labels come after the
  // other folders.
  const firstLabel = folders.find(({ role }) => role === 'label');
  const name = namesProvider ? accountName(account) : account.displayName;
  return (
    <div role="group" aria-label={name}>
      <p className={css.account} title={name}>
        {name}
      </p>
      {folders.map((folder) => (
        <Fragment key={folder.id}>
          {folder === firstLabel && (
            <p className={css.labels}>
              {t(account.provider === 'gmail' ? 'mail.labels' : 'mail.folderList')}
            </p>
          )}
          <button
            type="button"
            className={css.folder}
            aria-current={account.id === place.accountId && folder.id === place.folderId}
            onClick={() => onChoose({ accountId: account.id, folderId: folder.id })}
          >
            <FolderMark folder={folder} />
            <span className={css.cut}>{folderName(folder, t)}</span>
            {folder.unread > 0 &&
              (folder.role === 'scheduled' ? (
                <Attention
                  count={folder.unread}
                  label={t('mail.outbox.failedCount', { count: folder.unread })}
                />
              ) : (
                <span className={css.count}>{numbers.format(folder.unread)}</span>
              ))}
          </button>
        </Fragment>
      ))}
    </div>
  );
}

/** The column's choices, for a window without room for it. */
export function FolderSelect(props: FoldersProps & { readonly folders: readonly MailFolder[] }) {
  // Choosing an account leads to its inbox, because the folder id of the previous account cannot
  // be carried over. An id that matches no account calls nothing. Choosing a folder keeps the
  // account and replaces the folder id alone.
  const { accounts, folders, place, onChoose } = props;
  const { t, numbers } = useTexts();
  return (
    <>
      {accounts.length > 1 && (
        <Select
          look="quiet"
          label={t('mail.account')}
          value={place.accountId}
          options={accounts.map((account) => ({ value: account.id, label: accountName(account) }))}
          onChange={(id) =>
            accounts
              .filter((account) => account.id === id)
              .map(inboxOf)
              .forEach(onChoose)
          }
        />
      )}
      {folders.length > 0 && (
        <Select
          look="quiet"
          label={t('mail.folderList')}
          value={place.folderId}
          options={folders.map((folder) => ({
            value: folder.id,
            label: folderName(folder, t) + (folder.unread > 0 ? ` (${numbers.format(folder.unread)})` : ''),
            icon: <FolderMark folder={folder} />,
          }))}
          onChange={(folderId) => onChoose({ ...place, folderId })}
        />
      )}
    </>
  );
}
