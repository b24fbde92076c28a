/*
 * Turns raw tool results into a payload or a list of resource links, and sorts failures by what
 * the provider said. `accepted` belongs before the readers, as these do not look at `isError`. The
 * refusal it throws has the code `provider_failed`, and that is the only code for which
 * `saysNotFound` and `saysOutage` examine the message.
 */
import { MailCalendarError } from '../../contracts/mail/failures.ts';
import { MAIL_CALENDAR_LIMITS as LIMITS } from '../../contracts/mail/fields.ts';
import { isPlainRecord, type PlainRecord } from '../../contracts/values/records.ts';
import { cleanLine, fileLine } from '../content/text.ts';
import { at, countOf, recordsOf } from '../providers/values.ts';

const MAX_REFUSAL_CHARACTERS = 500;
const MAX_URI_CHARACTERS = 8192;
const MAX_TYPE_CHARACTERS = 255;

interface ResourceLink {
  readonly uri: string;
  readonly name: string;
  readonly mimeType: string;
  readonly size: number | null;
}

/** Throws the provider's own words when it refused. */
export function accepted(result: PlainRecord): PlainRecord {
  if (result['isError'] !== true) return result;
  // The first block with text is used; if it is missing or blank after cleaning, a general
  // sentence takes its place.
  const said = recordsOf(result['content']).find(({ text }) => typeof text === 'string')?.['text'];
  const message =
    cleanLine(said, MAX_REFUSAL_CHARACTERS) || 'The mail or calendar provider refused the request.';
  throw new MailCalendarError('provider_failed', message);
}

/** Providers have no common code for an item that was deleted or moved elsewhere, only such words. */
export function saysNotFound(error: unknown): boolean {
  return (
    error instanceof MailCalendarError &&
    error.code === 'provider_failed' &&
    /not ?found|does not exist/i.test(error.message)
  );
}

/** The provider was late or out of order, so that nobody knows what it did. It too says so only in words. */
export function saysOutage(error: unknown): boolean {
  // 502, 503 and 504 match alone, but 500 only before `internal` or `backend`, so a message such
  // as "at most 500 items" is no outage.
  return (
    error instanceof MailCalendarError &&
    error.code === 'provider_failed' &&
    /\btime(?:d[ -]?)?out\b|\bdeadline exceeded\b|\b(?:500 (?:internal|backend)|50[234]\b)/i.test(
      error.message,
    )
  );
}

/**
 * Structured content wins over text, and its `data` is unwrapped even when that is null. Otherwise
 * the first text block is parsed as JSON; a result without text gives null, while broken JSON
 * throws.
 */
export function toolPayload({ structuredContent, content }: PlainRecord): unknown {
  if (isPlainRecord(structuredContent))
    return 'data' in structuredContent ? structuredContent['data'] : structuredContent;
  const text = recordsOf(content).find(({ type }) => type === 'text')?.['text'];
  try {
    return typeof text === 'string' ? JSON.parse(text) : null;
  } catch {
    throw new MailCalendarError('invalid_response', 'The provider sent an unreadable answer.');
  }
}

export function toolResourceLinks(result: PlainRecord): readonly ResourceLink[] {
  const own = linksIn(result['content']);
  // Links nested in the structured data count only when the result has none of its own, so the
  // same link is not listed twice.
  return own.length > 0 ? own : linksIn(at(result, 'structuredContent', 'data', 'content'));
}

function linksIn(content: unknown): ResourceLink[] {
  return recordsOf(content).flatMap(({ type, uri, name, mimeType, size }) => {
    // A URI that is too long drops the link, since a shortened one would point to something else.
    if (type !== 'resource_link' || typeof uri !== 'string' || uri.length > MAX_URI_CHARACTERS) return [];
    return {
      uri,
      name: fileLine(name, LIMITS.name) || 'attachment',
      mimeType: cleanLine(mimeType, MAX_TYPE_CHARACTERS) || 'application/octet-stream',
      size: countOf(size),
    };
  });
}
