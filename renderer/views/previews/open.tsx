import { lazy, useCallback } from 'react';
import { useShownPanel, useSidePanel, type SidePanelEntry } from '../../parts/side-panel.tsx';
import { sourceName, type FileSource } from './source.ts';

const FilePreview = lazy(() => import('./panel.tsx'));

const keyOf = (source: FileSource) => JSON.stringify(source);

/** Shows a file in the side panel: in place of what is there, or with "push" on top of it. */
export function useOpenPreview(how: 'open' | 'push' = 'open'): (source: FileSource) => void {
  const panel = useSidePanel();
  return useCallback(
    (source) => {
      const entryOf = (file: FileSource): SidePanelEntry => ({
        key: keyOf(file),
        label: sourceName(file),
        content: <FilePreview source={file} onOpen={(linked) => panel.push(entryOf(linked))} />,
      });
      panel[how](entryOf(source));
    },
    [panel, how],
  );
}

/** Tells whether the side panel shows a file. */
export function useIsPreviewed(): (source: FileSource) => boolean {
  const { entry } = useShownPanel();
  return (source) => entry?.key === keyOf(source);
}
