import type { ProtocolSession } from './protocol.ts';

export type FileFieldListener = (multiple: boolean, choose: (files: readonly string[]) => void) => void;

/** The browser's own dialog would start in the browser's home folder, and a windowless browser has none. */
export function interceptFileFields(session: ProtocolSession, opened: FileFieldListener): void {
  session.post('Page.setInterceptFileChooserDialog', { enabled: true });
  session.on('Page.fileChooserOpened', ({ mode, backendNodeId }) => {
    if (backendNodeId === undefined) return;
    opened(mode === 'selectMultiple', (files) => {
      session.post('DOM.setFileInputFiles', { backendNodeId, files: [...files] });
    });
  });
}
