import { z } from 'zod';
import { loopbackEndpoint } from '../values/loopback-url.ts';
import { CHAT_IMAGE_BASE64_BYTES } from '../agents/engine-names.ts';
import { base64Length, base64Text } from './base64.ts';
import { MediaFailureCodeSchema, MediaFailureDetailsSchema } from './failures.ts';
import { isAudioMime, MAX_MEDIA_SOURCE_BYTES, MAX_MEDIA_TEXT, MEDIA_MIMES, type MediaMime } from './types.ts';

/** A PDF with more pages is a long one: a chat gets its page count in place of its pages. */
export const LONG_PDF_PAGES = 10;
export const MAX_PDF_IMAGE_PAGES = 10;
/** All page images of one result together. */
export const MAX_PDF_IMAGE_BYTES = 8_388_608;

const JSON_FRAMING_BYTES = 65_536;
/** The largest request body: the base64 text of the largest source file. */
export const MAX_MEDIA_REQUEST_BYTES = base64Length(MAX_MEDIA_SOURCE_BYTES) + JSON_FRAMING_BYTES;
/** The largest reply: all page images, and text of which JSON may write each character in six bytes. */
export const MAX_MEDIA_WIRE_BYTES =
  base64Length(MAX_PDF_IMAGE_BYTES) + 6 * (MAX_MEDIA_TEXT + 3000) + JSON_FRAMING_BYTES;

export const MediaMimeSchema = z.enum(Object.keys(MEDIA_MIMES) as [MediaMime, ...MediaMime[]]);

/** Where the engine plugin reaches the main process with media. */
export const MediaBridgeSchema = loopbackEndpoint('/media');
export type MediaBridge = z.infer<typeof MediaBridgeSchema>;

/** A file's address by its "file:" URL. */
export const FileUriSchema = z.string().max(16_384).startsWith('file:');

export const AttachmentSourceRequestSchema = z.strictObject({
  action: z.literal('attachment-source'),
  sessionId: z.string().min(1).max(160),
  uri: z.string().min(1).max(16_384),
});

export const AttachmentSourceResultSchema = z.strictObject({
  kind: z.literal('attachment-source'),
  uri: FileUriSchema.refine((text) => URL.canParse(text), 'Expected an absolute URL.'),
});

export const MediaRequestSchema = z.strictObject({
  sessionId: z.string().min(1).max(160),
  providerId: z.string().min(1).max(160),
  modelId: z.string().min(1).max(256),
  filename: z.string().min(1).max(255),
  mime: MediaMimeSchema,
  /** Where the transcription of a long recording resumes. */
  startSeconds: z.int().min(0).exactOptional(),
  data: base64Text(MAX_MEDIA_SOURCE_BYTES),
});
export type MediaRequest = z.infer<typeof MediaRequestSchema>;

export function parseMediaRequest(value: unknown): MediaRequest {
  return MediaRequestSchema.parse(value);
}

/** Only recordings resume at a time; for any other file the offset means nothing and is left out. */
export function normalizeMediaStartSeconds(
  mime: string,
  startSeconds: number | undefined,
): number | undefined {
  return isAudioMime(mime) ? startSeconds : undefined;
}

export const PdfPageCountSchema = z.int().min(0).max(LONG_PDF_PAGES);

/** Small enough for a chat. */
export const ChatPictureSchema = z.strictObject({
  mime: z.enum(['image/png', 'image/jpeg']),
  data: z.string().min(1).max(CHAT_IMAGE_BASE64_BYTES),
});
export type ChatPicture = z.infer<typeof ChatPictureSchema>;

export const PdfPageImagesSchema = z
  .strictObject({
    totalPages: z.int().min(1),
    pages: z
      .array(
        z.strictObject({
          page: z.int().min(1),
          mime: ChatPictureSchema.shape.mime.default('image/png'),
          data: base64Text(MAX_PDF_IMAGE_BYTES),
        }),
      )
      .max(MAX_PDF_IMAGE_PAGES),
    truncated: z.boolean(),
  })
  .refine(({ totalPages, pages, truncated }) => {
    const ascending = pages.every(
      ({ page }, index) => page <= totalPages && page > (pages[index - 1]?.page ?? 0),
    );
    const size = pages.reduce((sum, { data }) => sum + data.length, 0);
    return (
      ascending && (truncated || pages.length === totalPages) && size <= base64Length(MAX_PDF_IMAGE_BYTES)
    );
  }, 'The page images do not fit together.');
export type PdfPageImages = z.infer<typeof PdfPageImagesSchema>;

export const MediaResultSchema = z.discriminatedUnion('kind', [
  /** The model takes the file itself. */
  z.strictObject({
    kind: z.literal('native'),
    mime: MediaMimeSchema,
    /** To be sent in place of a picture that is too large. */
    picture: ChatPictureSchema.exactOptional(),
    pdfPages: PdfPageCountSchema.exactOptional(),
  }),
  z.strictObject({
    kind: z.literal('text'),
    text: z.string().max(MAX_MEDIA_TEXT + 3000),
    method: z.enum(['LiteParse', 'Whisper']),
    truncated: z.boolean(),
    nextStartSeconds: z.int().min(0).exactOptional(),
    pdfImages: PdfPageImagesSchema.exactOptional(),
    pdfPages: PdfPageCountSchema.exactOptional(),
  }),
  z.strictObject({
    kind: z.literal('error'),
    code: MediaFailureCodeSchema.exactOptional(),
    message: z.string().max(1000),
    details: MediaFailureDetailsSchema.exactOptional(),
  }),
  z.strictObject({ kind: z.literal('long_pdf'), totalPages: z.int().min(LONG_PDF_PAGES + 1) }),
]);
export type MediaResult = z.infer<typeof MediaResultSchema>;

export const MediaReplySchema = z.union([MediaResultSchema, AttachmentSourceResultSchema]);
export type MediaReply = z.infer<typeof MediaReplySchema>;

/** What the media parser prints. */
export const MediaExtractionSchema = z.object({
  text: z.string(),
  truncated: z.boolean(),
  pdfImages: PdfPageImagesSchema.exactOptional(),
});
export type MediaExtraction = z.infer<typeof MediaExtractionSchema>;

/** What keeping it costs, in characters. */
export function mediaTextSize({ text, pdfImages }: MediaExtraction): number {
  return (pdfImages?.pages ?? []).reduce((sum, { data }) => sum + data.length, text.length);
}
