import { pathToFileURL } from 'node:url';
import type { DesktopChatCapabilities } from '../chat/capabilities.ts';
import type { LocalDataScope } from '../contracts/cloud/local-data.ts';
import { MediaPreparationError } from '../contracts/media/failures.ts';
import { AttachmentSourceRequestSchema, type AttachmentSourceResult } from '../contracts/media/requests.ts';
import type { ApplicationContext } from './context.ts';

/** Answers the engine plugin's questions about attached files, and only for a chat of the member who is signed in. */
export function mediaRequests({ files }: ApplicationContext, capabilities: DesktopChatCapabilities) {
  return async (
    scope: LocalDataScope,
    _catalog: unknown,
    input: unknown,
    signal: AbortSignal,
  ): Promise<AttachmentSourceResult> => {
    const { data: request } = AttachmentSourceRequestSchema.safeParse(input);
    // Absent: the media service, which converts documents and audio for a model.
    if (!request) throw new MediaPreparationError('media_service_unavailable');
    const assertCurrent = async () => {
      await capabilities.assertBoundSession(scope, request.sessionId);
      signal.throwIfAborted();
    };
    await assertCurrent();
    const copy = await files.resources.attachmentStore.materializeToolSource({ ...scope, ...request });
    await assertCurrent();
    return { kind: 'attachment-source', uri: pathToFileURL(copy).href };
  };
}
