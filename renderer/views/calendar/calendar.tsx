import { ChevronLeft, ChevronRight, Plus, Search } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import type { CalendarAccount, CalendarEvent } from '../../../main/contracts/mail/calendar.ts';
import { includesFolded } from '../../../main/contracts/values/text.ts';
import { OfflineNotice } from '../../app/offline.tsx';
import { useLasting } from '../../data/delayed.ts';
import { useKeptState } from '../../data/kept.tsx';
import { useNow } from '../../data/now.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Button, IconButton, LinkButton } from '../../parts/button.tsx';
import { classes } from '../../parts/classes.ts';
import { Switcher } from '../../parts/choices.tsx';
import { Month } from '../../parts/day-picker.tsx';
import { Confirmation } from '../../parts/dialog.tsx';
import { FaultLine } from '../../parts/fault-line.tsx';
import { SearchField } from '../../parts/field.tsx';
import { focusSoon } from '../../parts/focus.ts';
import { ViewFrame } from '../../parts/frame.tsx';
import { useNarrow } from '../../parts/narrow.ts';
import { Empty } from '../../parts/states.tsx';
import { addDays, firstWeekday, localDay, monthHeading, startOfDay, weeksOf } from '../../rules/days.ts';
import { AreaChat } from '../chats/area/area-chat.tsx';
import { failureText, useCall, useServiceReading } from '../mail-calendar/calls.ts';
import { ConnectedPage, RefreshButton } from '../mail-calendar/page.tsx';
import { useMeetings } from '../meetings/use-meetings.ts';
import { CalendarList } from './calendar-list.tsx';
import css from './calendar.module.css';
import { CURSOR_ID, EventButton, titleOf, whenText, type GridProps } from './event-button.tsx';
import { EventDialog } from './event-dialog.tsx';
import { seriesNote, type Slot } from './event-form.ts';
import { daysOf } from './layout.ts';
import { MonthGrid } from './month.tsx';
import { EventPopover } from './popover.tsx';
import { placeRecordings } from './recordings.ts';
import { Week } from './week.tsx';

const SIDE_COLUMN_WIDTH = 1120;
const SLOW_AFTER_MS = 400;
/** Before and after the chosen day; the service answers for two months at most. */
const SEARCHED_DAYS = 30;

export default function Calendar() {
  const accounts = useServiceReading('calendar', 'calendarAccounts');
  return (
    <ConnectedPage scope="calendar" accounts={accounts}>
      {(ready) => <Calendars accounts={ready} />}
    </ConnectedPage>
  );
}

function Calendars({ accounts }: { readonly accounts: readonly CalendarAccount[] }) {
  const texts = useTexts();
  const { t, region } = texts;
  const call = useCall();
  const now = useNow();
  const narrow = useNarrow();
  const compact = useNarrow(SIDE_COLUMN_WIDTH);
  /** The control that led to the open dialog. */
  const opener = useRef<HTMLElement | null>(null);
  const smallMonthDay = useRef<HTMLButtonElement>(null);
  /** Saved, and not yet seen by the member. */
  const saved = useRef<string | null>(null);
  const [view, setView] = useKeptState<'week' | 'month'>('calendar:view', () => 'week');
  const [day, setDay] = useState(() => localDay(now));
  const [search, setSearch] = useState('');
  const [opened, setOpened] = useState<{ readonly id: string; readonly anchor: HTMLElement } | null>(null);
  const [editing, setEditing] = useState<CalendarEvent | Slot | null>(null);
  const [deleting, setDeleting] = useState<CalendarEvent | null>(null);

  const weeks = weeksOf(day.slice(0, 7), firstWeekday(region));
  const week = weeks.find((each) => each.includes(day)) ?? [];
  const days = view === 'week' ? week : weeks.flat();
  const wanted = search.trim();
  const [first = day, last = day] = wanted
    ? [addDays(day, -SEARCHED_DAYS), addDays(day, SEARCHED_DAYS)]
    : [days[0], days.at(-1)];
  const range = { from: startOfDay(first).toISOString(), to: startOfDay(addDays(last, 1)).toISOString() };
  const list = useServiceReading('calendar', 'calendars');
  const reading = useServiceReading('calendar', 'listEvents', range);
  const calendars = list.value ?? [];
  const calendarOf = ({ calendarId }: CalendarEvent) => calendars.find(({ id }) => id === calendarId);
  const providerOf = (event: CalendarEvent) =>
    accounts.find(({ id }) => id === calendarOf(event)?.accountId)?.provider;
  const meetings = useMeetings().value ?? [];
  const recorded = placeRecordings(meetings, reading.value, range, now);
  const events = [...(reading.value ?? []).filter((event) => calendarOf(event)?.visible), ...recorded.events];
  const open = events.find(({ id }) => id === opened?.id);
  const failure = list.failure ?? reading.failure;
  // Without a word, days that are still being read would pass for free ones.
  const isSlow = useLasting(!reading.value && !failure, SLOW_AFTER_MS);
  useEffect(() => {
    const event = saved.current && document.querySelector(`[data-event="${CSS.escape(saved.current)}"]`);
    if (!event) return;
    event.scrollIntoView({ block: 'nearest' });
    saved.current = null;
  }, [reading.value, day]);

  const focusGrid = () => requestAnimationFrame(() => focusSoon(() => document.getElementById(CURSOR_ID)));
  const focusOpener = () =>
    requestAnimationFrame(() =>
      focusSoon(() => (opener.current?.isConnected ? opener.current : document.getElementById(CURSOR_ID))),
    );
  const create = (slot: Slot, from: HTMLElement | null = null) => {
    opener.current = from;
    setEditing(slot);
  };
  const turn = (steps: number) => {
    const month = startOfDay(`${day.slice(0, 7)}-01`);
    month.setMonth(month.getMonth() + steps);
    setDay(view === 'week' ? addDays(day, 7 * steps) : localDay(month));
  };
  const remove = async (event: CalendarEvent) => {
    const outcome = await call('deleteEvent', { eventId: event.id });
    if (outcome.ok) opener.current = null;
    return outcome.ok ? null : failureText(outcome, t);
  };
  const grid: GridProps = {
    events,
    now,
    day,
    openId: open?.id,
    colorOf: (event) => calendarOf(event)?.color,
    isRecorded: ({ id }) => recorded.byEvent.has(id),
    onDay: setDay,
    onOpen: ({ id }, anchor) => {
      opener.current = anchor;
      setOpened({ id, anchor });
    },
    onCreate: (slot) => calendars.length > 0 && !open && create(slot),
  };

  const searchField = (
    <SearchField
      label={t('calendar.search')}
      value={search}
      onChange={(event) => setSearch(event.currentTarget.value)}
    />
  );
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
      strip={<OfflineNotice />}
      foot={
        <AreaChat
          resources={[{ kind: 'calendar_days', label: t('chats.resources.days'), reference: range }]}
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
          {isSlow && (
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
                    list.reload();
                    reading.reload();
                    focusGrid();
                  }}
                >
                  {t('common.retry')}
                </LinkButton>
              </FaultLine>
            </div>
          )}
          {wanted ? (
            reading.value && <Matches grid={grid} wanted={wanted} first={first} last={last} />
          ) : view === 'week' ? (
            <Week {...grid} week={week} oneDay={narrow} />
          ) : (
            <MonthGrid
              {...grid}
              days={days}
              onZoom={(chosen) => {
                setDay(chosen);
                setView('week');
                focusGrid();
              }}
            />
          )}
        </div>
      </div>
      {open && opened && (
        <EventPopover
          key={open.id}
          event={open}
          calendar={calendarOf(open)}
          recordings={recorded.byEvent.get(open.id) ?? []}
          anchor={opened.anchor}
          now={now}
          onEdit={() => {
            setOpened(null);
            setEditing(open);
          }}
          onDelete={() => {
            setOpened(null);
            setDeleting(open);
          }}
          onGone={() => {
            setOpened(null);
            focusGrid();
          }}
          onClose={() => setOpened((current) => (current === opened ? null : current))}
        />
      )}
      {editing && (
        <EventDialog
          // As it is now: saved as it was when the dialog opened, it would undo what others have changed since.
          subject={('id' in editing && events.find(({ id }) => id === editing.id)) || editing}
          accounts={accounts}
          calendars={calendars}
          onSaved={(event) => {
            setEditing(null);
            saved.current = event.id;
            setDay(daysOf(event)[0]);
            if (!calendarOf(event)?.visible)
              void call('setCalendarVisible', { calendarId: event.calendarId, visible: true });
            focusOpener();
          }}
          onClose={() => {
            setEditing(null);
            focusOpener();
          }}
        />
      )}
      {deleting && (
        <Confirmation
          critical
          title={t('calendar.deleteTitle', { title: titleOf(deleting, texts) })}
          text={[
            t('calendar.deleteText'),
            deleting.recurrence && seriesNote(deleting, providerOf(deleting), t),
          ]
            .filter(Boolean)
            .join(' ')}
          action={t('common.delete')}
          onConfirm={() => remove(deleting)}
          onClose={() => {
            setDeleting(null);
            focusOpener();
          }}
        />
      )}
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

function Matches({ grid, wanted, first, last }: MatchesProps) {
  const texts = useTexts();
  const matches = grid.events.filter(({ title, location, description, attendees }) =>
    includesFolded(
      [title, location, description, ...attendees.flatMap(({ name, address }) => [name, address])].join('\n'),
      wanted,
    ),
  );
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
