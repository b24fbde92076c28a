import type { PlainRecord } from '../../../main/contracts/values/records.ts';
import type { Person } from '../people.ts';

export const CALENDAR_PROVIDERS = ['google', 'microsoft'] as const;
export type CalendarProvider = (typeof CALENDAR_PROVIDERS)[number];

export type Response = 'accepted' | 'declined' | 'tentative' | 'needs_action';

export interface CalendarEvent {
  readonly id: string;
  readonly calendar: string;
  /** Where the organizer made it. Guests see it at both providers. */
  readonly provider?: CalendarProvider;
  readonly organizer: Person;
  readonly guests: readonly (Person & { readonly response: Response })[];
  readonly title: string;
  /** Of an all-day event: midnight UTC, and the end is exclusive. */
  readonly start: number;
  readonly end: number;
  readonly allDay: boolean;
  /** Plain text or HTML. */
  readonly description: string;
  readonly location: string;
  readonly hasVideo: boolean;
  readonly rule: string | null;
  /** The series of which this is one occurrence. */
  readonly seriesId?: string;
  /** The starts of a series' occurrences that were changed or deleted. */
  readonly exceptions?: readonly number[];
  /** Laid over what the provider answers, to make a malformed event. */
  readonly overrides?: PlainRecord;
}

export type EventChanges = { readonly [Key in keyof CalendarEvent]?: CalendarEvent[Key] | undefined };
