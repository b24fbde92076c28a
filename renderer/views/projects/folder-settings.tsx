/*
 * Two rows of a project's settings: one about its folder, one for moving it to a new project. The
 * first reads the folder's listing and offers either to open the folder or to go and find it. The
 * second opens the move dialog, after making sure that the project stays the current one.
 */
import { useState } from 'react';
import type { ProjectView } from '../../../main/contracts/product-api/projects/views.ts';
import { useCurrentProject } from '../../app/current-project.ts';
import { useNavigation } from '../../app/route.tsx';
import { useReading } from '../../data/context.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { useFileActions } from '../files/actions.ts';
import { originText } from '../files/origin.ts';
import { useShowFiles } from '../files/show.ts';
import { CloudButton } from '../tasks/cloud-button.tsx';
import { MoveToNewProject } from './move/move.tsx';
import css from './settings.module.css';

export function FolderSetting({ project }: { readonly project: ProjectView }) {
  const { t } = useTexts();
  const { go } = useNavigation();
  const { reveal } = useFileActions(project.id);
  // The empty path stands for the folder itself, as it does in the reveal call below.
  const { value: listing, fault } = useReading('projects.files', { projectId: project.id, path: [] });
  // The button has three cases. An available folder can be opened; one that was read but is not
  // available, or could not be read, leads to the files view; while the first read is under way
  // there is no button.
  return (
    <section className={css.row}>
      <div>
        <h2>{t('files.folder')}</h2>
        <p>{listing ? originText(t, listing) : t(fault ? 'files.failed' : 'common.loading')}</p>
      </div>
      {listing?.available ? (
        <Button onClick={() => reveal([])}>{t('files.openFolder')}</Button>
      ) : (
        (listing ?? fault) && <Button onClick={() => go({ view: 'files' })}>{t('files.find')}</Button>
      )}
    </section>
  );
}

export function MoveSetting({ project }: { readonly project: ProjectView }) {
  const { t } = useTexts();
  const { choose } = useCurrentProject();
  const showFiles = useShowFiles();
  const [moving, setMoving] = useState(false);
  const begin = () => {
    // Without a choice the newest project is the current one, and these settings would go in the middle of the move.
    choose(project.id);
    setMoving(true);
  };
  // The dialog is mounted only while moving is true, so state held inside it does not outlast a
  // close.
  return (
    <section className={css.row}>
      <div>
        <h2>{t('files.move.title')}</h2>
        <p>{t('files.move.setting')}</p>
      </div>
      <CloudButton onClick={begin}>{t('files.move.open')}</CloudButton>
      {moving && <MoveToNewProject project={project} onMoved={showFiles} onClose={() => setMoving(false)} />}
    </section>
  );
}
