/*
 * Fetches the bytes of mail attachments through the account's connector, for a saved download or
 * as data URLs for the pictures in a message. Both ways first await `attachmentReader`, which asks
 * for the message's links, and then call the function it returns once per attachment with their
 * own size limit. An attachment id is a position in the stored message's list, which has to be
 * mapped to one of the provider's links.
 */
import { MailCalendarError } from '../../contracts/mail/failures.ts';
import { toolResourceLinks } from '../connectors/results.ts';
import {
  imageDataUrl,
  imageType,
  INLINE_IMAGE_MAX_BYTES,
  matchInlineImages,
} from '../content/inline-images.ts';
import { recordsOf, textOf } from '../providers/values.ts';
import type { ServiceContext } from './context.ts';
import type { MailLists } from './mail-lists.ts';

export const ATTACHMENT_MAX_BYTES = 25 * 1024 * 1024;

export interface MessageKey {
  readonly accountId: string;
  readonly messageId: string;
}

const tooLarge = () => new MailCalendarError('unsupported', 'This attachment is too large to download here.');

/** Returns the path of the saved file. */
export async function downloadAttachment(
  context: ServiceContext,
  lists: MailLists,
  request: MessageKey & { readonly attachmentId: string },
) {
  const readAttachment = await attachmentReader(context, lists, request);
  return context.options.files.saveDownload(await readAttachment(request.attachmentId, ATTACHMENT_MAX_BYTES));
}

/** The pictures that a message's HTML takes from its own attachments. One that fails is left out. */
export async function inlineImages(
  context: ServiceContext,
  lists: MailLists,
  request: MessageKey & { readonly contentIds: readonly string[] },
) {
  const attachments =
    context.store.mail.message(request.accountId, request.messageId)?.message.attachments ?? [];
  const matches = matchInlineImages(request.contentIds, attachments);
  const images: { readonly contentId: string; readonly dataUrl: string }[] = [];
  // Without a match the provider is not asked for links. Past this point a failure to get the
  // links rejects the whole call, since only the single reads are inside the `try`.
  if (matches.size === 0) return images;
  const readAttachment = await attachmentReader(context, lists, request);
  for (const [contentId, { id }] of matches) {
    try {
      const { mimeType, bytes } = await readAttachment(id, INLINE_IMAGE_MAX_BYTES);
      const type = imageType(mimeType);
      if (type && bytes.length > 0) images.push({ contentId, dataUrl: imageDataUrl(type, bytes) });
    } catch (error) {
      // After a cancellation this throws and ends the loop; any other error is reported and the
      // next picture is tried.
      context.signal.throwIfAborted();
      context.report(error);
    }
  }
  return images;
}

/** Asks once for the links of a message's attachments, and returns what reads one of them. */
export async function attachmentReader(
  context: ServiceContext,
  lists: MailLists,
  { accountId, messageId }: MessageKey,
) {
  const connection = await lists.readableMail(accountId);
  const [name, input] =
    connection.kind === 'gmail'
      ? ['gmail_get_email_attachments', { messageId }]
      : ['outlook_mail_get_email_attachments', { message_id: messageId }];
  const tool = connection.tools.get(name);
  if (!tool) throw new MailCalendarError('unsupported', "This connector can't download attachments.");
  // The reader below closes over these links and the stored list, so reading several attachments
  // of one message costs one request for links.
  const links = toolResourceLinks(await context.call(connection, 'read', name, input));
  const shown = context.store.mail.message(accountId, messageId)?.message.attachments ?? [];

  return async (attachmentId: string, maxBytes: number) => {
    // The links need not come in the order that the member saw, so the name and its rank decide before the place.
    const place = /^\d{1,3}$/.test(attachmentId) ? Number(attachmentId) : Infinity;
    const isNamesake = (other: { readonly name: string }) => other.name === shown[place]?.name;
    // With stored names a.pdf, b.png, a.pdf and id "2", one namesake comes before place 2, so the
    // second a.pdf among the links is taken. If the links hold fewer namesakes, the link at the
    // same place is used. An id that is not one to three digits gives Infinity, which matches
    // nothing and ends in `not_found`.
    const link = links.filter(isNamesake)[shown.slice(0, place).filter(isNamesake).length] ?? links[place];
    if (!link) throw new MailCalendarError('not_found', 'This attachment is no longer available.');
    // A link that states no size counts as 0 and passes here, so the size is measured again once
    // the content has arrived.
    if ((link.size ?? 0) > maxBytes) throw tooLarge();

    const resource = await context.options.connectors.readResource({
      route: connection.route,
      toolName: tool.name,
      uri: link.uri,
      signal: context.signal,
    });
    const { blob, mimeType } =
      recordsOf(resource['contents']).find((item) => typeof item['blob'] === 'string') ?? {};
    if (typeof blob !== 'string')
      throw new MailCalendarError('invalid_response', 'The attachment could not be read.');
    // Computes the decoded size from the base64 text, so content over the limit is refused before
    // a buffer is made for it.
    if (Buffer.byteLength(blob, 'base64') > maxBytes) throw tooLarge();
    return {
      name: link.name,
      mimeType: textOf(mimeType) ?? link.mimeType,
      bytes: Buffer.from(blob, 'base64'),
    };
  };
}
