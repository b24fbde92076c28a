/*
 * Offers two ways to accept a task without its own folder: pick another one, or go on with none.
 * Both run through accept, which first records the choice and then accepts the share. The caller
 * hears of it once both have succeeded.
 */
import { useState } from 'react';
import { useReading } from '../../../data/context.tsx';
import { useTexts } from '../../../i18n/context.tsx';
import { DialogText, Refusal } from '../../../parts/dialog.tsx';
import { useFolderCommand } from '../../folders/use-folder-command.ts';
import { useFolderPicker } from '../../projects/folder-field.tsx';
import { CloudButton } from '../cloud-button.tsx';
import { useTaskSteps } from '../commands.ts';
import { useTaskProject } from '../use-project.ts';
import css from './agent.module.css';

interface FolderFallbackProps {
  readonly taskId: string;
  readonly expectedRevision: number;
  readonly onAccepted: () => void;
}

/** Accepts an offered task whose folder is not here, with another folder or with none. */
export function FolderFallback({ onAccepted, ...task }: FolderFallbackProps) {
  const { t } = useTexts();
  const command = useFolderCommand();
  const steps = useTaskSteps();
  const [refusal, setRefusal] = useState<string | null>(null);
  const [working, setWorking] = useState<'other' | 'none' | null>(null);
  // A shared project's tasks run in its folder, whatever they have saved.
  const isOfProject =
    useTaskProject(useReading('tasks.load', { taskId: task.taskId }).value)?.kind === 'shared';

  // Null means no folder. The state working tells the two buttons apart and also turns away a
  // second call while the first is under way.
  const accept = async (workspaceId: string | null) => {
    if (working) return;
    setWorking(workspaceId === null ? 'none' : 'other');
    setRefusal(null);
    // The choice has to be in place before the task is accepted, so a null answer skips the second
    // command. In that case refused is null as well, though nothing was accepted, which is why the
    // last line tests both values. Both commands carry the same expectedRevision.
    const isChosen = (await command.send({ kind: 'fallback', ...task, workspaceId })) !== null;
    const refused = isChosen ? await steps.run({ kind: 'accept_share', ...task }) : null;
    setWorking(null);
    setRefusal(refused);
    if (isChosen && refused === null) onAccepted();
  };
  // Picking a folder goes straight on to accepting; there is no further confirmation in between.
  const picker = useFolderPicker(({ workspaceHandleId }) => void accept(workspaceHandleId));

  return (
    <>
      <DialogText>{t(isOfProject ? 'taskAgent.repair.linkLater' : 'taskAgent.repair.fallback')}</DialogText>
      <div className={css.fallback}>
        {!isOfProject && (
          <CloudButton small working={picker.picking || working === 'other'} onClick={picker.pick}>
            {t('taskAgent.repair.otherFolder')}
          </CloudButton>
        )}
        <CloudButton small working={working === 'none'} onClick={() => void accept(null)}>
          {t('taskAgent.repair.noFolder')}
        </CloudButton>
      </div>
      <Refusal text={refusal ?? command.refusal ?? picker.refusal} />
    </>
  );
}
