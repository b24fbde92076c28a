/** The largest media file that a model receives unchanged, and the largest image in a prompt. */
export const MAX_MEDIA_BYTES = 12_582_912;
/** The largest media file that is read for preparation, and the largest that a chat takes. */
export const MAX_MEDIA_SOURCE_BYTES = 52_428_800;
/** The largest chat attachment that is not media. */
export const MAX_CHAT_ATTACHMENT_BYTES = 1_073_741_824;
/** The longest text that a preparation gives, without the label that comes with it. */
export const MAX_MEDIA_TEXT = 100_000;

type MediaKind = 'image' | 'pdf' | 'audio' | 'video';

export const MEDIA_MIMES = {
  'image/png': 'image',
  'image/jpeg': 'image',
  'image/gif': 'image',
  'image/webp': 'image',
  'application/pdf': 'pdf',
  'audio/wav': 'audio',
  'audio/mpeg': 'audio',
  'audio/mp3': 'audio',
  'audio/mp4': 'audio',
  'audio/aac': 'audio',
  'audio/ogg': 'audio',
  'audio/flac': 'audio',
  'audio/webm': 'audio',
  'video/mp4': 'video',
  'video/webm': 'video',
  'video/quicktime': 'video',
} as const satisfies Readonly<Record<string, MediaKind>>;
export type MediaMime = keyof typeof MEDIA_MIMES;

const MIMES_BY_EXTENSION: ReadonlyMap<string, MediaMime> = new Map([
  ['m4a', 'audio/mp4'],
  ['mp3', 'audio/mpeg'],
  ['wav', 'audio/wav'],
  ['aac', 'audio/aac'],
  ['ogg', 'audio/ogg'],
  ['opus', 'audio/ogg'],
  ['flac', 'audio/flac'],
  ['weba', 'audio/webm'],
  ['png', 'image/png'],
  ['jpg', 'image/jpeg'],
  ['jpeg', 'image/jpeg'],
  ['gif', 'image/gif'],
  ['webp', 'image/webp'],
  ['pdf', 'application/pdf'],
  ['mp4', 'video/mp4'],
  ['webm', 'video/webm'],
  ['mov', 'video/quicktime'],
]);

export function isMediaMime(mime: string): mime is MediaMime {
  return Object.hasOwn(MEDIA_MIMES, mime);
}

export function isAudioMime(mime: string): boolean {
  return isMediaMime(mime) && MEDIA_MIMES[mime] === 'audio';
}

/** PDF, audio and video travel inside a text part until they are prepared; images go to the model as files. */
export function storedAsText(mime: string): boolean {
  return isMediaMime(mime) && MEDIA_MIMES[mime] !== 'image';
}

/** The media type of a file; its name counts only where the declared type says nothing. */
export function mediaMimeForFile(mime: string, filename: string): MediaMime | undefined {
  const declared = mime.toLowerCase();
  if (isMediaMime(declared)) return declared;
  if (declared === 'audio/x-m4a' || declared === 'audio/m4a') return 'audio/mp4';
  if (declared !== 'application/octet-stream') return undefined;
  return MIMES_BY_EXTENSION.get(filename.slice(filename.lastIndexOf('.') + 1).toLowerCase());
}

export function chatAttachmentByteLimit(mime: string, filename: string): number {
  return mediaMimeForFile(mime, filename) ? MAX_MEDIA_SOURCE_BYTES : MAX_CHAT_ATTACHMENT_BYTES;
}

/** What decides in which form a model gets a file. */
export interface MediaModel {
  readonly providerKind: string;
  readonly inputModalities: readonly string[];
}

/** The model must have the sense, and its provider's wire format a place for this type. */
export function supportsNativeMedia({ providerKind, inputModalities }: MediaModel, mime: MediaMime): boolean {
  const kind = MEDIA_MIMES[mime];
  if (!inputModalities.includes(kind)) return false;
  if (providerKind === 'google') return mime !== 'image/gif';
  if (kind === 'audio') return providerKind === 'custom' && /\/(?:wav|mpeg|mp3)$/.test(mime);
  return kind !== 'video';
}

/** The type that a file's extension stands for. */
export function mediaMimeForName(filename: string): MediaMime | undefined {
  return mediaMimeForFile('application/octet-stream', filename);
}
