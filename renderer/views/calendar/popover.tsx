/*
 * Shows the details of one event beside the element that was pressed, with the means to edit,
 * delete, join, record or answer it. The parent decides whether it is there at all: this code asks
 * to be closed and never closes itself. An answer goes to the service, and its outcome either
 * shows as a fault in the popover or, when the event no longer exists, as a toast that outlives
 * it. Without a calendar the event stands for a recording, so editing, deleting and joining are
 * left out.
 */
import { Popover, PopoverHeading, usePopoverStore } from '@ariakit/react/popover';
import {
  Check,
  CircleHelp,
  MapPin,
  Mic,
  Minus,
  Pencil,
  Repeat,
  Text,
  Trash2,
  Users,
  X,
  type LucideIcon,
} from 'lucide-react';
import { useState, type ReactNode } from 'react';
import type { CalendarEvent, CalendarSummary } from '../../../main/contracts/mail/calendar.ts';
import { recurrenceFrequency } from '../../../main/contracts/mail/recurrence.ts';
import { useIsShown } from '../../data/shown.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Button, IconButton } from '../../parts/button.tsx';
import { FaultLine } from '../../parts/fault-line.tsx';
import { useToast } from '../../parts/toasts.tsx';
import { AddressMark } from '../mail-calendar/address-field.tsx';
import { nameOf } from '../mail-calendar/addresses.ts';
import { failureText, useCall } from '../mail-calendar/calls.ts';
import { LinkedText } from '../mail-calendar/linked-text.tsx';
import { MeetingState } from '../meetings/state.tsx';
import type { ListedMeeting } from '../meetings/use-meetings.ts';
import { Swatch } from './calendar-list.tsx';
import css from './calendar.module.css';
import { RECORDING_COLOR, titleOf, whenText } from './event-button.tsx';
import { Join } from './join.tsx';

/**
 * Guests can be in each of these four states, while ANSWERS has the three that the member can
 * choose: one cannot go back to not having answered.
 */
const RESPONSE_ICONS = { accepted: Check, declined: X, tentative: CircleHelp, needs_action: Minus };
const ANSWERS = ['accepted', 'tentative', 'declined'] as const;

interface EventPopoverProps {
  readonly event: CalendarEvent;
  /** A meeting that was recorded without an event has none. */
  readonly calendar: CalendarSummary | undefined;
  /**
   * With more than one, each shows its starting time to tell them apart; a single one shows a
   * microphone instead.
   */
  readonly recordings: readonly ListedMeeting[];
  readonly anchor: HTMLElement;
  readonly now: Date;
  readonly onEdit: () => void;
  readonly onDelete: () => void;
  /** The organizer has deleted the event, and it is about to leave the page. */
  readonly onGone: () => void;
  readonly onClose: () => void;
}

export function EventPopover(props: EventPopoverProps) {
  const { event, calendar, recordings, anchor, now, onEdit, onDelete, onGone, onClose } = props;
  const texts = useTexts();
  const { t } = texts;
  const call = useCall();
  const toast = useToast();
  const isShown = useIsShown();
  // The store is held open for as long as the component is rendered. A wish to close, from the
  // library or from store.hide after a recording has begun, reaches the parent as onClose, and the
  // popover goes when the parent stops rendering it.
  const store = usePopoverStore({
    open: true,
    setOpen: (open) => open || onClose(),
    placement: 'right-start',
  });
  // The answer that is on its way, or null. It marks one button as working and turns off all
  // three, so that two answers cannot overtake each other.
  const [answering, setAnswering] = useState<string | null>(null);
  const [fault, setFault] = useState<string | null>(null);
  // Sends the answer without marking it as chosen here: the pressed button follows myResponse,
  // which changes when the parent passes a newer event.
  const respond = async (response: string) => {
    setAnswering(response);
    const outcome = await call('respond', { eventId: event.id, response });
    setAnswering(null);
    // A missing event gets a toast and not a fault line, since the line would vanish together with
    // the popover.
    if (!outcome.ok && outcome.fault === 'not_found') {
      toast({ tone: 'warning', text: t('calendar.gone', { title: titleOf(event, texts) }) });
      // Asked after the wait and not before it, because the view may have changed while the answer
      // was on its way.
      if (isShown()) onGone();
    } else setFault(outcome.ok ? null : failureText(outcome, t));
  };
  const { recurrence, location, description, attendees, myResponse } = event;
  // Rounded up, so half a minute before the start still reads as 1. From the start on the value is
  // 0 or less and the hint is hidden. It is hidden at 60 too: 58 minutes and 10 seconds give 59
  // and show, 59 minutes and 10 seconds give 60 and do not.
  const minutes = Math.ceil((Date.parse(event.startsAt) - now.getTime()) / 60_000);
  // Can be "none" although the event recurs; the text then says that it repeats without saying how
  // often.
  const frequency = recurrenceFrequency(recurrence);
  // Closing has to stay last: an event without a calendar gets the last tool alone. The button
  // with the X icon is also the one that is marked for the first focus.
  const tools = [
    [t('calendar.edit'), Pencil, onEdit],
    [t('calendar.delete'), Trash2, onDelete],
    [t('common.close'), X, onClose],
  ] as const;
  return (
    <Popover
      store={store}
      fixed
      gutter={8}
      overlap
      flip="left-start"
      getAnchorRect={() => anchor.getBoundingClientRect()}
      finalFocus={anchor}
      className={css.popover}
    >
      <div className={css.tools}>
        <Swatch color={calendar?.color ?? RECORDING_COLOR} />
        <span className={css.calendarName}>{calendar?.name ?? t('calendar.recorded')}</span>
        {(calendar ? tools : tools.slice(-1)).map(([label, Icon, onClick]) => (
          <IconButton
            key={label}
            small
            label={label}
            onClick={onClick}
            data-autofocus={Icon === X || undefined}
          >
            <Icon size={14} strokeWidth={1.75} aria-hidden="true" />
          </IconButton>
        ))}
      </div>
      <PopoverHeading render={<h2 />}>{titleOf(event, texts)}</PopoverHeading>
      <p>
        {whenText(event, texts)}{' '}
        {!event.allDay && minutes > 0 && minutes < 60 && (
          <span className={css.soon}>{t('home.startsIn', { count: minutes })}</span>
        )}
      </p>
      {calendar && (event.videoUrl || !event.allDay) && (
        <Join event={event} now={now} onRecording={store.hide} />
      )}
      {recordings.map((meeting) => (
        <div key={meeting.id} role="group" aria-label={t('calendar.recorded')} className={css.recording}>
          {recordings.length > 1 ? (
            <small>{texts.date(new Date(meeting.startedAt), 'time')}</small>
          ) : (
            <Mic size={16} strokeWidth={1.75} aria-hidden="true" />
          )}
          <MeetingState meeting={meeting} />
        </div>
      ))}
      {recurrence && (
        <Fact icon={Repeat}>
          {t(frequency === 'none' ? 'calendar.repeats' : `calendar.recurrence.${frequency}`)}
        </Fact>
      )}
      {location && (
        <Fact icon={MapPin}>
          <LinkedText text={location} />
        </Fact>
      )}
      {attendees.length > 0 && (
        <Fact icon={Users}>
          <ul aria-label={t('calendar.guests')} className={css.guests}>
            {attendees.map((person, index) => {
              // Each state that a guest can have needs an entry in the table, or there would be no
              // component to render here.
              const Icon = RESPONSE_ICONS[person.response];
              return (
                <li key={index} title={person.address}>
                  <AddressMark person={person} size={22} />
                  <span>
                    <bdi>{nameOf(person)}</bdi>{' '}
                    {(person.organizer || person.external) && (
                      <small>{t(person.organizer ? 'calendar.organizer' : 'calendar.external')}</small>
                    )}
                  </span>
                  <Icon
                    size={14}
                    role="img"
                    aria-label={t(`calendar.responses.${person.response}`)}
                    color={person.response === 'accepted' ? 'var(--success)' : 'var(--quiet)'}
                  />
                </li>
              );
            })}
          </ul>
        </Fact>
      )}
      {description && (
        <Fact icon={Text}>
          <LinkedText text={description} />
        </Fact>
      )}
      {/* Buttons, since arrow keys in a switcher would send every answer that they pass. */}
      {myResponse && (
        <div role="group" aria-label={t('calendar.coming')} className={css.answers}>
          <span className={css.quiet}>{t('calendar.coming')}</span>
          {ANSWERS.map((response) => (
            <Button
              key={response}
              small
              look={response === myResponse ? 'outlined' : 'quiet'}
              aria-pressed={response === myResponse}
              working={answering === response}
              off={answering !== null}
              onClick={() => void respond(response)}
            >
              {t(`calendar.responses.${response}`)}
            </Button>
          ))}
        </div>
      )}
      {fault && <FaultLine>{fault}</FaultLine>}
    </Popover>
  );
}

/**
 * A row of an icon and its content. The icon is hidden from screen readers, so the content must
 * make sense without it.
 */
function Fact({ icon: Icon, children }: { readonly icon: LucideIcon; readonly children: ReactNode }) {
  return (
    <div className={css.fact}>
      <Icon size={16} strokeWidth={1.75} aria-hidden="true" />
      <div>{children}</div>
    </div>
  );
}
