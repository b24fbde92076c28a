import { lazy, useCallback } from 'react';
import { useSidePanel, type SidePanelEntry } from '../../parts/side-panel.tsx';
import { sourceName, type FileSource } from './source.ts';

const FilePreview = lazy(() => import('./panel.tsx'));

/** Shows a file in the side panel: in place of what is there, or with "push" on top of it. */
export function useOpenPreview(how: 'open' | 'push' = 'open'): (source: FileSource) => void {
  const panel = useSidePanel();
  return useCallback(
    (source) => {
      const entryOf = (file: FileSource): SidePanelEntry => ({
        key: JSON.stringify(file),
        label: sourceName(file),
        content: <FilePreview source={file} onOpen={(linked) => panel.push(entryOf(linked))} />,
      });
      panel[how](entryOf(source));
    },
    [panel, how],
  );
}
