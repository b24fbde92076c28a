/*
 * Puts together the artifact viewers and the HTML previews. One storage folder, one network
 * description and one resource provider serve every controller that createController makes, while
 * snapshot bundles a page into the same storage. The artifact service is disposed before the
 * storage.
 */
import { realpathSync } from 'node:fs';
import path from 'node:path';
import type { AppWindow } from '../../platform/ports.ts';
import {
  ArtifactPreviewService,
  BrowserPreviewStorage,
  createLocalPreviewBundle,
  HtmlPreviewController,
  OpaqueHtmlPreviewResourceProvider,
  previewNetwork,
  reapBrowserPreviews,
  type PreviewSource,
} from '../browser/previews.ts';
import type { MemberSession } from '../cloud/session.ts';
import type { HarnessOpaqueResourceRegistry } from '../harness-state/resources.ts';
import type { ProductionApplicationOptions } from './options.ts';

/** The viewers' files and the isolated views for pages and PDFs. Nothing runs before the first preview. */
export function createPreviews(
  options: ProductionApplicationOptions,
  session: MemberSession,
  resources: HarnessOpaqueResourceRegistry,
) {
  const { environment, record, systemActions } = options;
  // Resolving the real path throws when the user data folder does not exist, so that folder has to
  // be there before this runs.
  const storageRoot = path.join(realpathSync.native(options.userDataPath), 'private', 'browser-previews');
  // Not awaited, so old previews do not hold up the start, and a failed cleanup leaves only a
  // warning.
  reapBrowserPreviews(storageRoot).catch(() =>
    record({ level: 'warning', component: 'browser-preview', code: 'cleanup-failed' }),
  );
  const storage = new BrowserPreviewStorage(storageRoot);
  const network = previewNetwork({
    fontStyles: 'fonts.googleapis.com',
    fontFiles: 'fonts.gstatic.com',
    photos: environment['OSTREL_PREVIEW_PHOTO_HOST'],
    morePhotos: environment['OSTREL_PREVIEW_SECOND_PHOTO_HOST'],
    videos: environment['OSTREL_PREVIEW_VIDEO_HOST'],
    packages: environment['OSTREL_PREVIEW_PACKAGE_HOST'],
  });
  const resourceProvider = new OpaqueHtmlPreviewResourceProvider({ resources, session, storage, record });
  const artifacts = new ArtifactPreviewService({
    resources,
    session,
    openExternalPath: (file) => systemActions.openPath(file),
    revealExternalPath: (file) => systemActions.revealPath(file),
  });
  return {
    artifacts,
    /** For the agents' preview tabs. */
    pages: { network, storageRoot },
    createController: (owner: AppWindow) =>
      new HtmlPreviewController({
        owner,
        network,
        resourceProvider,
        partitions: options.embeddedPages.partitions,
        onDiagnostic: (code) => record({ level: 'warning', component: 'preview', code, coalesce: true }),
        // Closes the artifacts of the whole service, which the controllers share, and does not
        // wait for the result.
        onOwnerLeft: () => void artifacts.closeAll(),
      }),
    /** An attached page with what it refers to, for a chat to keep. */
    async snapshot(source: PreviewSource, assertCurrent: () => void) {
      const snapshotDirectory = await storage.directory();
      // assertCurrent goes along into the bundling, because the chat that asked may no longer be
      // current once the directory has been awaited.
      const bundle = await createLocalPreviewBundle(source, { snapshotDirectory, assertCurrent });
      const { entryPath, entries } = bundle.content;
      // Whoever receives the snapshot owns the bundle and has to call close. The entries become an
      // array, which can be gone through more than once.
      return { entryPath, entries: [...entries.values()], close: () => bundle.close() };
    },
    async stop(): Promise<void> {
      await artifacts.dispose();
      await storage.dispose();
    },
  };
}

export type Previews = ReturnType<typeof createPreviews>;
