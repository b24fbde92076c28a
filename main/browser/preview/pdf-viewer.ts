import type { PageView } from '../../../platform/ports.ts';
import { PreviewUnavailableError } from '../../contracts/ipc/previews.ts';
import { raceSignal } from '../../support/wait.ts';

export const PDF_VIEWER_URL = 'chrome-extension://mhjfbmdgcfjbbpaeojofohoefgiehjai/index.html';

/** Any message makes the viewer tell its sender how loading went. Asking for a password counts as loaded. */
const READ_PDF_LOAD = `new Promise((resolve) => {
  addEventListener('message', ({ source, origin, data }) => {
    if (source !== window || origin !== location.origin) return;
    if (data?.type === 'passwordPrompted') resolve(true);
    if (data?.type === 'documentLoaded') resolve(data.load_state === 'success');
  });
  customElements.whenDefined('pdf-viewer').then(() => postMessage({ type: 'getSelectedText' }, location.origin));
})`;

/** What is drawn on a page could not be saved, downloads are refused, and a print dialog would open unseen. */
const HIDE_DEAD_CONTROLS = `(() => {
  const style = new CSSStyleSheet();
  style.replaceSync('#annotate-controls, #downloads, #print { display: none }');
  const toolbar = document.querySelector('pdf-viewer').shadowRoot.querySelector('viewer-toolbar');
  toolbar.shadowRoot.adoptedStyleSheets.push(style);
})()`;

/** Resolves when the browser's own viewer shows the document, and fails for a damaged one. */
export async function loadPdf(page: PageView, address: string, signal: AbortSignal): Promise<void> {
  const viewer = Promise.withResolvers<void>();
  const unsubscribe = page.on(
    'frame-loaded',
    (frame) => frame.address === PDF_VIEWER_URL && viewer.resolve(),
  );
  try {
    await raceSignal(Promise.all([page.load(`${address}#navpanes=0&view=FitH`), viewer.promise]), signal);
    const isLoaded = await raceSignal(page.evaluate(READ_PDF_LOAD, { frame: PDF_VIEWER_URL }), signal);
    if (isLoaded !== true) throw new PreviewUnavailableError();
    // The viewer of another version may be built otherwise, and still shows the document.
    const hidden = page.evaluate(HIDE_DEAD_CONTROLS, { frame: PDF_VIEWER_URL }).catch(() => undefined);
    await raceSignal(hidden, signal);
  } finally {
    unsubscribe();
  }
}
