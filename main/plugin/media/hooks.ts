import type { Hooks } from '../../contracts/engine/plugin.ts';
import {
  attachmentReferenceHeading,
  localFileReference,
  storedMedia,
} from '../../contracts/media/prompt-files.ts';
import type { PluginContext } from '../entry/context.ts';
import { SavedFiles } from './saved-files.ts';

/** Tells the model where it finds each file that the member attached. */
export function createMediaHooks({ options: { media }, directory, ownAttachments }: PluginContext): Hooks {
  if (!media) return {};
  const savedFiles = new SavedFiles(media, directory, ownAttachments);
  const lifetime = new AbortController();
  return {
    async 'experimental.chat.messages.transform'(_input, { messages }) {
      for (const part of messages.flatMap(({ parts }) => parts)) {
        if (part.type !== 'text' || !part.metadata) continue;
        const file = localFileReference(part.metadata) ?? storedMedia(part.metadata);
        if (!file) continue;
        const saved = await savedFiles.savedPath(part.sessionID, file.uri, lifetime.signal);
        part.text = `${attachmentReferenceHeading(file.filename)}\n${whereToFind(saved)}`;
      }
    },
    async event({ event }) {
      if (event.type === 'session.deleted') ownAttachments.forget(event.properties.info.id);
    },
    dispose: async () => lifetime.abort(),
  };
}

function whereToFind(saved: string | null): string {
  if (saved === null) return 'The original local path is unavailable in this historical message.';
  return (
    `The original file is saved locally. Path relative to this chat's workspace: ${JSON.stringify(saved)}. ` +
    'Use an appropriate file-reading tool to inspect it.\nThis attachment is available as a local file.'
  );
}
