import { useOpenPreview } from '../previews/open.tsx';
import { useFileCommands, type FilePath } from './commands.ts';

export type { FilePath };
export type FileActions = ReturnType<typeof useFileActions>;

/** What a member does with an entry of a project's folder. */
export function useFileActions(projectId: string) {
  const preview = useOpenPreview();
  return {
    ...useFileCommands(projectId),
    /** What a click on a file does. */
    open: (path: FilePath) => preview({ kind: 'project', projectId, path }),
  };
}
