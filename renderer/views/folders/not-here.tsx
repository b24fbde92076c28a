/*
 * Puts an empty state in place of a project's files when its folder was never linked on this
 * computer or cannot be reached. The first case just offers linking. The second asks for a listing
 * as it mounts, then follows pushed recovery snapshots, keeping the entry of its own workspace in
 * state. Commands go through the shared command hook, which supplies the working and refusal
 * values shown here. The parent hears of changes through onChanged and reads the files again.
 */
import { useEffect, useEffectEvent, useState } from 'react';
import type { ProjectFolderRecovery } from '../../../main/contracts/product-api/projects/files.ts';
import type { WorkspaceRecoverySnapshot } from '../../../main/contracts/workspaces/recovery.ts';
import { useRuntime } from '../../data/context.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { Refusal } from '../../parts/dialog.tsx';
import { focusView } from '../../parts/focus.ts';
import { Empty } from '../../parts/states.tsx';
import { useToast } from '../../parts/toasts.tsx';
import { CloudButton } from '../tasks/cloud-button.tsx';
import css from './folders.module.css';
import { LinkFolderButton } from './link-button.tsx';
import type { SharedFolder } from './link-dialog.tsx';
import { useFolderCommand } from './use-folder-command.ts';

type RecoveryState = WorkspaceRecoverySnapshot['workspaces'][number];

interface FolderProps {
  /** Reads the project's files again. */
  readonly onChanged: () => void;
}

/** A shared project's folder that was never linked on this computer. */
export function UnlinkedFolder({ folder, onChanged }: FolderProps & { readonly folder: SharedFolder }) {
  const { t } = useTexts();
  return (
    <Empty
      title={t('folders.notHere', { name: folder.label })}
      text={t('folders.notHereText')}
      action={<LinkFolderButton folder={folder} onChanged={onChanged} />}
    />
  );
}

/** A linked folder that cannot be reached. The search for it starts by itself. */
export function MissingFolder({
  recovery,
  onChanged,
}: FolderProps & { readonly recovery: ProjectFolderRecovery }) {
  const { t } = useTexts();
  const { desktop } = useRuntime();
  const toast = useToast();
  const { send, working, refusal } = useFolderCommand();
  const [state, setState] = useState<RecoveryState>();
  const { workspaceId, revision: expectedRevision, availability, displayName: name } = recovery;

  // Snapshots cover several workspaces, so one without this workspace changes nothing. The toast
  // comes on the step into 'ready' only: searching to ready announces it, while a second ready
  // snapshot stops at the check against the earlier state.
  const follow = useEffectEvent((snapshot: WorkspaceRecoverySnapshot) => {
    const next = snapshot.workspaces.find((one) => one.workspaceId === workspaceId);
    if (!next) return;
    setState(next);
    if (next.phase !== 'ready' || state?.phase === 'ready') return;
    toast({ tone: 'success', text: t('folders.recovery.found', { name }) });
    // Focus moves first if it is on one of the buttons below, because onChanged may lead the
    // parent to take them away, and keyboard focus would be lost with them.
    if (document.activeElement?.closest(`.${css.actions}`)) focusView();
    onChanged();
  });
  // The listing is awaited before the status is asked for, and onChanged runs even when the
  // listing was refused, since send then resolves to null.
  const start = useEffectEvent(async () => {
    await send({ kind: 'list' });
    onChanged();
    // A search that was under way before this page opened announces nothing new.
    const known = await desktop.product['sharedWorkspaces.execute']({ kind: 'recovery_status' }).catch(
      () => null,
    );
    const snapshot = known?.ok && known.value.ok ? known.value.value.recovery : undefined;
    // A snapshot pushed while the status was being fetched is newer, so it wins; the fetched one
    // only fills an empty state.
    setState((current) => current ?? snapshot?.workspaces.find((one) => one.workspaceId === workspaceId));
  });
  useEffect(() => {
    void start();
    // Listening begins in the same effect, before the listing has answered, so no change in
    // between is missed.
    return desktop.onWorkspaceRecoveryChanged((snapshot) => follow(snapshot));
  }, [desktop, workspaceId]);

  // The revision that was read with the folder goes along, and a conflict comes back as a refusal.
  // onChanged follows a refusal too.
  const act = (kind: 'recover' | 'retry_recovery') =>
    void send({ kind, workspaceId, expectedRevision }).then(onChanged);
  // The command in flight counts as searching as well, which covers the time until the first
  // snapshot says so.
  const isSearching =
    state?.phase === 'searching' || working?.kind === 'list' || working?.kind === 'retry_recovery';
  const count = state?.foldersChecked ?? 0;
  return (
    <Empty
      small
      title={t(`folders.recovery.${availability}.title`, { name })}
      text={t(`folders.recovery.${availability}.text`)}
      action={
        <>
          <p role="status" className={css.remark}>
            {isSearching
              ? t('folders.recovery.searching')
              : state && t('folders.recovery.lastPlace', { path: state.directory })}
          </p>
          {isSearching && count > 0 && (
            <p className={css.remark}>{t('folders.recovery.checked', { count })}</p>
          )}
          <Refusal text={refusal} />
          <div className={css.actions}>
            <CloudButton look="filled" working={working?.kind === 'recover'} onClick={() => act('recover')}>
              {t('folders.recovery.find')}
            </CloudButton>
            <CloudButton off={isSearching} onClick={() => act('retry_recovery')}>
              {t('folders.searchAgain')}
            </CloudButton>
            {availability === 'permission_denied' && (
              <Button onClick={() => void send({ kind: 'permissions' })}>
                {t('folders.recovery.permissions')}
              </Button>
            )}
          </div>
        </>
      }
    />
  );
}
