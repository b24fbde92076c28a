/*
 * Binds two groups of page calls, one for preview sessions and one for artifact files, to their
 * IPC channels. A method hands ask its channel, the parser for the answer and the request, and
 * remembers nothing, so the caller names the session or handle by its id again where a method
 * needs one. The request parsers are imported as types only: they shape the parameters, and
 * nothing in these methods runs them.
 */
import {
  parseArtifactPreviewChunk,
  parseArtifactPreviewHandle,
  parseSavedArtifactText,
} from '../../main/contracts/ipc/artifact-preview.ts';
import { DESKTOP_IPC_CHANNELS as CHANNELS } from '../../main/contracts/ipc/channels.ts';
import { parseNull } from '../../main/contracts/ipc/fields.ts';
import {
  parsePreviewCapture,
  parsePreviewSession,
  parsePreviewSnapshot,
} from '../../main/contracts/ipc/preview-snapshot.ts';
import type {
  parsePrepareArtifactPreviewRequest,
  parseReadArtifactPreviewChunkRequest,
  parseRunPreviewRequest,
  parseSaveArtifactTextRequest,
  parseSetPreviewBoundsRequest,
  parseSetPreviewViewRequest,
} from '../../main/contracts/ipc/previews.ts';
import type { DesktopCalls, FieldsOf } from '../ipc.ts';

/** Untrusted pages and documents, shown in an isolated view over the window. */
export function previewMethods({ ask, hear }: DesktopCalls) {
  return {
    run: (request: FieldsOf<typeof parseRunPreviewRequest>) =>
      ask(CHANNELS.previewRun, parsePreviewSession, request),
    setBounds: (request: FieldsOf<typeof parseSetPreviewBoundsRequest>) =>
      ask(CHANNELS.previewSetBounds, parseNull, request),
    setView: (request: FieldsOf<typeof parseSetPreviewViewRequest>) =>
      ask(CHANNELS.previewSetView, parseNull, request),
    // The object around the bare id is built here, and the shorthand takes its key from the
    // parameter name: 'p1' goes out as { previewSessionId: 'p1' }. Renaming the parameter would
    // change the request.
    capture: (previewSessionId: string) =>
      ask(CHANNELS.previewCapture, parsePreviewCapture, { previewSessionId }),
    close: (previewSessionId: string) => ask(CHANNELS.previewClose, parseNull, { previewSessionId }),
    onChanged: hear(CHANNELS.previewChanged, parsePreviewSnapshot),
  };
}

/** Files for the page's own viewers. */
export function artifactMethods({ ask }: DesktopCalls) {
  return {
    // The id's type is looked up in the fields of the request parser, so a change in the contract
    // reaches this signature at compile time.
    prepare: (
      attachmentHandleId: FieldsOf<typeof parsePrepareArtifactPreviewRequest>['attachmentHandleId'],
    ) => ask(CHANNELS.artifactPreviewPrepare, parseArtifactPreviewHandle, { attachmentHandleId }),
    read: (request: FieldsOf<typeof parseReadArtifactPreviewChunkRequest>) =>
      ask(CHANNELS.artifactPreviewRead, parseArtifactPreviewChunk, request),
    close: (previewHandleId: string) => ask(CHANNELS.artifactPreviewClose, parseNull, { previewHandleId }),
    openExternally: (previewHandleId: string) =>
      ask(CHANNELS.artifactPreviewOpenExternal, parseNull, { previewHandleId }),
    revealInFolder: (previewHandleId: string) =>
      ask(CHANNELS.artifactPreviewRevealInFolder, parseNull, { previewHandleId }),
    saveText: (request: FieldsOf<typeof parseSaveArtifactTextRequest>) =>
      ask(CHANNELS.artifactPreviewSaveText, parseSavedArtifactText, request),
  };
}
