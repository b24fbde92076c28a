/*
 * Draws the heading of a group in the chat list and, for a workspace, the menu beside it. A click
 * on the heading changes the shared navigation, from which listRows builds the rows anew, so the
 * fold state isn't held here. The menu acts on the shared workspaces and on the place of the new
 * chat. Failures of pinning and moving go to useReportFailure, while those of renaming and closing
 * return to the open dialog as text.
 */
import {
  ArrowDown,
  ArrowUp,
  ChevronRight,
  FolderMinus,
  MessageSquare,
  Pencil,
  Pin,
  PinOff,
  Plus,
  TriangleAlert,
} from 'lucide-react';
import { useState } from 'react';
import {
  MAX_PINNED_HARNESS_WORKSPACES,
  PRIVATE_PROJECT_FOLDER,
  type HarnessWorkspace,
} from '../../../../main/contracts/harness/workspaces.ts';
import { useCell } from '../../../data/cell.ts';
import { useTexts } from '../../../i18n/context.tsx';
import type { Translate } from '../../../i18n/texts.ts';
import { Confirmation } from '../../../parts/dialog.tsx';
import { Attention } from '../../../parts/marks.tsx';
import { MenuItem, MenuLine } from '../../../parts/menu.tsx';
import { MoreMenu } from '../../../parts/more-menu.tsx';
import { NameDialog } from '../../../parts/name-dialog.tsx';
import { ProjectIcon } from '../../../parts/project-icon.tsx';
import { useReportFailure } from '../commands.ts';
import { useChats, useOpenChat } from '../state/context.tsx';
import { failureKey } from '../state/failures.ts';
import type { Result } from '../state/relay.ts';
import { MAX_WORKSPACE_NAME_LENGTH } from '../state/workspaces.ts';
import css from './list.module.css';
import { withExpanded, type GroupRow } from './rows.ts';

/** The folder of the Private project has the same name on every computer, so it is shown in the member's language. */
function shownName({ displayName }: HarnessWorkspace, t: Translate): string {
  return displayName === PRIVATE_PROJECT_FOLDER ? t('projects.private') : displayName;
}

interface GroupHeadProps {
  readonly row: GroupRow;
  /** What waits in the chats that are folded away. */
  readonly waiting: number;
  readonly tabIndex: number;
}

export function GroupHead({ row: { group, expanded }, waiting, tabIndex }: GroupHeadProps) {
  const { t } = useTexts();
  const { navigation } = useChats();
  // The pinned group can't be folded, so its heading is no button, yet it carries `data-row` so
  // that the arrow keys can stop there. Returning early also narrows `group` to what withExpanded
  // accepts.
  if (group === 'pinned') {
    return (
      <div className={css.head}>
        <h2 data-row tabIndex={tabIndex} className={css.group}>
          {t('chats.list.pinned')}
        </h2>
      </div>
    );
  }
  // Null stands for the group of chats that belong to no open workspace. It gets a fixed name and
  // no menu.
  const workspace = group === 'general' ? null : group;
  const name = workspace ? shownName(workspace, t) : t('chats.list.general');
  // The general group has no folder that could be missing, so it counts as ready.
  const missing = (workspace?.availability ?? 'ready') !== 'ready';
  return (
    <div className={css.head}>
      <h2>
        <button
          type="button"
          data-row
          tabIndex={tabIndex}
          aria-expanded={expanded}
          className={css.group}
          onClick={() => navigation.change((value) => withExpanded(value, group, !expanded))}
        >
          {workspace ? (
            <ProjectIcon project={{ icon: workspace.icon, kind: 'shared' }} size={14} />
          ) : (
            <MessageSquare size={14} strokeWidth={1.75} aria-hidden="true" />
          )}
          <span className={css.name} title={name}>
            {name}
          </span>
          {missing && (
            <span
              role="img"
              aria-label={t('chats.workspace.missing')}
              title={t('chats.workspace.missing')}
              className={css.mark}
            >
              <TriangleAlert size={14} strokeWidth={1.75} color="var(--warning)" aria-hidden="true" />
            </span>
          )}
          {!expanded && <ChevronRight size={14} strokeWidth={1.75} aria-hidden="true" />}
          {waiting > 0 && <Attention count={waiting} label={t('shell.waiting', { count: waiting })} />}
        </button>
      </h2>
      {workspace && <WorkspaceMenu workspace={workspace} tabIndex={tabIndex} />}
    </div>
  );
}

function WorkspaceMenu({
  workspace,
  tabIndex,
}: {
  readonly workspace: HarnessWorkspace;
  /**
   * The same value as on the heading, so that Tab reaches the menu of the active row and no other.
   */
  readonly tabIndex: number;
}) {
  const { t } = useTexts();
  const { workspaces, newChat } = useChats();
  const openChat = useOpenChat();
  const report = useReportFailure();
  const all = useCell(workspaces.state);
  // One state for both dialogs, so they can't be open together.
  const [dialog, setDialog] = useState<'rename' | 'close' | null>(null);
  const pinned = workspace.pinnedAt !== null;
  // The workspaces with the same pinned state, this one included. Moving works within these, so a
  // workspace never crosses from the pinned ones to the others by a move.
  const peers = all.filter(({ pinnedAt }) => (pinnedAt !== null) === pinned);
  const place = peers.findIndex(({ id }) => id === workspace.id);
  // For an unpinned workspace the peers are the unpinned ones, so the rest are pinned: of 8
  // workspaces with 5 peers, 3 are pinned. A pinned workspace is exempt, as it must be possible to
  // unpin it at the limit.
  const noMorePins = !pinned && all.length - peers.length >= MAX_PINNED_HARNESS_WORKSPACES;
  // Null means success, anything else is the text that the dialog gets.
  const refusal = (result: Result<unknown>) => (result.ok ? null : t(failureKey(result.code)));
  const close = async () => {
    const closed = await workspaces.close(workspace);
    // A new chat that was to begin in the closed workspace loses that place, as it would otherwise
    // point to a workspace that is no longer open. If closing failed, the place is kept.
    if (closed.ok && newChat.workspace.get() === workspace.id) newChat.placeIn(null);
    return refusal(closed);
  };
  // A move names the peer that the workspace shall stand before. Among A, B, C and D, moving B up
  // names A and moving B down names D, since B has to pass C. Moving C down names undefined, as
  // nothing follows it then. Both ends turn their item off, so the index never falls below 0. The
  // rename dialog starts from the stored name, while titles and labels show the translated one.
  return (
    <>
      <MoreMenu
        portal
        label={t('chats.workspace.menu', { name: shownName(workspace, t) })}
        tabIndex={tabIndex}
        className={css.more}
      >
        <MenuItem
          icon={Plus}
          onSelect={() => {
            // The place is set before the page changes, so the new chat already has its workspace
            // when it is shown.
            newChat.placeIn(workspace.id);
            openChat(null);
          }}
        >
          {t('chats.workspace.newChat')}
        </MenuItem>
        <MenuItem icon={Pencil} onSelect={() => setDialog('rename')}>
          {t('chats.rename')}
        </MenuItem>
        <MenuItem
          icon={pinned ? PinOff : Pin}
          off={noMorePins}
          onSelect={() => void workspaces.pin(workspace, !pinned).then(report)}
        >
          {t(pinned ? 'chats.unpin' : 'chats.pin')}
        </MenuItem>
        <MenuItem
          icon={ArrowUp}
          off={place === 0}
          onSelect={() => void workspaces.move(workspace, peers[place - 1]).then(report)}
        >
          {t('chats.workspace.moveUp')}
        </MenuItem>
        <MenuItem
          icon={ArrowDown}
          off={place === peers.length - 1}
          onSelect={() => void workspaces.move(workspace, peers[place + 2]).then(report)}
        >
          {t('chats.workspace.moveDown')}
        </MenuItem>
        <MenuLine />
        <MenuItem icon={FolderMinus} critical onSelect={() => setDialog('close')}>
          {t('chats.workspace.close')}
        </MenuItem>
      </MoreMenu>
      {dialog === 'rename' && (
        <NameDialog
          title={t('chats.workspace.renameTitle')}
          label={t('chats.name')}
          name={workspace.displayName}
          maxLength={MAX_WORKSPACE_NAME_LENGTH}
          onSave={(name) => workspaces.rename(workspace, name).then(refusal)}
          onClose={() => setDialog(null)}
        />
      )}
      {dialog === 'close' && (
        <Confirmation
          title={t('chats.workspace.closeTitle', { name: shownName(workspace, t) })}
          text={t('chats.workspace.closeText')}
          action={t('chats.workspace.close')}
          onConfirm={close}
          onClose={() => setDialog(null)}
        />
      )}
    </>
  );
}
