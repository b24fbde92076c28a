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
export type LocalFileReference = z.infer<typeof LocalFileReferenceSchema>;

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
export type StoredMedia = z.infer<typeof StoredMediaSchema>;
