// How each provider is asked for a page of a folder.
import { MailCalendarError } from '../../contracts/mail/failures.ts';
import type { MailListQuery } from '../../contracts/mail/mail-requests.ts';
import { GMAIL_ARCHIVE_FOLDER, OUTLOOK_STARRED_FOLDER } from '../providers/messages.ts';

export const PAGE_SIZE = 50;
const OUTLOOK_TOKEN = 'token:';

type Filters = Readonly<Partial<Record<MailListQuery['filter'], string>>>;

const GMAIL_FILTERS: Filters = {
  unread: 'is:unread',
  attachments: 'has:attachment',
  needs_reply: '-from:me',
};
const OUTLOOK_FILTERS: Filters = { unread: 'isRead eq false', attachments: 'hasAttachments eq true' };

/** The service sorts by time, and takes only filters that begin with it. */
export function outlookFilter(
  ...clauses: readonly (string | false | null | undefined)[]
): string | undefined {
  const given = clauses.filter(Boolean);
  return given.length > 0 ? ['receivedDateTime ge 1970-01-01T00:00:00Z', ...given].join(' and ') : undefined;
}

export function odataText(text: string): string {
  return `'${text.replaceAll("'", "''")}'`;
}

/** The search is passed on as typed: Gmail's own syntax works. */
export function gmailListArguments({ folderId, filter, search, cursor }: MailListQuery) {
  const isArchive = folderId === GMAIL_ARCHIVE_FOLDER;
  const terms = [
    isArchive && '-in:inbox -in:spam -in:trash -in:drafts -in:sent',
    GMAIL_FILTERS[filter],
    search,
  ];
  return {
    maxResults: PAGE_SIZE,
    includeLabelIds: isArchive ? undefined : [folderId],
    query: terms.filter(Boolean).join(' ') || undefined,
    pageToken: cursor ?? undefined,
  };
}

/** The service takes its own tokens back, but no count of messages to skip. */
export function outlookPageToken(cursor: string | null): string | undefined {
  return cursor?.startsWith(OUTLOOK_TOKEN) ? cursor.slice(OUTLOOK_TOKEN.length) : undefined;
}

export function outlookListArguments({ folderId, filter, search, cursor }: MailListQuery) {
  const token = outlookPageToken(cursor);
  if (cursor !== null && token === undefined) {
    throw new MailCalendarError('invalid_request', 'This page is no longer available.');
  }
  const isFlagged = folderId === OUTLOOK_STARRED_FOLDER;
  return {
    folder_id: isFlagged ? 'inbox' : folderId,
    top: PAGE_SIZE,
    query: outlookFilter(
      isFlagged && "flag/flagStatus eq 'flagged'",
      OUTLOOK_FILTERS[filter],
      search && `contains(subject,${odataText(search)})`,
    ),
    next_page_token: token,
  };
}
