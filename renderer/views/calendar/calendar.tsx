/*
 * Draws the calendar as a week or a month, with a search, a small month for choosing a day and the
 * list of calendars. The chosen day and the view give the range of days, useShownEvents reads the
 * events of that range, and the grids show them. A search widens the range around the day and puts
 * a list of matches in place of the grid. Week, month and matches share one grid object with the
 * events and handlers, while useEventLayers supplies the open event and the functions that show or
 * create one.
 */
import { ChevronLeft, ChevronRight, Plus, Search } from 'lucide-react';
import { useRef, useState } from 'react';
import type { CalendarAccount } from '../../../main/contracts/mail/calendar.ts';
import { includesFolded } from '../../../main/contracts/values/text.ts';
import { useKeptState } from '../../data/kept.tsx';
import { useNow } from '../../data/now.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Button, IconButton, LinkButton } from '../../parts/button.tsx';
import { classes } from '../../parts/classes.ts';
import { Switcher } from '../../parts/choices.tsx';
import { Month } from '../../parts/day-picker.tsx';
import { FaultLine } from '../../parts/fault-line.tsx';
import { SearchField } from '../../parts/field.tsx';
import { ViewFrame } from '../../parts/frame.tsx';
import { useNarrow } from '../../parts/narrow.ts';
import { Empty } from '../../parts/states.tsx';
import { addDays, firstWeekday, localDay, monthHeading, startOfDay, weeksOf } from '../../rules/days.ts';
import { AreaChat } from '../chats/area/area-chat.tsx';
import { failureText, useServiceReading } from '../mail-calendar/calls.ts';
import { AccountNotice, ConnectedPage, RefreshButton } from '../mail-calendar/page.tsx';
import { CalendarList } from './calendar-list.tsx';
import css from './calendar.module.css';
import { CURSOR_ID, EventButton, whenText, type GridProps } from './event-button.tsx';
import { focusGrid, useEventLayers } from './event-layers.tsx';
import { MonthGrid } from './month.tsx';
import { useShownEvents } from './shown-events.ts';
import { Week } from './week.tsx';

/**
 * Decides `compact`, in which the side column is left out and its search and calendar list move to
 * a toolbar above the grid, together with the switcher.
 */
const SIDE_COLUMN_WIDTH = 1120;
/** Before and after the chosen day; the service answers for two months at most. */
const SEARCHED_DAYS = 30;

/**
 * Calendars is rendered through the callback that ConnectedPage calls with the accounts, so its
 * hooks can count on a list.
 */
export default function Calendar() {
  const accounts = useServiceReading('calendar', 'calendarAccounts');
  return (
    <ConnectedPage scope="calendar" accounts={accounts}>
      {(ready) => <Calendars accounts={ready} />}
    </ConnectedPage>
  );
}

function Calendars({ accounts }: { readonly accounts: readonly CalendarAccount[] }) {
  const { t, region } = useTexts();
  const now = useNow();
  const narrow = useNarrow();
  const compact = useNarrow(SIDE_COLUMN_WIDTH);
  const smallMonthDay = useRef<HTMLButtonElement>(null);
  const [view, setView] = useKeptState<'week' | 'month'>('calendar:view', () => 'week');
  // Today is taken only for the first render; afterwards `now` moves on, but the shown day changes
  // only through setDay.
  const [day, setDay] = useState(() => localDay(now));
  const [search, setSearch] = useState('');

  // The first seven characters of '2026-10-14' are its month, '2026-10'. The week on show is the
  // one of these weeks that holds the day, and the month view uses them all.
  const weeks = weeksOf(day.slice(0, 7), firstWeekday(region));
  const week = weeks.find((each) => each.includes(day)) ?? [];
  const days = view === 'week' ? week : weeks.flat();
  // Spaces alone are no search and leave the grid in place.
  const wanted = search.trim();
  // The range to read. A search from 14 October 2026 covers 14 September to 13 November; otherwise
  // the first and last shown day count. The defaults fall back to the day itself if the list of
  // days is empty.
  const [first = day, last = day] = wanted
    ? [addDays(day, -SEARCHED_DAYS), addDays(day, SEARCHED_DAYS)]
    : [days[0], days.at(-1)];
  const shown = useShownEvents(accounts, { first, last, now });
  const { calendars, events, failure } = shown;
  const { layers, openId, show, create } = useEventLayers({ accounts, shown, now, day, onDay: setDay });
  const turn = (steps: number) => {
    const month = startOfDay(`${day.slice(0, 7)}-01`);
    // Steps from the first of the month, because setMonth runs over when the target month is too
    // short: from 31 January one step would end in March. Turning a month therefore lands on its
    // first day, while turning a week moves by seven days and keeps the weekday.
    month.setMonth(month.getMonth() + steps);
    setDay(view === 'week' ? addDays(day, 7 * steps) : localDay(month));
  };
  // Handed to Week, MonthGrid and Matches alike, so an event is colored, marked and opened in the
  // same way wherever it is shown.
  const grid: GridProps = {
    events,
    now,
    day,
    openId,
    colorOf: (event) => shown.calendarOf(event)?.color,
    isRecorded: (event) => shown.recordingsOf(event).length > 0,
    onDay: setDay,
    onOpen: show,
    // A slot creates an event only if there is a calendar to put it in and no event is open.
    onCreate: (slot) => calendars.length > 0 && openId === undefined && create(slot),
  };

  // Built ahead of the frame because this field and the switcher each have two possible places, of
  // which `compact` picks one.
  const searchField = <SearchField label={t('calendar.search')} value={search} onChange={setSearch} />;
  const switcher = (
    <Switcher
      label={t('calendar.view')}
      value={view}
      options={(['week', 'month'] as const).map((value) => ({ value, label: t(`calendar.${value}`) }))}
      onChange={setView}
    />
  );
  return (
    <ViewFrame
      title={monthHeading(day, region)}
      strip={<AccountNotice scope="calendar" />}
      foot={
        <AreaChat
          resources={[{ kind: 'calendar_days', label: t('chats.resources.days'), reference: shown.range }]}
        />
      }
      beside={
        <div className={css.turn}>
          <IconButton
            small
            icon={ChevronLeft}
            label={t(view === 'week' ? 'calendar.previousWeek' : 'common.previousMonth')}
            onClick={() => turn(-1)}
          />
          <Button small onClick={() => setDay(localDay(now))}>
            {t('common.today')}
          </Button>
          <IconButton
            small
            icon={ChevronRight}
            label={t(view === 'week' ? 'calendar.nextWeek' : 'common.nextMonth')}
            onClick={() => turn(1)}
          />
        </div>
      }
      actions={
        <>
          {!compact && switcher}
          <RefreshButton scope="calendar" />
          <Button
            small
            off={calendars.length === 0}
            onClick={({ currentTarget }) =>
              create({ day, hour: Math.min(23, now.getHours() + 1) }, currentTarget)
            }
          >
            <Plus size={14} strokeWidth={2} aria-hidden="true" />
            {t('calendar.new')}
          </Button>
        </>
      }
    >
      <div className={css.columns}>
        {!compact && (
          <div className={css.side}>
            {searchField}
            <Month
              value={day}
              marked={view === 'week' ? week : []}
              current={smallMonthDay}
              onChoose={(chosen) => setDay(chosen ?? day)}
            />
            <CalendarList accounts={accounts} calendars={calendars} />
          </div>
        )}
        <div className={css.main}>
          {compact && (
            <div className={css.toolbar}>
              {switcher}
              {searchField}
              <CalendarList asMenu accounts={accounts} calendars={calendars} />
            </div>
          )}
          {shown.isSlow && (
            <p role="status" className={classes(css.failure, css.quiet)}>
              {t('common.loading')}
            </p>
          )}
          {failure && (
            <div className={css.failure}>
              <FaultLine>
                {t('calendar.failed')}. {failureText(failure, t)}{' '}
                <LinkButton
                  onClick={() => {
                    shown.reload();
                    // The link goes away together with the failure, so the focus is moved to the
                    // grid rather than lost.
                    focusGrid();
                  }}
                >
                  {t('common.retry')}
                </LinkButton>
              </FaultLine>
            </div>
          )}
          {wanted ? (
            shown.read && <Matches grid={grid} wanted={wanted} first={first} last={last} />
          ) : view === 'week' ? (
            <Week {...grid} week={week} oneDay={narrow} />
          ) : (
            <MonthGrid
              {...grid}
              days={days}
              onZoom={(chosen) => {
                // Choosing a day in the month opens its week. The pressed element disappears with
                // the month grid, which is why the focus is sent to the grid that follows.
                setDay(chosen);
                setView('week');
                focusGrid();
              }}
            />
          )}
        </div>
      </div>
      {layers}
    </ViewFrame>
  );
}

interface MatchesProps {
  readonly grid: GridProps;
  readonly wanted: string;
  /** The days that were searched. */
  readonly first: string;
  readonly last: string;
}

/**
 * Filters the events already read and asks for no others, so a match outside the searched days
 * isn't found; the line on top tells the member which days those are.
 */
function Matches({ grid, wanted, first, last }: MatchesProps) {
  const texts = useTexts();
  // Joining with line breaks keeps a word from matching across two fields: a title ending in 'ab'
  // before a place starting with 'c' is no match for 'abc'. A location or description that is null
  // becomes an empty line in the join.
  const matches = grid.events.filter(({ title, location, description, attendees }) =>
    includesFolded(
      [title, location, description, ...attendees.flatMap(({ name, address }) => [name, address])].join('\n'),
      wanted,
    ),
  );
  // Both days are present, as map returns one text for each; the defaults are there for the type
  // checker, which knows only a list of strings.
  const [from = '', to = ''] = [first, last].map((day) => texts.date(startOfDay(day), 'day'));
  return (
    <div className={css.matches}>
      <p id={CURSOR_ID} tabIndex={-1} className={css.quiet}>
        {texts.t('calendar.searched', { from, to })}
      </p>
      {matches.length === 0 && <Empty small icon={Search} title={texts.t('mail.noMatch')} />}
      {matches.map((event) => (
        <EventButton key={event.id} event={event} grid={grid} look="block" time={whenText(event, texts)} />
      ))}
    </div>
  );
}
