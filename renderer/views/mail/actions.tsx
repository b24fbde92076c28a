/*
 * Offers the buttons and menus that file, label, mark and star the chosen conversations. Every
 * change goes through apply, which sends one request for all of them and warns when it fails.
 * Filing takes a longer way: fileIn or moveTo picks the action, and move prepares an "Undo",
 * applies the action, reports through onLeft that the conversations are gone from the folder, and
 * shows a notice. Labels, read state and stars come from the threads passed in, so a change shows
 * only once the parent hands down new ones.
 */
import { Archive, FolderInput, Mail, MailOpen, Plus, Star, Tag, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { MAIL_CALENDAR_LIMITS as LIMITS } from '../../../main/contracts/mail/fields.ts';
import type {
  MailAccount,
  MailFolder,
  MailFolderRole,
  MailThreadSummary,
} from '../../../main/contracts/mail/mail-records.ts';
import type { MailThreadAction } from '../../../main/contracts/mail/mail-requests.ts';
import { useTexts } from '../../i18n/context.tsx';
import { IconButton } from '../../parts/button.tsx';
import { Menu, MenuItem } from '../../parts/menu.tsx';
import { NameDialog } from '../../parts/name-dialog.tsx';
import { useToast } from '../../parts/toasts.tsx';
import { useUndoOffers, type UndoOffer } from '../../parts/undo.ts';
import { failureText, useCall } from '../mail-calendar/calls.ts';
import { FolderMark, folderName } from './folders.tsx';
import css from './mail.module.css';

/**
 * Folders of other roles, such as the drafts, the sent and the starred ones, are not offered as a
 * place to move to.
 */
const DESTINATIONS: readonly MailFolderRole[] = ['inbox', 'archive', 'spam', 'trash', 'label'];

/** Where the chosen conversations lie. */
export interface ThreadContext {
  readonly account: MailAccount;
  readonly folders: readonly MailFolder[];
  readonly folder: MailFolder | undefined;
  /** They have left that folder. */
  readonly onLeft: () => void;
}

export function ThreadActions(props: ThreadContext & { readonly threads: readonly MailThreadSummary[] }) {
  const { account, folders, folder, threads, onLeft } = props;
  const { t } = useTexts();
  const call = useCall();
  const toast = useToast();
  const [working, setWorking] = useState(false);
  const [naming, setNaming] = useState(false);
  const isGmail = account.provider === 'gmail';
  // The key holds the account, so a later ThreadActions for the same account can withdraw an offer
  // that an earlier one made.
  const undos = useUndoOffers(`mail:${account.id}`);

  // folderId is where the conversations lie now: the open folder, unless an undo names the folder
  // they were moved to. Resolves to whether the service accepted the action, and does not reject
  // for a refusal.
  const apply = async (action: MailThreadAction, folderId = folder?.id, undo?: UndoOffer) => {
    setWorking(true);
    const threadIds = threads.map(({ id }) => id);
    const request = { accountId: account.id, folderId, threadIds, undo: undo !== undefined, action };
    const outcome = await call('applyThreadAction', request);
    setWorking(false);
    // A failed undo carries its own offer into the warning, so it can be tried again; for other
    // actions undo is undefined and adds nothing.
    if (!outcome.ok) toast({ tone: 'warning', text: failureText(outcome, t), ...undo });
    return outcome.ok;
  };
  // The undo keeps the threads and the folder of the render in which the move began, so it works
  // on those even when others are chosen by then. Archiving from the inbox sends folderId "INBOX"
  // with kind "archive"; its undo sends folderId "ARCHIVE", undo true and a move to "INBOX".
  const move = async (action: MailThreadAction, target: MailFolder) => {
    // It knows only the folder that the conversations go to, so their next filing withdraws it.
    const undo = undos.offer(
      threads.map(({ id }) => id),
      t('mail.undo'),
      (again) => folder && void apply({ kind: 'move', folderId: folder.id }, target.id, again),
    );
    // apply has already shown the warning, and the conversations still lie in the folder, so
    // onLeft must not be called.
    if (!(await apply(action))) return;
    // A Gmail conversation stays among the starred and the sent ones, and when it is archived also under its labels.
    const isElsewhereToo =
      isGmail &&
      target.role !== 'trash' &&
      target.role !== 'spam' &&
      (folder?.role === 'starred' ||
        folder?.role === 'sent' ||
        (folder?.role === 'label' && action.kind === 'archive'));
    // Archiving from a Gmail label therefore leaves the conversation in the list, while moving it
    // from that label to another, or to the trash, takes it out.
    if (!isElsewhereToo) onLeft();
    // Outlook gives moved messages new ids, so they are moved back from where they are now.
    const canUndo = isGmail && folder?.role === 'inbox';
    // Where canUndo is false, the offer made above is not shown, as spreading false adds no
    // fields.
    toast({
      tone: 'success',
      text: t('mail.moved', { folder: folderName(target, t) }),
      ...(canUndo && undo),
    });
  };
  const moveTo = (target: MailFolder) => {
    const { role, id } = target;
    // Trash and archive are actions of their own and name no folder; any other target, such as
    // spam or a label, is a move to its id.
    const kind = role === 'trash' || role === 'archive' ? role : 'move';
    return move(kind === 'move' ? { kind, folderId: id } : { kind }, target);
  };
  const fileIn = (role: 'archive' | 'trash') => {
    const target = folders.find((one) => one.role === role);
    // An account without a folder of this role sends no request.
    if (target) void moveTo(target);
  };
  // True only if all the chosen conversations have the label. If two of three have it, the item is
  // unticked and choosing it adds the label to all three; once all have it, choosing it removes it
  // from all.
  const hasLabel = (name: string) => threads.every(({ labels }) => labels.includes(name));
  const label = (name: string, on: boolean) =>
    void apply({ kind: 'labels', add: on ? [name] : [], remove: on ? [] : [name] });

  // Gmail's labels are also its folders of that role, so they can be offered before any
  // conversation has them. For other providers the menu knows only the labels on the chosen
  // conversations.
  const ownLabels = isGmail ? folders.filter(({ role }) => role === 'label').map(({ name }) => name) : [];
  // The set keeps a label that is both a folder and on a conversation from being listed twice.
  const labels = [...new Set([...ownLabels, ...threads.flatMap((thread) => thread.labels)])];
  // One unread conversation is enough to offer "mark read" for all, whereas one without a star is
  // enough to offer the star. Both actions then bring a mixed choice to the same state.
  const unread = threads.some((thread) => thread.unread);
  const starred = threads.every((thread) => thread.starred);
  // Off while a request is under way, so a second click cannot file the same conversations again.
  // With nothing chosen the tests by every() above are true, which has no effect because the
  // buttons are off.
  const button = { small: true, off: working || threads.length === 0 };
  // Gmail archives a conversation by taking it out of the inbox, where no draft lies.
  const canArchive = folder?.role !== 'archive' && !(isGmail && folder?.role === 'drafts');
  return (
    <div role="group" aria-label={t('mail.actions')} className={css.actions}>
      {canArchive && (
        <IconButton {...button} label={t('mail.archive')} onClick={() => fileIn('archive')} icon={Archive} />
      )}
      {folder?.role !== 'trash' && (
        <IconButton {...button} label={t('mail.trash')} onClick={() => fileIn('trash')} icon={Trash2} />
      )}
      <Menu label={t('mail.move')} button={<IconButton small label={t('mail.move')} icon={FolderInput} />}>
        {folders
          .filter(({ role, id }) => DESTINATIONS.includes(role) && id !== folder?.id)
          .filter(({ role }) => canArchive || role !== 'archive')
          .map((target) => (
            <MenuItem
              key={target.id}
              mark={<FolderMark folder={target} />}
              off={button.off}
              onSelect={() => void moveTo(target)}
            >
              {folderName(target, t)}
            </MenuItem>
          ))}
      </Menu>
      <Menu label={t('mail.labels')} button={<IconButton small label={t('mail.labels')} icon={Tag} />}>
        {labels.map((name) => (
          <MenuItem
            key={name}
            chosen={hasLabel(name)}
            off={button.off}
            onSelect={() => label(name, !hasLabel(name))}
          >
            {name}
          </MenuItem>
        ))}
        <MenuItem icon={Plus} onSelect={() => setNaming(true)}>
          {t('mail.newLabel')}
        </MenuItem>
      </Menu>
      {/* The Outlook connector has no tool for these two. */}
      {isGmail && (
        <>
          <IconButton
            {...button}
            label={t(unread ? 'mail.markRead' : 'mail.markUnread')}
            onClick={() => void apply({ kind: 'mark_read', read: unread })}
            icon={unread ? MailOpen : Mail}
          />
          <IconButton
            {...button}
            className={css.star}
            label={t(starred ? 'mail.unstar' : 'mail.star')}
            onClick={() => void apply({ kind: 'star', starred: !starred })}
          >
            <Star size={16} strokeWidth={1.75} fill={starred ? 'currentColor' : 'none'} aria-hidden="true" />
          </IconButton>
        </>
      )}
      {naming && (
        <NameDialog
          title={t('mail.newLabel')}
          label={t('mail.labelName')}
          maxLength={LIMITS.name}
          onSave={async (name) => {
            // Control characters, such as a pasted tab, become spaces before the name is sent.
            label(name.replace(/\p{Cc}/gu, ' '), true);
            // Returns before the request is answered, so a refusal appears as the warning from
            // apply and not in the dialog.
            return null;
          }}
          onClose={() => setNaming(false)}
        />
      )}
    </div>
  );
}
