/*
 * Turns notices about a member's copy of a cloud folder into toasts, and shows the affected paths
 * in a dialog on request. Notices come from a live subscription and from a list of missed ones,
 * and both go through announce. That function drops notices for other accounts, reloads the file
 * listings and raises the toast, whose action puts the notice into the state the dialog is drawn
 * from.
 */
import { useEffect, useEffectEvent, useState } from 'react';
import {
  isSetAsideFolder,
  type ProjectCopyNotice,
} from '../../../main/contracts/workspaces/project-copy-notice.ts';
import { useAccount } from '../../app/account.tsx';
import { useReading, useRuntime } from '../../data/context.tsx';
import { settlePlain } from '../../data/outcome.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { Dialog, DialogActions, DialogText } from '../../parts/dialog.tsx';
import { useToast } from '../../parts/toasts.tsx';
import css from './folders.module.css';

/**
 * Sets the order of the sections. Each name is also a key of the sorted paths and a part of the
 * text keys.
 */
const KINDS = ['setAside', 'sideBySide', 'failed', 'notSent'] as const;

/** Tells the member when their copy of a cloud folder could not simply be brought up to date. */
export function CopyNotices() {
  const { t } = useTexts();
  const { desktop, readings } = useRuntime();
  const account = useAccount();
  const toast = useToast();
  const [shown, setShown] = useState<ProjectCopyNotice | null>(null);
  // Checked on arrival and again on drawing, because the account can change while a notice is
  // open.
  const isOwn = ({ userId, organizationId }: ProjectCopyNotice) =>
    userId === account.userId && organizationId === account.organizationId;

  // As an effect event this sees the current account without being a dependency, so a change of
  // account does not renew the subscription or fetch the missed notices again.
  const announce = useEffectEvent((notice: ProjectCopyNotice) => {
    if (!isOwn(notice)) return;
    void readings.reloadAll('projects.files');
    toast({
      tone: 'warning',
      text: t('folders.copy.notice', { project: notice.projectName }),
      action: { label: t('folders.copy.show'), run: () => setShown(notice) },
    });
  });
  useEffect(() => desktop.onProjectCopyNotice((notice) => announce(notice)), [desktop]);
  // Each missed notice gets its own toast. If the call fails, nothing is shown.
  useEffect(() => {
    void settlePlain(desktop.missedCopyNotices()).then((missed) => {
      if (missed.ok) for (const notice of missed.value) announce(notice);
    });
  }, [desktop]);

  if (!shown || !isOwn(shown)) return null;
  const close = () => setShown(null);
  // Folders set aside from an earlier copy arrive in the same list as unsent files and are split
  // off here. groupBy creates no key for a group without members, hence the empty defaults.
  const { setAside = [], notSent = [] } = Object.groupBy(shown.notSent, (path) =>
    isSetAsideFolder(path) ? 'setAside' : 'notSent',
  );
  const files = { ...shown, setAside, notSent };
  // Kinds without paths get no section. The hint depends on a slash in a failed path:
  // 'Docs/plan.txt' lies in a folder that may not exist in the cloud yet, 'plan.txt' does not.
  return (
    <Dialog title={t('folders.copy.title', { project: shown.projectName })} width={480} onClose={close}>
      {KINDS.filter((kind) => files[kind].length > 0).map((kind) => (
        <section key={kind} className={css.paths}>
          <h2>{t(`folders.copy.${kind}.title`)}</h2>
          <DialogText>{t(`folders.copy.${kind}.text`)}</DialogText>
          {kind === 'failed' && shown.failed.some((path) => path.includes('/')) && (
            <NewFolderHint projectId={shown.projectId} />
          )}
          <ul>
            {files[kind].map((path) => (
              <li key={path}>{path}</li>
            ))}
          </ul>
        </section>
      ))}
      <DialogActions>
        <Button look="filled" onClick={close}>
          {t('common.close')}
        </Button>
      </DialogActions>
    </Dialog>
  );
}

/** Waiting does not help there: the connector has no tool that creates a folder. */
function NewFolderHint({ projectId }: Pick<ProjectCopyNotice, 'projectId'>) {
  const { t } = useTexts();
  // The top level is enough, as only the service behind the copy matters. Until it is read, no
  // hint appears.
  const { value: listing } = useReading('projects.files', { projectId, path: [] });
  return (
    listing?.copy?.service === 'google-drive' && <DialogText>{t('folders.copy.noNewFolders')}</DialogText>
  );
}
