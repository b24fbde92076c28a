/*
 * Draws a week, or one day of it, as columns of 24 hours with the all-day events in a strip above.
 * Places are worked out in minutes or hours and turned into percentages, so the style sheet alone
 * decides how tall the grid is. The keyboard works through one invisible-to-layout cursor button,
 * placed by the parent's day and the hour kept here; the mouse works on the columns themselves.
 * Both end in the same onCreate, and a click also moves the cursor to where it landed.
 */
import {
  useLayoutEffect,
  useRef,
  useState,
  type CSSProperties,
  type KeyboardEvent,
  type MouseEvent,
} from 'react';
import { useTexts } from '../../i18n/context.tsx';
import { classes } from '../../parts/classes.ts';
import { addDays, localDay, startOfDay } from '../../rules/days.ts';
import { CURSOR_ID, EventButton, titleOf, type GridProps } from './event-button.tsx';
import css from './grid.module.css';
import { DAY_MINUTES, hoursBetween, isOnDay, minuteOn, placeDay } from './layout.ts';

const HOURS = Array.from({ length: 24 }, (_, hour) => hour);
/**
 * In hours, so the half puts 7:30 at the upper edge when the grid opens.
 */
const FIRST_SHOWN_HOUR = 7.5;
/** Shorter events have no room for a second line. */
const TWO_LINE_MINUTES = 60;

/** Breaks before the dash and not after it, so that a narrow day shows the start alone. */
const foldable = (span: string) => span.replace(/–(\s?)/u, (_, gap) => `\u200b–\u2060${gap && '\u00a0'}`);
/**
 * Left and right change the day and keep the hour; up and down change the hour and keep the day.
 */
const MOVES: Readonly<Record<string, readonly [days: number, hours: number]>> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
};

/**
 * A percentage for CSS: minute 90 of 1440 gives 6.25%, and column 1 of 4 gives 25%.
 */
const share = (part: number, whole: number) => `${(100 * part) / whole}%`;

interface WeekProps extends GridProps {
  readonly week: readonly string[];
  /** Only the chosen day, below the week as a row of dates. */
  readonly oneDay: boolean;
}

export function Week({ week, oneDay, ...grid }: WeekProps) {
  const { events, now, day, onDay } = grid;
  const texts = useTexts();
  const { t, date, timeSpan, region } = texts;
  const scroller = useRef<HTMLDivElement>(null);
  // Stays null when today is not among the days shown, and the grid then opens at the usual hour.
  const present = useRef<HTMLSpanElement>(null);
  /** Where the mouse button went down, in hours. */
  const pressed = useRef<number | null>(null);
  // The hour of the cursor, a whole number from 0 to 23. It is kept when the day changes.
  const [hour, setHour] = useState(9);
  const days = oneDay ? [day] : week;
  const today = localDay(now);
  const weekdays = new Intl.DateTimeFormat(region, { weekday: 'short' });
  // Runs once, before the first paint, so that the member sees no jump and later scrolling is left
  // alone. The order matters: the morning comes first, and the line of the present then moves the
  // grid only if it is still out of sight.
  useLayoutEffect(() => {
    scroller.current?.scrollTo({ top: (scroller.current.scrollHeight * FIRST_SHOWN_HOUR) / HOURS.length });
    present.current?.scrollIntoView({ block: 'nearest' });
  }, []);

  // The earliest event that touches the cursor's hour, by the times as drawn. At hour 9 that means
  // a start before minute 600 and an end after 540, so an event that ends at 9:00 does not count.
  // One from 8:50 to 8:55 does, as it is drawn until 9:15.
  const underCursor = placeDay(events, day).find(
    ({ start, end }) => start < (hour + 1) * 60 && end > hour * 60,
  )?.event;
  const moveCursor = (event: KeyboardEvent<HTMLElement>) => {
    const move = MOVES[event.key];
    if (!move) return;
    event.preventDefault();
    onDay(addDays(day, move[0]));
    // Held within the day: going down from 23 stays there and does not run into the next day.
    setHour(Math.max(0, Math.min(23, hour + move[1])));
    // Taken out now, since React clears currentTarget once the handler has returned.
    const cursor = event.currentTarget;
    // The button gets its new place in the next render, so scrolling at once would aim at the old
    // one.
    requestAnimationFrame(() => cursor.scrollIntoView({ block: 'nearest' }));
  };
  /** Null on an event. */
  const hourUnder = ({ target, currentTarget, clientY }: MouseEvent<HTMLElement>) => {
    // The rectangle is measured in the window, as clientY is, so scrolling needs no correction. In
    // a column 960 pixels tall, 380 pixels below its top is 9.5, or half past nine.
    const { top, height } = currentTarget.getBoundingClientRect();
    return target === currentTarget ? ((clientY - top) / height) * HOURS.length : null;
  };
  const createAt = (each: string, event: MouseEvent<HTMLElement>) => {
    const released = hourUnder(event);
    if (released === null) return;
    // A press on an event leaves null behind, and the release alone then chooses a single hour. A
    // drag from 9.95 to 11.1 gives hour 10 and a length of 1, because both ends lie within the
    // tolerance of a line.
    const chosen = hoursBetween(pressed.current ?? released, released);
    onDay(each);
    setHour(chosen.hour);
    grid.onCreate({ day: each, ...chosen });
  };

  return (
    <div className={css.week} style={{ '--days': days.length } as CSSProperties}>
      <div className={classes(css.dates, oneDay && css.dateRow)}>
        {week.map((each) => (
          <button
            key={each}
            type="button"
            tabIndex={oneDay ? 0 : -1}
            aria-pressed={each === day}
            className={classes(css.date, each === today && css.today)}
            onClick={() => onDay(each)}
          >
            <b>{Number(each.slice(8))}</b> {weekdays.format(startOfDay(each))}
          </button>
        ))}
      </div>
      <div className={css.allDay}>
        <span className={css.axis}>{t('calendar.allDay')}</span>
        <div>
          {events.map((event) => {
            // One flag per shown day. Timed events get false throughout and are left to the
            // columns below.
            const covered = days.map((each) => event.allDay && isOnDay(event, each));
            // Grid lines count from 1 and the end line lies behind the last day: days 2 to 4,
            // counted from 0, give "3 / 6". An event that reaches beyond the week is cut off at
            // its edges, as only shown days are looked at.
            const gridColumn = `${covered.indexOf(true) + 1} / ${covered.lastIndexOf(true) + 2}`;
            return (
              covered.includes(true) && (
                <EventButton key={event.id} event={event} grid={grid} style={{ gridColumn }} />
              )
            );
          })}
        </div>
      </div>
      <div ref={scroller} className={css.scroller}>
        <div className={css.hours} aria-hidden="true">
          {HOURS.map((at) => (
            <span key={at} className={css.axis}>
              {at > 0 && texts.hour(at)}
            </span>
          ))}
        </div>
        <div className={css.days}>
          <button
            type="button"
            id={CURSOR_ID}
            className={css.cursor}
            aria-label={t('common.pair', {
              label: `${date(startOfDay(day), 'weekday')}, ${texts.hour(hour)}`,
              value: underCursor ? titleOf(underCursor, texts) : t('calendar.new'),
            })}
            style={{ left: share(days.indexOf(day), days.length), top: share(hour, HOURS.length) }}
            onKeyDown={moveCursor}
            onClick={({ currentTarget }) =>
              underCursor ? grid.onOpen(underCursor, currentTarget) : grid.onCreate({ day, hour })
            }
          />
          {days.map((each) => (
            <div
              key={each}
              className={classes(css.day, each === today && !oneDay && css.todayColumn)}
              onMouseDown={(event) => void (pressed.current = hourUnder(event))}
              onClick={(event) => createAt(each, event)}
            >
              {placeDay(events, each).map(({ event, start, end, column, columns }) => (
                <EventButton
                  key={event.id}
                  event={event}
                  grid={grid}
                  {...(end - start >= TWO_LINE_MINUTES && {
                    look: 'block',
                    time: foldable(timeSpan(new Date(event.startsAt), new Date(event.endsAt))),
                  })}
                  style={{
                    top: share(start, DAY_MINUTES),
                    height: `calc(${share(end - start, DAY_MINUTES)} - 1px)`,
                    left: `calc(${share(column, columns)} + 2px)`,
                    width: `calc(${share(1, columns)} - 5px)`,
                  }}
                />
              ))}
              {each === today && (
                <span
                  ref={present}
                  className={css.now}
                  style={{ top: share(minuteOn(each, now), DAY_MINUTES) }}
                />
              )}
            </div>
          ))}
        </div>
      </div>
    </div>
  );
}
