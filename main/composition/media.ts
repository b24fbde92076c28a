/*
 * Prepares attached or local files for chat models. `createMedia` builds one service over the
 * converters and adds a path that turns a PDF into plain text; `mediaRequests` returns a handler
 * that uses the same service for files in a chat. The handler first tries an input as a question
 * for an attachment's location and then as a conversion. Both kinds of work run between two checks
 * that the session is still bound to the scope.
 */
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import type { DesktopChatCapabilities } from '../chat/capabilities.ts';
import type { LocalDataScope } from '../contracts/cloud/local-data.ts';
import { MediaPreparationError } from '../contracts/media/failures.ts';
import {
  AttachmentSourceRequestSchema,
  MediaRequestSchema,
  type MediaReply,
} from '../contracts/media/requests.ts';
import { MAX_MEDIA_SOURCE_BYTES } from '../contracts/media/types.ts';
import type { CoordinatorOptions } from '../generations/coordinator.ts';
import { MediaConverters } from '../media/converters.ts';
import { LocalMediaService } from '../media/media-service.ts';
import { inExactFolder } from '../support/exact-path.ts';
import { readSteadyFile } from '../support/steady-file.ts';
import type { ApplicationContext } from './context.ts';

/**
 * Takes the place of a catalogue model in `pdfText`. It declares text as its sole input, and a
 * reply of another kind becomes an error there.
 */
const TEXT_ONLY = { providerKind: 'decide', inputModalities: ['text'] };

export type Media = ReturnType<typeof createMedia>;

/**
 * Both ids are needed, since one account can work in several organizations: account `a` gives
 * `a:x` in organization `x` and `a:y` in `y`.
 */
export const mediaScope = ({ accountId, organizationId }: LocalDataScope) => `${accountId}:${organizationId}`;

export function createMedia({ options, voice }: ApplicationContext) {
  const service = new LocalMediaService(
    new MediaConverters({
      model: voice.model,
      artifacts: { ...options.harnessResourcePaths, platform: options.artifactPlatform },
      root: path.join(options.userDataPath, 'media'),
      executablePath: options.shellExecutablePath,
    }),
  );
  return {
    service,
    /** For the decider and for scripts, which take a PDF of any length as text. `file` is its real path. */
    pdfText: async (scope: LocalDataScope, file: string, signal: AbortSignal) => {
      const read = (place: string) => readSteadyFile(place, MAX_MEDIA_SOURCE_BYTES, signal);
      const bytes = await inExactFolder(file, read);
      // A Buffer of length zero is still truthy, so an empty file gets past this line; a missing
      // result is what counts as too large.
      if (!bytes) throw new MediaPreparationError('media_source_too_large');
      const result = await service.prepare({
        scope: mediaScope(scope),
        request: { filename: path.basename(file), mime: 'application/pdf', data: bytes.toString('base64') },
        model: TEXT_ONLY,
        signal,
      });
      // A shortened text is a success, so a caller that needs the whole document has to look at
      // `truncated`.
      if (result.kind === 'text') return { text: result.text, truncated: result.truncated };
      throw new Error(result.kind === 'error' ? result.message : 'no text');
    },
  };
}

/** Answers the engine plugin's questions about attached files, and only for a chat of the member who is signed in. */
export function mediaRequests(
  { files }: ApplicationContext,
  capabilities: DesktopChatCapabilities,
  { service }: Media,
): CoordinatorOptions['mediaRequest'] {
  return async (scope, catalog, input, signal, onProgress) => {
    // The binding can change while `work` is awaited. The second check then withholds the finished
    // reply, though what the work has already done stays done.
    const whileBound = async (sessionId: string, work: () => Promise<MediaReply>) => {
      await capabilities.assertBoundSession(scope, sessionId);
      signal.throwIfAborted();
      const reply = await work();
      await capabilities.assertBoundSession(scope, sessionId);
      signal.throwIfAborted();
      return reply;
    };
    // On a mismatch `safeParse` leaves `data` undefined, so the input falls through to the second
    // schema; one that fits neither ends as `invalid_media_request`.
    const { data: source } = AttachmentSourceRequestSchema.safeParse(input);
    if (source) {
      return whileBound(source.sessionId, async () => {
        const copy = await files.resources.attachmentStore.materializeToolSource({ ...scope, ...source });
        return { kind: 'attachment-source', uri: pathToFileURL(copy).href };
      });
    }
    const { data: request } = MediaRequestSchema.safeParse(input);
    if (!request) throw new MediaPreparationError('invalid_media_request');
    return whileBound(request.sessionId, () => {
      // `modelId` may be the catalogue id or, unless the provider uses an API key, the upstream
      // id. With id `m1` and upstream id `u1`, a request for `u1` finds the model under another
      // authentication mode but not under `api_key`.
      const model = catalog.models.find(
        ({ providerKey, id, authenticationMode, upstreamModelId }) =>
          providerKey === request.providerId &&
          (id === request.modelId ||
            (authenticationMode !== 'api_key' && upstreamModelId === request.modelId)),
      );
      // Permissions list catalogue ids, so the test uses `model.id` and not the requested id,
      // which may be the upstream one. A request that matched no model fails here too.
      if (
        !model?.enabled ||
        !catalog.effectiveConfiguration.permissions.modelIds.some((id) => id === model.id)
      ) {
        throw new Error('Media model is unavailable');
      }
      return service.prepareChatMedia({ scope: mediaScope(scope), request, model, signal, onProgress });
    });
  };
}
