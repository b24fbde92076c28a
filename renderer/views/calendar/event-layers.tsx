/*
 * Holds which event is open, being edited or about to be deleted, and renders the matching layer
 * over the calendar. The popover leads on to the form or the question by closing itself and
 * setting the next state. Two refs outlast these steps: the control that gets the focus back at
 * the end, and the id of a saved event that is still to be scrolled into view. The caller renders
 * the layers and starts things through show and create.
 */
import { useEffect, useRef, useState } from 'react';
import type { CalendarAccount, CalendarEvent } from '../../../main/contracts/mail/calendar.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Confirmation } from '../../parts/dialog.tsx';
import { focusSoon } from '../../parts/focus.ts';
import { failureText, useCall } from '../mail-calendar/calls.ts';
import { CURSOR_ID, titleOf } from './event-button.tsx';
import { EventDialog } from './event-dialog.tsx';
import { seriesNote, type Slot } from './event-form.ts';
import { daysOf } from './layout.ts';
import { EventPopover } from './popover.tsx';
import type { ShownEvents } from './shown-events.ts';

/**
 * Looked up at the time of need, since the element with this id changes as the cursor moves.
 */
const gridCursor = () => document.getElementById(CURSOR_ID);

/**
 * Waits for a frame, so that the render that closes a layer can take effect first.
 */
export function focusGrid(): void {
  requestAnimationFrame(() => focusSoon(gridCursor));
}

interface EventLayersOptions {
  readonly accounts: readonly CalendarAccount[];
  readonly shown: ShownEvents;
  readonly now: Date;
  readonly day: string;
  readonly onDay: (day: string) => void;
}

/** What opens over the days: the details of an event, its form, and the question before it is deleted. */
export function useEventLayers({ accounts, shown, now, day, onDay }: EventLayersOptions) {
  const texts = useTexts();
  const { t } = texts;
  const call = useCall();
  /** The control that led to the open dialog. */
  const opener = useRef<HTMLElement | null>(null);
  /** Saved, and not yet seen by the member. */
  const saved = useRef<string | null>(null);
  // A new object for each opening. The popover's onClose compares by identity, so a late close
  // from an earlier popover does not shut the one opened since.
  const [opened, setOpened] = useState<{ readonly id: string; readonly anchor: HTMLElement } | null>(null);
  const [editing, setEditing] = useState<CalendarEvent | Slot | null>(null);
  const [deleting, setDeleting] = useState<CalendarEvent | null>(null);
  const { events, calendars, calendarOf, providerOf, recordingsOf, read } = shown;
  // Found by id among the current events, so the popover shows the newest version and disappears
  // when the event is no longer among them.
  const open = events.find(({ id }) => id === opened?.id);
  // Runs again after each read and change of day, because the button of a saved event may not be
  // there yet. The id stays in the ref until the button is found, and is then cleared so that the
  // view scrolls only once. The id is escaped because it may hold characters that mean something
  // in a selector.
  useEffect(() => {
    const event = saved.current && document.querySelector(`[data-event="${CSS.escape(saved.current)}"]`);
    if (!event) return;
    event.scrollIntoView({ block: 'nearest' });
    saved.current = null;
  }, [read, day]);

  // An opener that has left the document cannot take the focus, so the grid's cursor gets it
  // instead.
  const focusOpener = () =>
    requestAnimationFrame(() =>
      focusSoon(() => (opener.current?.isConnected ? opener.current : gridCursor())),
    );
  // Gives null on success and the text of the failure otherwise.
  const remove = async (event: CalendarEvent) => {
    const outcome = await call('deleteEvent', { eventId: event.id });
    // The button of the deleted event is about to go, so the focus should return to the grid's
    // cursor even if that button is still in the document.
    if (outcome.ok) opener.current = null;
    return outcome.ok ? null : failureText(outcome, t);
  };
  const onSaved = (event: CalendarEvent) => {
    setEditing(null);
    saved.current = event.id;
    // Moves the view to the first day of the event, where the effect above can find its button.
    onDay(daysOf(event)[0]);
    // In a hidden calendar the event just saved would not be seen. A calendar that is not found is
    // treated as hidden too.
    if (!calendarOf(event)?.visible)
      void call('setCalendarVisible', { calendarId: event.calendarId, visible: true });
    focusOpener();
  };
  const layers = (
    <>
      {open && opened && (
        <EventPopover
          key={open.id}
          event={open}
          calendar={calendarOf(open)}
          recordings={recordingsOf(open)}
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
            // The event's own button is no place to return to here, so the opener is passed over.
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
          onSaved={onSaved}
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
    </>
  );
  return {
    layers,
    openId: open?.id,
    show: ({ id }: CalendarEvent, anchor: HTMLElement) => {
      // Kept apart from the opened state, which is cleared on the way to the form or the question,
      // while the focus has to return here after those close.
      opener.current = anchor;
      setOpened({ id, anchor });
    },
    create: (slot: Slot, from: HTMLElement | null = null) => {
      // Without a control to return to, the focus goes to the grid's cursor. Null also clears an
      // opener left from before.
      opener.current = from;
      setEditing(slot);
    },
  };
}
