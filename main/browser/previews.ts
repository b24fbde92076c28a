/** Files and pages that the member looks at beside a chat. */
export { ArtifactPreviewService } from './artifacts/service.ts';
export { previewNetwork } from './policy/remote-transport.ts';
export { HtmlPreviewController } from './preview/controller.ts';
export { createLocalPreviewBundle, type PreviewSource } from './snapshots/bundle.ts';
export { OpaqueHtmlPreviewResourceProvider } from './snapshots/provider.ts';
export { BrowserPreviewStorage, reapBrowserPreviews } from './snapshots/storage.ts';
export { browserPreviewSource } from './snapshots/workspace-source.ts';
