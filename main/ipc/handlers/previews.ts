/*
 * Connects two services to a window's channels: one runs interactive previews, the other reads,
 * opens and saves artifact files. A run answers with a session id, which later calls for bounds,
 * view, capture and close name again. An artifact is first prepared from an attachment id, and
 * closing, opening and revealing then refer to it by a preview handle id. Actions with no result
 * for the window answer null.
 */
import type { ArtifactPreviewChunk, ArtifactPreviewHandle } from '../../contracts/ipc/artifact-preview.ts';
import {
  parseCloseArtifactPreviewRequest,
  parseClosePreviewRequest,
  parsePrepareArtifactPreviewRequest,
  parseReadArtifactPreviewChunkRequest,
  parseRunPreviewRequest,
  parseSaveArtifactTextRequest,
  parseSetPreviewBoundsRequest,
  parseSetPreviewViewRequest,
  type HtmlPreviewView,
  type PreviewBounds,
} from '../../contracts/ipc/previews.ts';
import { DESKTOP_IPC_CHANNELS as CHANNELS } from '../../contracts/ipc/channels.ts';
import { DESKTOP_IPC_SCHEMA_VERSION } from '../../contracts/ipc/envelope.ts';
import type { Source } from '../../contracts/values/listeners.ts';
import type { WindowChannels } from './channels.ts';

/** Shows an untrusted page or document in an isolated view over the window. */
export interface InteractivePreviewService {
  readonly snapshot: unknown;
  /**
   * The session id is optional on the way in, so the caller has to go on with the id in the
   * answer.
   */
  run(
    previewId: string,
    bounds: PreviewBounds,
    previewSessionId?: string,
  ): Promise<{ readonly previewSessionId: string }>;
  setBounds(previewSessionId: string, bounds: PreviewBounds): Promise<void>;
  setView(previewSessionId: string, bounds: PreviewBounds, view: HtmlPreviewView): Promise<void>;
  capture(previewSessionId: string): Promise<unknown>;
  close(previewSessionId: string): Promise<void>;
  subscribe(listener: (snapshot: unknown) => void): () => void;
}

/**
 * Both request types are derived from their parsers, so a change in what a parser returns reaches
 * the service's signature without a second edit.
 */
type Reading = ReturnType<typeof parseReadArtifactPreviewChunkRequest>;
type Saving = ReturnType<typeof parseSaveArtifactTextRequest>;

/** Reads the files that agents made, and saves what the member edits in them. */
export interface ArtifactPreviewService {
  prepare(attachmentHandleId: string): Promise<ArtifactPreviewHandle>;
  readChunk(request: Reading): Promise<ArtifactPreviewChunk>;
  close(previewHandleId: string): unknown;
  openExternally(previewHandleId: string): Promise<unknown>;
  revealInFolder(previewHandleId: string): unknown;
  /** Returns the new revision of the file. */
  saveText(request: Saving): Promise<string>;
}

const schemaVersion = DESKTOP_IPC_SCHEMA_VERSION;

export function serveInteractivePreviews(channels: WindowChannels, preview: InteractivePreviewService): void {
  channels.serve(CHANNELS.previewRun, parseRunPreviewRequest, async (request) => {
    const running = await preview.run(request.previewId, request.bounds, request.previewSessionId);
    // Only the session id is copied over, so other fields that a service may return with it do not
    // reach the window.
    return { schemaVersion, previewSessionId: running.previewSessionId };
  });
  channels.serve(CHANNELS.previewSetBounds, parseSetPreviewBoundsRequest, async (request) => {
    await preview.setBounds(request.previewSessionId, request.bounds);
    return null;
  });
  channels.serve(CHANNELS.previewSetView, parseSetPreviewViewRequest, async (request) => {
    await preview.setView(request.previewSessionId, request.bounds, request.view);
    return null;
  });
  // Capture reads the same request as close, since a session id is all that either needs.
  channels.serve(CHANNELS.previewCapture, parseClosePreviewRequest, ({ previewSessionId }) =>
    preview.capture(previewSessionId),
  );
  channels.serve(CHANNELS.previewClose, parseClosePreviewRequest, async ({ previewSessionId }) => {
    await preview.close(previewSessionId);
    return null;
  });
  const changes: Source = (listener) => preview.subscribe(listener);
  channels.follow(CHANNELS.previewChanged, changes);
}

export function serveArtifacts(channels: WindowChannels, artifacts: ArtifactPreviewService): void {
  channels.serve(
    CHANNELS.artifactPreviewPrepare,
    parsePrepareArtifactPreviewRequest,
    ({ attachmentHandleId }) => artifacts.prepare(attachmentHandleId),
  );
  channels.serve(CHANNELS.artifactPreviewRead, parseReadArtifactPreviewChunkRequest, (request) =>
    artifacts.readChunk(request),
  );
  // The answer is built only after the save has settled, so a failed save rejects the request and
  // no revision is reported.
  channels.serve(CHANNELS.artifactPreviewSaveText, parseSaveArtifactTextRequest, async (request) => ({
    schemaVersion,
    revision: await artifacts.saveText(request),
  }));
  const actions = [
    [CHANNELS.artifactPreviewClose, 'close'],
    [CHANNELS.artifactPreviewOpenExternal, 'openExternally'],
    [CHANNELS.artifactPreviewRevealInFolder, 'revealInFolder'],
  ] as const;
  for (const [channel, action] of actions) {
    channels.serve(channel, parseCloseArtifactPreviewRequest, async ({ previewHandleId }) => {
      // Awaiting works for the action that returns a promise as well as for those typed unknown.
      // The result is dropped, but a rejection still fails the request.
      await artifacts[action](previewHandleId);
      return null;
    });
  }
}
