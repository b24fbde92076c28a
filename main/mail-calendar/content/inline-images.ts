import type { MailAttachmentSummary } from '../../contracts/mail/mail-records.ts';

export const INLINE_IMAGE_MAX_BYTES = 2 * 1024 * 1024;
const INLINE_IMAGE_TYPES = new Set(['image/png', 'image/gif', 'image/jpeg', 'image/webp']);

/** The type under which a picture is shown; null for anything that may not be shown as one. */
export function imageType(contentType: string): string | null {
  const type = contentType.replace(/;.*/s, '').trim().toLowerCase().replace('image/jpg', 'image/jpeg');
  return INLINE_IMAGE_TYPES.has(type) ? type : null;
}

export function imageDataUrl(type: string, bytes: Uint8Array): string {
  return `data:${type};base64,${Buffer.from(bytes).toString('base64')}`;
}

/** Providers do not say which attachment a content id means: names decide, then the order if the counts agree. */
export function matchInlineImages(
  contentIds: readonly string[],
  attachments: readonly MailAttachmentSummary[],
): ReadonlyMap<string, MailAttachmentSummary> {
  const free = attachments.filter(
    ({ mimeType, size }) => imageType(mimeType) && size <= INLINE_IMAGE_MAX_BYTES,
  );
  const matches = new Map<string, MailAttachmentSummary>();
  const unmatched: string[] = [];
  for (const id of new Set(contentIds)) {
    const wanted = id.replace(/@.*/s, '').toLowerCase();
    const index = free.findIndex(({ name }) => name.toLowerCase() === wanted);
    if (index < 0) unmatched.push(id);
    else matches.set(id, free.splice(index, 1)[0]!);
  }
  if (unmatched.length === free.length)
    for (const [index, id] of unmatched.entries()) matches.set(id, free[index]!);
  return matches;
}
