import { useState } from 'react';
import { useRuntime } from '../../data/context.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { useToast } from '../../parts/toasts.tsx';
import { settleFolderCall } from '../projects/folder-calls.ts';

export type FilePath = readonly string[];

type Operation = 'projects.openFile' | 'projects.revealFile' | 'projects.copyFilePath';

/** What the computer does with an entry of a project's folder; the empty path is the folder itself. */
export function useFileCommands(projectId: string) {
  const { t } = useTexts();
  const { desktop, readings } = useRuntime();
  const toast = useToast();
  const [pending, setPending] = useState<readonly FilePath[]>([]);
  const run = async (operation: Operation, path: FilePath) => {
    setPending((now) => [...now, path]);
    const { refusal } = await settleFolderCall(t, desktop.product[operation]({ projectId, path }));
    // It may have come down from the cloud, or be gone.
    await readings.reloadAll('projects.files');
    setPending((now) => now.filter((other) => other !== path));
    if (refusal !== null) toast({ tone: 'critical', text: refusal });
    else if (operation === 'projects.copyFilePath') toast({ tone: 'success', text: t('files.pathCopied') });
  };
  return {
    openOutside: (path: FilePath) => void run('projects.openFile', path),
    reveal: (path: FilePath) => void run('projects.revealFile', path),
    copyPath: (path: FilePath) => void run('projects.copyFilePath', path),
    isPending: (path: FilePath) => pending.some((other) => other.join('/') === path.join('/')),
  };
}
