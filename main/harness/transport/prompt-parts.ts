/*
 * Builds the engine's form of a prompt from the transport's. The user's text comes first, then the
 * optional note and skill list as synthetic text, then the files. Part ids hang off the id of the
 * text part, and the file ids are also returned separately so that a caller can describe the sent
 * message without reading the parts.
 */
import { randomUUID } from 'node:crypto';
import { promptNoteText } from '../../contracts/chat/prompt-note.ts';
import type { EnginePrompt } from '../../contracts/engine/calls.ts';
import { promptTextPartId } from '../../contracts/harness/capabilities.ts';
import type { PrivateAttachment } from '../../contracts/harness/private-records.ts';
import {
  attachmentReferenceHeading,
  LOCAL_FILE_REFERENCE_METADATA_KEY,
  STORED_MEDIA_METADATA_KEY,
  storedMediaHeading,
  StoredMediaSchema,
} from '../../contracts/media/prompt-files.ts';
import type { TransportPrompt } from '../engine-transport.ts';

const FOLDER_TYPES: ReadonlySet<string> = new Set(['inode/directory', 'application/x-directory']);

type PromptPart = EnginePrompt['parts'][number];

export interface PreparedPrompt {
  readonly sessionID: string;
  readonly messageID: string;
  readonly text: string;
  readonly textPartId: string;
  readonly filePartIds: readonly string[];
  readonly parts: PromptPart[];
}

const randomDigits = () => randomUUID().replaceAll('-', '');

export function preparePrompt({
  sessionId,
  messageId,
  text,
  note,
  skills = [],
  files,
}: TransportPrompt): PreparedPrompt {
  // The caller's message id is kept when there is one; a random id is made only for null or
  // undefined.
  const messageID = messageId ?? `msg_${randomDigits()}`;
  // The text part id is derived from the message id where possible, with a random one when that
  // gives nothing.
  const textPartId = promptTextPartId(messageID) ?? `prt_${randomDigits()}`;
  // The third file has index 2 and gets the suffix '_user_file_002'.
  const filePartId = (index: number) => `${textPartId}_user_file_${String(index).padStart(3, '0')}`;
  const parts: PromptPart[] = [{ type: 'text', id: textPartId, text }];
  if (note) parts.push(synthetic(`${textPartId}_note`, promptNoteText(note)));
  if (skills.length > 0) parts.push(synthetic(`${textPartId}_skills`, promptSkillText(skills)));
  parts.push(...files.map((file, index) => filePart(filePartId(index), file)));
  const filePartIds = files.map((_, index) => filePartId(index));
  return { sessionID: sessionId, messageID, text, textPartId, filePartIds, parts };
}

function synthetic(id: string, text: string, metadata?: Record<string, unknown>): PromptPart {
  return { type: 'text', id, synthetic: true, text, metadata };
}

export function promptSkillText(skills: NonNullable<TransportPrompt['skills']>): string {
  // Each id is written as a JSON string, so quotes or backslashes in it cannot break the call
  // shown in the text.
  return [
    'Skills referenced by this message (names are descriptive; load each by its exact ID):',
    ...skills.map(({ name, id }) => `/${name} → load_capabilities({ids:[${JSON.stringify(id)}]})`),
  ].join('\n');
}

function filePart(
  id: string,
  { uri, dataUrl, mimeType: mime, displayName: filename }: PrivateAttachment,
): PromptPart {
  // A file without inline data is sent as a text reference, with its location in the metadata.
  // Folders are excepted and go on to the steps below.
  if (dataUrl === undefined && !FOLDER_TYPES.has(mime)) {
    const metadata = { [LOCAL_FILE_REFERENCE_METADATA_KEY]: { uri, mime, filename } };
    return synthetic(id, attachmentReferenceHeading(filename), metadata);
  }
  // A failed parse gives undefined here instead of throwing, and the attachment is then sent as a
  // plain file part.
  const media = StoredMediaSchema.safeParse({ uri, mime, filename, url: dataUrl }).data;
  if (media) return synthetic(id, storedMediaHeading(filename, mime), { [STORED_MEDIA_METADATA_KEY]: media });
  const source = { type: 'file', path: uri, text: { value: uri, start: 0, end: uri.length } } as const;
  return { type: 'file', id, mime, filename, url: dataUrl ?? uri, source };
}
