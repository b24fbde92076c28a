/*
 * Draws a month as a grid of day cells, where the number of a day is a button that starts a new
 * event and the events of that day follow below it. The chosen day belongs to the parent: an arrow
 * key reports the new day through onDay, and focus follows once the parent has rendered it. One
 * number at a time takes part in the tab order, so the arrows do the moving within the grid. A day
 * with more events than fit ends in a button that hands the day to onZoom.
 */
import type { KeyboardEvent } from 'react';
import { useTexts } from '../../i18n/context.tsx';
import { classes } from '../../parts/classes.ts';
import { focusSoon } from '../../parts/focus.ts';
import { addDays, localDay, startOfDay } from '../../rules/days.ts';
import { CURSOR_ID, EventButton, type GridProps } from './event-button.tsx';
import css from './grid.module.css';
import { isOnDay } from './layout.ts';

/**
 * Counts the "more" button as a line: three events all show, but of four only two do, and the
 * button stands for the other two.
 */
const MAX_LINES = 3;
/**
 * A cell says nothing about the time, so a new event is proposed for this hour.
 */
const USUAL_HOUR = 9;
/**
 * In days, as a row is a week. Keys that are not listed keep their usual effect.
 */
const STEPS: Readonly<Record<string, number>> = { ArrowLeft: -1, ArrowRight: 1, ArrowUp: -7, ArrowDown: 7 };

interface MonthProps extends GridProps {
  readonly days: readonly string[];
  /** Shows a day that has more events than fit. */
  readonly onZoom: (day: string) => void;
}

export function MonthGrid({ days, onZoom, ...grid }: MonthProps) {
  const { events, now, day, onDay } = grid;
  const { t, date, briefTime, region } = useTexts();
  const weekdays = new Intl.DateTimeFormat(region, { weekday: 'short' });
  const onKeyDown = (event: KeyboardEvent, from: string) => {
    const step = STEPS[event.key];
    if (step === undefined) return;
    event.preventDefault();
    const next = addDays(from, step);
    onDay(next);
    // The cursor's id stays on the old day until the grid has rendered again, so asking for the id
    // together with the date cannot find the old button.
    focusSoon(() => document.querySelector<HTMLElement>(`#${CURSOR_ID}[data-day="${next}"]`));
  };
  return (
    <div className={css.month}>
      {days.slice(0, 7).map((each) => (
        <span key={each} className={css.weekday} aria-hidden="true">
          {weekdays.format(startOfDay(each))}
        </span>
      ))}
      {days.map((each) => {
        // An event of several days passes this test in each cell that it covers, so it is drawn
        // once per day.
        const own = events.filter((event) => isOnDay(event, each));
        const shown = own.length > MAX_LINES ? own.slice(0, MAX_LINES - 1) : own;
        return (
          <div key={each} className={classes(css.cell, each === localDay(now) && css.todayColumn)}>
            <button
              type="button"
              id={each === day ? CURSOR_ID : undefined}
              data-day={each}
              tabIndex={each === day ? 0 : -1}
              aria-label={t('common.pair', {
                label: date(startOfDay(each), 'weekday'),
                value: t('calendar.new'),
              })}
              className={classes(
                css.number,
                each === localDay(now) && css.today,
                each.slice(0, 7) !== day.slice(0, 7) && css.outside,
              )}
              onKeyDown={(event) => onKeyDown(event, each)}
              onClick={() => grid.onCreate({ day: each, hour: USUAL_HOUR })}
            >
              {Number(each.slice(8))}
            </button>
            {shown.map((event) => (
              <EventButton
                key={event.id}
                event={event}
                grid={grid}
                {...(!event.allDay && { time: briefTime(new Date(event.startsAt)) })}
              />
            ))}
            {shown.length < own.length && (
              <button type="button" className={css.more} onClick={() => onZoom(each)}>
                {t('calendar.more', { count: own.length - shown.length })}
              </button>
            )}
          </div>
        );
      })}
    </div>
  );
}
