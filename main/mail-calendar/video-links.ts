// Where to join a provider's event: the same link in the calendar, on Home and on the reminder card.
import { isMeetingLink } from '../contracts/meetings/links.ts';
import { recordsOf } from '../contracts/values/records.ts';
import { httpsLink } from './content/links.ts';
import { locationText } from './providers/events.ts';
import { at } from './providers/values.ts';

const MAX_SEARCHED_CHARACTERS = 50_000;

export function googleVideoLink(event: unknown): string | null {
  const video = recordsOf(at(event, 'conferenceData', 'entryPoints')).find(
    ({ entryPointType }) => entryPointType === 'video',
  );
  return (
    httpsLink(at(event, 'hangoutLink')) ??
    httpsLink(video?.['uri']) ??
    meetingLinkIn(locationText(at(event, 'location'))) ??
    meetingLinkIn(at(event, 'description'))
  );
}

export function outlookVideoLink(event: unknown): string | null {
  return (
    httpsLink(at(event, 'onlineMeeting', 'joinUrl')) ??
    httpsLink(at(event, 'onlineMeetingUrl')) ??
    meetingLinkIn(locationText(at(event, 'location', 'displayName'))) ??
    meetingLinkIn(at(event, 'body', 'content'))
  );
}

/** The first link to a video meeting service in a text. */
export function meetingLinkIn(text: unknown): string | null {
  if (typeof text !== 'string') return null;
  for (const [run] of text
    .slice(0, MAX_SEARCHED_CHARACTERS)
    .matchAll(/https:\/\/[^\s<>"')\]]{0,4096}[^\s<>"')\].,;:!?]/g)) {
    // In an HTML description the link's "&" is escaped, and its meeting code would be lost.
    const link = httpsLink(run.replaceAll('&amp;', '&'));
    if (isMeetingLink(link)) return link;
  }
  return null;
}
