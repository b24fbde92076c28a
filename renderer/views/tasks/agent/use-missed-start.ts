import { useEffect, useState } from 'react';
import { useRuntime } from '../../../data/context.tsx';
import { declinedBy, may, startsByItselfAt, type Task } from '../task.ts';
import { missingProjectFolder } from './project-folder.ts';

/**
 * Where the project's folder is missing, the runtime leaves a task without a word to a computer that has it. There may be
 * none, so its owner learns the reason once its time has passed. The folder can be linked meanwhile: each minute asks anew.
 */
export function useMissedStart(
  task: Task,
  { userId, now }: { readonly userId: string; readonly now: Date },
): 'workspace' | undefined {
  const { desktop } = useRuntime();
  const [isFolderMissing, setFolderMissing] = useState(false);
  const { id, execution, owner } = task;
  const startsAt = startsByItselfAt(task);
  const isDue = startsAt !== null && startsAt <= now && execution !== 'user';
  const isMissed = isDue && owner.id === userId && may(task, 'start') && !declinedBy(task);
  useEffect(() => {
    if (!isMissed) return;
    let isOver = false;
    void missingProjectFolder(desktop.product, id).then((folder) => {
      if (!isOver) setFolderMissing(folder !== null);
    });
    return () => {
      isOver = true;
    };
  }, [desktop, id, isMissed, now]);
  return isMissed && isFolderMissing ? 'workspace' : undefined;
}
