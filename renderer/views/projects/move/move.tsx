/*
 * Leads the member through moving part of a project into a new one, from the choice to the
 * question about the originals. MoveToNewProject joins the preview with the kept choice and shows
 * one body for the present step of useMove: the form, Running, a retry prompt or Originals. `move`
 * turns the choice into a command, and `close` settles what is kept and whether the new project
 * opens. Originals acts on the old entries only after the move is done.
 */
import { useState } from 'react';
import type { ProjectMoveProgress } from '../../../../main/contracts/product-api/projects/moves.ts';
import { DEFAULT_PROJECT_ICON } from '../../../../main/contracts/product-api/projects/values.ts';
import type { ProjectView } from '../../../../main/contracts/product-api/projects/views.ts';
import { useAccount } from '../../../app/account.tsx';
import { useReading, useRuntime } from '../../../data/context.tsx';
import { useKeptState } from '../../../data/kept.tsx';
import { useTexts } from '../../../i18n/context.tsx';
import { Button, LinkButton } from '../../../parts/button.tsx';
import { Dialog, DialogActions, DialogText, Refusal } from '../../../parts/dialog.tsx';
import { FaultLine } from '../../../parts/fault-line.tsx';
import { ProgressTrack } from '../../../parts/progress-track.tsx';
import { SkeletonRows } from '../../../parts/states.tsx';
import { projectFaultText } from '../commands.ts';
import { settleFolderCall } from '../folder-calls.ts';
import { newMembers, NOTHING_CHOSEN, stillOffered } from './choice.ts';
import { MoveForm } from './form.tsx';
import { useMove } from './use-move.ts';

interface MoveToNewProjectProps {
  readonly project: ProjectView;
  readonly onMoved: (projectId: string) => void;
  readonly onClose: () => void;
}

/** Copies a part of the project into a new one. Only afterwards, and only when asked, the originals go to the Trash. */
export function MoveToNewProject({ project, onMoved, onClose }: MoveToNewProjectProps) {
  const { t } = useTexts();
  const { userId } = useAccount();
  const { id: projectId, revision: expectedRevision, memoryEnabled } = project;
  const { value: preview, fault, reload } = useReading('projects.movePreview', { projectId });
  // The project's id is part of the key, so unfinished choices for two projects do not mix.
  const [kept, keep] = useKeptState(`project-move:${projectId}`, () => NOTHING_CHOSEN);
  const { state, send, cancel } = useMove();
  // The trimmed choice is derived on each render and not written back at once. If an entry leaves
  // the preview and returns before any edit, it is ticked again. The first edit in the form starts
  // from the trimmed choice and stores that.
  const choice = preview ? stillOffered(kept, preview) : kept;

  const move = () => {
    const { name, folder, entries, templates, automations } = choice;
    // The form has asked for a folder before it calls this; the check narrows both values for the
    // command below.
    if (!preview || !folder) return;
    // Each submit of the form gets a fresh moveId, by which progress, cancelling and a repeat find
    // this move. The retry button sends the stored command instead, so its moveId and content stay
    // the same.
    send({
      kind: 'move',
      moveId: crypto.randomUUID(),
      projectId,
      expectedRevision,
      name: name.trim(),
      icon: DEFAULT_PROJECT_ICON,
      brief: '',
      memoryEnabled,
      workspace: { kind: 'existing_folder', workspaceHandleId: folder.workspaceHandleId },
      members: newMembers(choice, preview, project, userId),
      entries,
      templates,
      automations,
    });
  };
  const close = () => {
    // A running move has to be cancelled and cannot be closed over, so its outcome still finds the
    // dialog open.
    if (state.step === 'running') return;
    // Closing here instead of retrying gives the move up, so the runtime is told to cancel it by
    // its id.
    if (state.step === 'unanswered') cancel(state.command.moveId);
    // The runtime remembers only the folder that was picked last.
    keep(state.step === 'done' ? NOTHING_CHOSEN : { ...kept, folder: null });
    onClose();
    // The id is null when the move counts as done but the answer brought no project. The dialog
    // then closes without opening one.
    if (state.step === 'done' && state.projectId !== null) onMoved(state.projectId);
  };

  const title =
    state.step === 'done' ? t('files.move.done', { name: state.command.name }) : t('files.move.title');
  // The step is asked before the preview, so a preview that changes or fails during a move cannot
  // push its progress or outcome aside. Entries that are absent differ from an empty list: without
  // them the form is withheld even if templates exist, and the text says so with another key than
  // for nothing to move.
  return (
    <Dialog title={title} width={560} onClose={close}>
      {state.step === 'running' ? (
        <Running progress={state.progress} onCancel={() => cancel(state.command.moveId)} />
      ) : state.step === 'unanswered' ? (
        <>
          <DialogText>{t('files.move.unanswered')}</DialogText>
          <Refusal text={state.refusal} />
          <DialogActions>
            <Button onClick={close}>{t('common.close')}</Button>
            <Button autoFocus look="filled" onClick={() => send(state.command)}>
              {t('common.retry')}
            </Button>
          </DialogActions>
        </>
      ) : state.step === 'done' ? (
        <Originals project={project} entries={state.command.entries} onDone={close} />
      ) : preview?.entries &&
        preview.entries.length + preview.templates.length + preview.automations.length > 0 ? (
        <>
          <DialogText>{t('files.move.text')}</DialogText>
          <MoveForm
            project={project}
            preview={preview}
            choice={choice}
            refusal={state.refusal}
            onChange={keep}
            onMove={move}
            onClose={close}
          />
        </>
      ) : (
        <>
          {preview ? (
            <DialogText>{t(preview.entries ? 'files.move.nothing' : 'files.refusals.notHere')}</DialogText>
          ) : fault ? (
            <FaultLine>
              {projectFaultText(t, fault)} <LinkButton onClick={reload}>{t('common.retry')}</LinkButton>
            </FaultLine>
          ) : (
            <SkeletonRows count={3} />
          )}
          <DialogActions>
            <Button onClick={close}>{t('common.close')}</Button>
          </DialogActions>
        </>
      )}
    </Dialog>
  );
}

/**
 * Tells three phases apart by the progress: null is preparing, 30 of 120 is copying at 25 percent,
 * and equal numbers mean that the project is being created.
 */
function Running(props: { readonly progress: ProjectMoveProgress | null; readonly onCancel: () => void }) {
  const { t } = useTexts();
  const [cancelling, setCancelling] = useState(false);
  const { copied = 0, total = 0 } = props.progress ?? {};
  // The null check matters because both defaults are 0 and therefore equal; without it the track
  // would start at 100 percent. A reported total of 0 does count as copied.
  const isCopied = props.progress !== null && copied === total;
  // Math.max keeps the division from being 0 / 0 while there is no progress yet; the track then
  // stands at 0.
  return (
    <>
      <ProgressTrack
        label={t('files.move.title')}
        percent={isCopied ? 100 : (100 * copied) / Math.max(total, 1)}
      />
      <DialogText>
        {props.progress === null
          ? t('files.move.preparing')
          : isCopied
            ? t('files.move.creating')
            : t('files.move.copying', { copied, total })}
      </DialogText>
      <DialogActions>
        <Button
          look="quiet"
          autoFocus
          working={cancelling}
          onClick={() => {
            // Is not set back: the button shows as working until the step changes and this body is
            // replaced.
            setCancelling(true);
            props.onCancel();
          }}
        >
          {t('common.cancel')}
        </Button>
      </DialogActions>
    </>
  );
}

interface OriginalsProps {
  readonly project: ProjectView;
  /**
   * Taken from the command that was sent and not from the kept choice, so the names are those that
   * went into the move. It is empty when only templates or automations moved, and then a single
   * close button remains.
   */
  readonly entries: readonly string[];
  readonly onDone: () => void;
}

function Originals({ project, entries, onDone }: OriginalsProps) {
  const { t } = useTexts();
  const { desktop } = useRuntime();
  const [working, setWorking] = useState(false);
  const [refusal, setRefusal] = useState<string | null>(null);
  // Asks for the originals to go to the Trash and closes only without a refusal. A refusal takes
  // the place of the question while both buttons stay, so the member can try again or keep the
  // files.
  const trash = async () => {
    setWorking(true);
    const outcome = await settleFolderCall(
      t,
      desktop.product['projects.trashMoved']({ projectId: project.id, entries }),
    );
    setWorking(false);
    setRefusal(outcome.refusal);
    if (outcome.refusal === null) onDone();
  };
  const hasOriginals = entries.length > 0;
  return (
    <>
      {hasOriginals && refusal === null && (
        <DialogText>
          {t('files.move.originals', { name: project.name })}{' '}
          {project.members.length > 1 && t('files.move.forEverybody')}
        </DialogText>
      )}
      <Refusal text={refusal} />
      <DialogActions>
        <Button autoFocus onClick={onDone}>
          {t(hasOriginals ? 'files.move.keep' : 'common.close')}
        </Button>
        {hasOriginals && (
          <Button look="filled" working={working} onClick={() => void trash()}>
            {t('files.move.trash')}
          </Button>
        )}
      </DialogActions>
    </>
  );
}
