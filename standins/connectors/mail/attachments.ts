/*
 * Carries files between uploads, stored messages and resource links. takeUploads turns references
 * into bytes for a letter, attachmentLinks gives each stored attachment a uri, and readAttachment
 * takes such a uri apart to return the content.
 */
import { z } from 'zod';
import { connectorOutgoingFileReferenceSchema } from '../../../main/contracts/agents/connector-files.ts';
import { sha256 } from '../../../main/support/digest.ts';
import { Clock } from '../../backend/clock.ts';
import { takeOutgoingFile } from '../../backend/storage/connector-files.ts';
import type { ConnectorCall, ToolResult } from '../connector.ts';
import { ToolRefusal } from '../tool-refusal.ts';
import type { Mailbox } from './mailbox.ts';
import type { MailFile, Message } from './message.ts';

/**
 * The number is the position in the message's attachments, from 0, so their order must not change.
 */
const ATTACHMENT_URI = /^mail:\/\/messages\/([^/]+)\/attachments\/(\d+)$/;

export const attachmentsSchema = z.array(connectorOutgoingFileReferenceSchema).max(20).default([]);

export function takeUploads(
  { store, member }: ConnectorCall,
  references: z.output<typeof attachmentsSchema>,
): MailFile[] {
  return references.map(({ fileId, name, mimeType, sha256: digest }) => {
    const bytes = takeOutgoingFile(store.database, new Clock(() => store.now), member.userId, fileId);
    // A file that is missing, or whose bytes differ from the reference, refuses the whole letter.
    if (!bytes || sha256(bytes) !== digest) throw new ToolRefusal(`${name} was not uploaded.`);
    return { name, mimeType, bytes };
  });
}

export function attachmentLinks({ id, attachments }: Message): ToolResult {
  const links = attachments.map(({ name, mimeType, size }, index) => ({
    type: 'resource_link',
    uri: `mail://messages/${id}/attachments/${index}`,
    name,
    mimeType,
    size,
  }));
  return { content: [{ type: 'text', text: JSON.stringify({ count: links.length }) }, ...links] };
}

export function readAttachment(mailbox: Mailbox, uri: string) {
  // A uri of another shape leaves index undefined, which becomes NaN and finds no file, so the
  // result is undefined and not a refusal.
  const [, id = '', index] = ATTACHMENT_URI.exec(uri) ?? [];
  const message = mailbox.find(id);
  const file = message && mailbox.files(message)[Number(index)];
  return file && [{ uri, mimeType: file.mimeType, blob: file.bytes.toString('base64') }];
}
