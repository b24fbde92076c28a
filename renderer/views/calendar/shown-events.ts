import type { CalendarAccount, CalendarEvent } from '../../../main/contracts/mail/calendar.ts';
import { useLasting } from '../../data/delayed.ts';
import { addDays, startOfDay } from '../../rules/days.ts';
import { useServiceReading } from '../mail-calendar/calls.ts';
import { useMeetings } from '../meetings/use-meetings.ts';
import { placeRecordings } from './recordings.ts';

const SLOW_AFTER_MS = 400;

interface ShownDays {
  readonly first: string;
  readonly last: string;
  readonly now: Date;
}

/** The events of some days in the calendars that show, and the meetings that were recorded then. */
export function useShownEvents(accounts: readonly CalendarAccount[], { first, last, now }: ShownDays) {
  const range = { from: startOfDay(first).toISOString(), to: startOfDay(addDays(last, 1)).toISOString() };
  const list = useServiceReading('calendar', 'calendars');
  const reading = useServiceReading('calendar', 'listEvents', range);
  const recorded = placeRecordings(useMeetings().value ?? [], reading.value, range, now);
  const calendars = list.value ?? [];
  const calendarOf = ({ calendarId }: CalendarEvent) => calendars.find(({ id }) => id === calendarId);
  const failure = list.failure ?? reading.failure;
  return {
    range,
    calendars,
    calendarOf,
    providerOf: (event: CalendarEvent) =>
      accounts.find(({ id }) => id === calendarOf(event)?.accountId)?.provider,
    events: [...(reading.value ?? []).filter((event) => calendarOf(event)?.visible), ...recorded.events],
    recordingsOf: ({ id }: CalendarEvent) => recorded.byEvent.get(id) ?? [],
    /** What the service has answered; another object after each new answer. */
    read: reading.value,
    failure,
    /** Without a word, days that are still being read would pass for free ones. */
    isSlow: useLasting(!reading.value && !failure, SLOW_AFTER_MS),
    reload() {
      list.reload();
      reading.reload();
    },
  };
}

export type ShownEvents = ReturnType<typeof useShownEvents>;
