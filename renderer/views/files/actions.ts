import { useIsPreviewed, useOpenPreview } from '../previews/open.tsx';
import { useFileCommands, type FilePath } from './commands.ts';

export type { FilePath };
export type FileActions = ReturnType<typeof useFileActions>;

/** What a member does with an entry of a project's folder. */
export function useFileActions(projectId: string) {
  const preview = useOpenPreview();
  const isPreviewed = useIsPreviewed();
  const sourceOf = (path: FilePath) => ({ kind: 'project', projectId, path }) as const;
  return {
    ...useFileCommands(projectId),
    /** What a click on a file does. */
    open: (path: FilePath) => preview(sourceOf(path)),
    isOpen: (path: FilePath) => isPreviewed(sourceOf(path)),
  };
}
