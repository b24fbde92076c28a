/*
 * Draws one event as a button and holds what the calendar views share about events: their props,
 * the title and time texts, and the id of the element with the keyboard cursor. The button keeps
 * no state. Its look comes from the event and from the grid's clock and callbacks, and a click
 * hands the event and the button itself to onOpen, so that what opens can be anchored there.
 */
import { Mic, Repeat } from 'lucide-react';
import type { CSSProperties } from 'react';
import type { CalendarEvent } from '../../../main/contracts/mail/calendar.ts';
import { useTexts } from '../../i18n/context.tsx';
import type { Texts } from '../../i18n/texts.ts';
import { classes } from '../../parts/classes.ts';
import { startOfDay } from '../../rules/days.ts';
import type { Slot } from './event-form.ts';
import css from './grid.module.css';
import { daysOf, isOver } from './layout.ts';

/** What the week, the month and the search results show, and what can be done there. */
export interface GridProps {
  readonly events: readonly CalendarEvent[];
  readonly now: Date;
  /** The day that the arrow keys start from. */
  readonly day: string;
  readonly openId: string | undefined;
  /**
   * Undefined makes the button fall back to RECORDING_COLOR.
   */
  readonly colorOf: (event: CalendarEvent) => string | undefined;
  readonly isRecorded: (event: CalendarEvent) => boolean;
  readonly onDay: (day: string) => void;
  readonly onOpen: (event: CalendarEvent, anchor: HTMLElement) => void;
  readonly onCreate: (slot: Slot) => void;
}

/** The element in a grid that its arrow keys move. */
export const CURSOR_ID = 'calendar-cursor';

/** Of a meeting that belongs to no calendar. */
export const RECORDING_COLOR = 'var(--warning)';

export const titleOf = ({ title }: CalendarEvent, { t }: Texts) => title.trim() || t('calendar.noTitle');

/**
 * Three shapes: an all-day event names its day or its first and last day, a timed one within a day
 * gives the day and the time span, and one over midnight gives day and time for both ends, such as
 * "Monday, 22:00 – Tuesday, 01:00".
 */
export function whenText(event: CalendarEvent, { date, t, timeSpan }: Texts): string {
  const [first, last] = daysOf(event).map((day) => date(startOfDay(day), 'weekday'));
  if (event.allDay) return first === last ? `${first}, ${t('calendar.allDay')}` : `${first} – ${last}`;
  const [start, end] = [new Date(event.startsAt), new Date(event.endsAt)];
  return first === last
    ? `${first}, ${timeSpan(start, end)}`
    : `${first}, ${date(start, 'time')} – ${date(end, 'weekday')}, ${date(end, 'time')}`;
}

interface EventButtonProps {
  readonly event: CalendarEvent;
  readonly grid: GridProps;
  /** Shown below the title, or before it on a single line. */
  readonly time?: string;
  readonly look?: 'line' | 'block';
  readonly style?: CSSProperties;
}

/**
 * The visible time is hidden from screen readers because the hidden text at the end already gives
 * the full day and time. The data-event attribute is how useEventLayers finds the button to scroll
 * to after a save.
 */
export function EventButton({ event, grid, time, look = 'line', style }: EventButtonProps) {
  const texts = useTexts();
  const title = titleOf(event, texts);
  return (
    <button
      type="button"
      data-event={event.id}
      aria-haspopup="dialog"
      aria-expanded={event.id === grid.openId}
      title={title}
      className={classes(
        css.event,
        css[look],
        isOver(event, grid.now) && css.over,
        event.myResponse === 'declined' && css.declined,
        event.myResponse === 'needs_action' && css.unanswered,
      )}
      style={{ ...style, '--calendar': grid.colorOf(event) ?? RECORDING_COLOR } as CSSProperties}
      onClick={({ currentTarget }) => grid.onOpen(event, currentTarget)}
    >
      <span className={css.title}>{title}</span>
      {grid.isRecorded(event) && (
        <Mic size={11} strokeWidth={2} role="img" aria-label={texts.t('calendar.recorded')} />
      )}
      {event.recurrence && <Repeat size={11} strokeWidth={2} aria-hidden="true" className={css.repeats} />}
      {time && (
        <span className={css.time} aria-hidden="true">
          {time}
        </span>
      )}
      <span className="visually-hidden">{whenText(event, texts)}</span>
    </button>
  );
}
