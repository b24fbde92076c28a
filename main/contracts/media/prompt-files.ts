import { z } from 'zod';
import { base64Length } from './base64.ts';
import { FileUriSchema, MediaMimeSchema } from './requests.ts';
import { MAX_MEDIA_BYTES, storedAsText } from './types.ts';

const filename = z.string().min(1).max(255);

/** The longest data URL of a file in a prompt: its base64 text, and room for what stands before it. */
export const MAX_MEDIA_DATA_URL_LENGTH = base64Length(MAX_MEDIA_BYTES) + 64;

/** A file that a prompt part only refers to, on this computer. */
export const LocalFileReferenceSchema = z.strictObject({
  uri: FileUriSchema,
  mime: z.string().min(1).max(128),
  filename,
});
type LocalFileReference = z.infer<typeof LocalFileReferenceSchema>;

/** A media file whose bytes travel inside a prompt part, for the engine plugin to prepare. */
export const StoredMediaSchema = z
  .strictObject({
    uri: FileUriSchema,
    mime: MediaMimeSchema.refine(storedAsText, 'Expected a media type that is stored as text.'),
    filename,
    url: z.string().max(MAX_MEDIA_DATA_URL_LENGTH),
  })
  .refine(({ mime, url }) => url.startsWith(`data:${mime};base64,`), {
    path: ['url'],
    message: 'Expected a base64 data URL of the declared media type.',
  });
type StoredMedia = z.infer<typeof StoredMediaSchema>;

/** Where a prompt's text part holds either record, in its metadata. */
export const LOCAL_FILE_REFERENCE_METADATA_KEY = 'ostrelLocalFile';
export const STORED_MEDIA_METADATA_KEY = 'ostrelStoredMedia';

type PartMetadata = Readonly<Record<string, unknown>>;

export function localFileReference(metadata: PartMetadata): LocalFileReference | undefined {
  const record = metadata[LOCAL_FILE_REFERENCE_METADATA_KEY];
  return record === undefined ? undefined : LocalFileReferenceSchema.safeParse(record).data;
}

export function storedMedia(metadata: PartMetadata): StoredMedia | undefined {
  const record = metadata[STORED_MEDIA_METADATA_KEY];
  return record === undefined ? undefined : StoredMediaSchema.safeParse(record).data;
}

export function attachmentReferenceHeading(name: string): string {
  return `[Attached file: ${JSON.stringify(name)}]`;
}

export function storedMediaHeading(name: string, mime: string): string {
  return `[Attached ${mime}: ${JSON.stringify(name)}]`;
}
