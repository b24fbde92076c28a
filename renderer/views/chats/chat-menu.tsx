/*
 * Offers the commands for one chat in a menu and holds the dialogs for renaming and deleting it.
 * What can be chosen follows from the session's lifecycle, from whether it is busy and from
 * whether it has messages; the pin comes from the navigation state instead. The menu items call
 * the chat commands directly or open a dialog, which then runs its command and shows the failure
 * sentence that it returns.
 */
import {
  Archive,
  ArchiveRestore,
  Download,
  FoldVertical,
  GitFork,
  Pencil,
  Pin,
  PinOff,
  Trash2,
} from 'lucide-react';
import { useState } from 'react';
import type { HarnessSession } from '../../../main/contracts/harness/sessions.ts';
import { useCellValue } from '../../data/cell.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Confirmation } from '../../parts/dialog.tsx';
import { MenuItem, MenuLine } from '../../parts/menu.tsx';
import { MoreMenu } from '../../parts/more-menu.tsx';
import { NameDialog } from '../../parts/name-dialog.tsx';
import { useChatCommands } from './commands.ts';
import { useChats } from './state/context.tsx';
import { isBusy } from './state/directory.ts';
import { ChatTaskItem } from './task-item.tsx';
import { chatTitle, MAX_TITLE_LENGTH } from './titles.ts';

/**
 * The dialogs are siblings of the menu, not children, so they do not depend on the menu's content
 * staying mounted after a choice.
 */
export function ChatMenu({ session }: { readonly session: HarnessSession }) {
  const { t } = useTexts();
  const commands = useChatCommands(session);
  const pinned = useCellValue(useChats().navigation, ({ pinnedSessionIds }) =>
    pinnedSessionIds.includes(session.id),
  );
  // One state for both dialogs, so they can never be open together.
  const [dialog, setDialog] = useState<'rename' | 'delete' | null>(null);
  // Archived chats cannot be pinned, forked or compacted. Archiving through the commands also
  // removes the pin, so the two states normally do not meet.
  const archived = session.lifecycle === 'archived';
  // Busy blocks forking, compacting and archiving, but not restoring: with busy and archived both
  // true, "busy && !archived" is false and the item stays usable.
  const busy = isBusy(session);
  // The strict comparison matters: while hasMessages is undefined the chat does not count as
  // empty, so fork, compact and export are not blocked for a chat whose content is unknown.
  const empty = session.hasMessages === false;
  // Serves as the starting name in the rename dialog and names the chat in the question before
  // deletion.
  const title = chatTitle(session, t);
  return (
    <>
      <MoreMenu>
        <MenuItem icon={Pencil} onSelect={() => setDialog('rename')}>
          {t('chats.rename')}
        </MenuItem>
        <MenuItem icon={pinned ? PinOff : Pin} off={archived} onSelect={() => commands.pin(!pinned)}>
          {t(pinned ? 'chats.unpin' : 'chats.pin')}
        </MenuItem>
        <ChatTaskItem session={session} />
        <MenuItem icon={GitFork} off={busy || empty || archived} onSelect={() => void commands.fork()}>
          {t('chats.fork')}
        </MenuItem>
        <MenuItem
          icon={FoldVertical}
          off={busy || empty || archived}
          onSelect={() => void commands.compact()}
        >
          {t('chats.compact')}
        </MenuItem>
        <MenuItem icon={Download} off={empty} onSelect={() => void commands.exportToFile()}>
          {t('chats.export')}
        </MenuItem>
        <MenuLine />
        <MenuItem
          icon={archived ? ArchiveRestore : Archive}
          off={busy && !archived}
          onSelect={() => void commands.setLifecycle(archived ? 'active' : 'archived')}
        >
          {t(archived ? 'chats.unarchive' : 'chats.archive')}
        </MenuItem>
        <MenuItem icon={Trash2} critical onSelect={() => setDialog('delete')}>
          {t('common.delete')}
        </MenuItem>
      </MoreMenu>
      {dialog === 'rename' && (
        <NameDialog
          title={t('chats.renameTitle')}
          label={t('chats.name')}
          name={title}
          maxLength={MAX_TITLE_LENGTH}
          onSave={commands.rename}
          onClose={() => setDialog(null)}
        />
      )}
      {dialog === 'delete' && (
        <Confirmation
          title={t('chats.deleteTitle')}
          text={t('chats.deleteText', { title })}
          action={t('chats.deleteAction')}
          critical
          onConfirm={() => commands.remove()}
          onClose={() => setDialog(null)}
        />
      )}
    </>
  );
}
