/*
 * Builds the hooks through which a chat's media reach a model. One bridge, one store of saved
 * files and one memo of conversions are shared by all hooks of a plugin instance. The read_media
 * tool returns files as attachments, and the message transform later converts them, together with
 * the members' own files, for the model of the newest prompt.
 */
import type { Hooks } from '../../contracts/engine/plugin.ts';
import { endedChat } from '../entry/compose.ts';
import type { PluginContext } from '../entry/context.ts';
import { MediaBridgeClient, type PreparedMedia } from './bridge.ts';
import { MediaMemo } from './memo.ts';
import { prepareOutgoingMedia, restoreStoredMedia } from './outgoing.ts';
import { createReadMedia } from './read-media.ts';
import { SavedFiles } from './saved-files.ts';
import { createMediaZoom } from './zoom.ts';

const MEDIA_MEMO_LIMIT = 128 * 1024 * 1024;

/** Gives a chat `read_media`, and every model request its attachments in a form that the model can take. */
export function createMediaHooks({
  options,
  client,
  directory,
  office,
  ownAttachments,
}: PluginContext): Hooks {
  if (!options.media) return {};
  const bridge = new MediaBridgeClient(options.media);
  const savedFiles = new SavedFiles(bridge, directory, ownAttachments);
  const prepared = new MediaMemo<PreparedMedia>(MEDIA_MEMO_LIMIT);
  const zoom = createMediaZoom(() => office.python.officeInterpreter());
  return {
    tool: { read_media: createReadMedia(bridge, client, zoom) },
    async 'experimental.chat.messages.transform'(_input, { messages }) {
      // Must run first: the conversion looks at file parts only, and stored media are still text
      // parts until they are restored.
      restoreStoredMedia(messages);
      await prepareOutgoingMedia(messages, { bridge, savedFiles, prepared });
    },
    event({ event }) {
      const sessionId = endedChat(event);
      if (sessionId === undefined) return;
      bridge.abort(sessionId);
      // A chat that merely went idle keeps its conversions, so its next request need not repeat
      // them.
      if (event.type !== 'session.deleted') return;
      savedFiles.forget(sessionId);
      prepared.forget(sessionId);
    },
    dispose: () => bridge.abort(),
  };
}
