/*
 * Shows the form for a new event or a stored one and saves it. The form is put together anew on
 * each render from three layers: the values of the subject, what was chosen since the dialog
 * opened, and the typed text that useDraft keeps. Saving passes the result to eventDraftOf, which
 * gives either a draft to send or a problem to show. A successful save clears the kept text and
 * then reports the event.
 */
import { useState, type ChangeEvent } from 'react';
import type {
  CalendarAccount,
  CalendarEvent,
  CalendarSummary,
} from '../../../main/contracts/mail/calendar.ts';
import { MAIL_CALENDAR_LIMITS as LIMITS } from '../../../main/contracts/mail/fields.ts';
import { useDraft } from '../../app/drafts.tsx';
import { useIsShown } from '../../data/shown.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { CheckBox } from '../../parts/choices.tsx';
import { DayField } from '../../parts/day-field.tsx';
import { Dialog, DialogActions, DialogForm, DialogText, Refusal, useRefusal } from '../../parts/dialog.tsx';
import { TextArea, TextField } from '../../parts/field.tsx';
import { Select } from '../../parts/menu.tsx';
import { TimeField } from '../../parts/time-field.tsx';
import { AddressField } from '../mail-calendar/address-field.tsx';
import { nameOf } from '../mail-calendar/addresses.ts';
import { failureText, useCall } from '../mail-calendar/calls.ts';
import { accountName, Swatch } from './calendar-list.tsx';
import css from './calendar.module.css';
import {
  addressesIn,
  chooseAllDay,
  eventDraftOf,
  formOf,
  type Kept,
  KeptSchema,
  mergeGuests,
  moveStart,
  newForm,
  seriesNote,
  type EventForm,
  type Slot,
} from './event-form.ts';

const RECURRENCES = ['none', 'daily', 'weekly', 'monthly'] as const;

interface EventDialogProps {
  readonly subject: CalendarEvent | Slot;
  readonly accounts: readonly CalendarAccount[];
  readonly calendars: readonly CalendarSummary[];
  readonly onSaved: (event: CalendarEvent) => void;
  readonly onClose: () => void;
}

/** Only what the member changes is held here; what they typed is still there after Escape. */
export function EventDialog({ subject, accounts, calendars, onSaved, onClose }: EventDialogProps) {
  const { t } = useTexts();
  const call = useCall();
  // An event has an id and a slot has none. Null means that a new event is being made.
  const stored = 'id' in subject ? subject : null;
  const {
    draft: typed,
    setDraft,
    clearDraft,
    draftWarning,
  } = useDraft<Kept>(`event:${stored?.id ?? 'new'}`, KeptSchema, () => ({}));
  // Days, times, the calendar and the other choices, gone once the dialog closes. Typed text goes
  // to useDraft instead, under the id of the event, or under one key that all new events share.
  const [chosen, setChosen] = useState<Partial<EventForm>>({});
  const [working, setWorking] = useState(false);
  const [refusal, setRefusal] = useRefusal();
  // Asked once the save has come back, as the dialog may have been left in the meantime.
  const isShown = useIsShown();

  // Only a guest has an answer to give.
  const organizer = stored?.myResponse && stored.attendees.find((person) => person.organizer);
  // A primary calendar that is hidden is passed over for the first in the list. With no calendars
  // at all the new form gets an empty calendar id.
  const usual = calendars.find(({ primary, visible }) => primary && visible) ?? calendars[0];
  // Worked out on every render, so fields that the member has not touched follow a newer subject.
  const base = 'id' in subject ? formOf(subject) : newForm(subject, usual?.id ?? '');
  // Stored beside the guests at each change, as the list that later merges compare with. The list
  // being changed has already been merged with these, so taking the newest ones each time loses
  // nothing.
  const invited = addressesIn(base.guests);
  // With ann and bo invited when the typing began and ann and dee now, bo is dropped, dee is added
  // and whoever the member added stays.
  const guests = typed.guests
    ? mergeGuests(typed.guests, typed.invited ?? invited, base.guests)
    : base.guests;
  // Later layers win. The merged guests must come last, or the unmerged ones in the typed layer
  // would replace them.
  const form = { ...base, ...chosen, ...typed, guests } as EventForm;
  const choose = (changes: Partial<EventForm>) => setChosen({ ...chosen, ...changes });
  // Undefined when the calendar or its account is not in the lists, and then no repetition is
  // offered.
  const accountOf = (calendarId: string) =>
    accounts.find(({ id }) => id === calendars.find((calendar) => calendar.id === calendarId)?.accountId);
  // The Outlook connector takes no rule, and one occurrence has that of its series.
  const canRepeat = accountOf(form.calendarId)?.provider === 'google' && stored?.recurrence !== 'recurring';

  const save = async () => {
    // A second submit while the first is under way would send the event twice.
    if (working) return;
    // A rule chosen under a Google calendar is still in the form after a switch to a calendar that
    // takes none. Going back to the base rule keeps it out of the draft: weekly, then another
    // provider, sends "none" for a new event.
    const draft = eventDraftOf(canRepeat ? form : { ...form, recurrence: base.recurrence }, stored);
    // Only a problem has a kind; a draft does not.
    if ('kind' in draft) {
      // The address problem carries the text that could not be read, which its message needs.
      if (draft.kind === 'address') setRefusal(t('mail.problems.address', draft));
      else
        setRefusal(t(draft.kind === 'tooMany' ? 'mail.problems.tooMany' : `calendar.problems.${draft.kind}`));
      return;
    }
    setWorking(true);
    const outcome = await (stored
      ? call('updateEvent', { eventId: stored.id, draft })
      : call('createEvent', draft));
    setWorking(false);
    // The dialog and the typed text stay as they are, so the member can try again.
    if (!outcome.ok) return setRefusal(failureText(outcome, t));
    // Cleared even if the dialog is no longer shown, or the saved text would come back at the next
    // opening. Only the report to the parent depends on its being shown.
    clearDraft();
    if (isShown()) onSaved(outcome.value);
  };

  const text = (field: 'title' | 'location' | 'description', maxLength: number) => ({
    label: t(`calendar.form.${field}`),
    value: form[field],
    maxLength,
    // Spreading the typed layer keeps the other texts, and the guests together with the list they
    // are compared with.
    onChange: (event: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) =>
      setDraft({ ...typed, [field]: event.currentTarget.value }),
  });
  const time = (field: 'startDay' | 'startTime' | 'endDay' | 'endTime') => ({
    label: t(`calendar.form.${field}`),
    value: form[field],
    // A start field takes the end along: moving 09:00 to 11:00 turns an end of 10:00 into 12:00.
    // An end field changes alone, and an end that is not after the start is refused on saving.
    onChange: (value: string) =>
      choose(field.startsWith('start') ? moveStart(form, { [field]: value }) : { [field]: value }),
  });
  return (
    <Dialog title={t(stored ? 'calendar.edit' : 'calendar.new')} width={520} onClose={onClose}>
      <DialogForm noValidate onSubmit={() => void save()}>
        {stored?.recurrence && (
          <DialogText>{seriesNote(stored, accountOf(stored.calendarId)?.provider, t)}</DialogText>
        )}
        {organizer && <DialogText>{t('calendar.organizedBy', { name: nameOf(organizer) })}</DialogText>}
        <TextField autoFocus {...text('title', LIMITS.subject)} />
        <div className={css.times}>
          <DayField {...time('startDay')} />
          {!form.allDay && <TimeField {...time('startTime')} />}
          <DayField {...time('endDay')} />
          {!form.allDay && <TimeField {...time('endTime')} />}
        </div>
        <div className={css.choices}>
          <CheckBox
            checked={form.allDay}
            onChange={(event) => choose(chooseAllDay(form, event.currentTarget.checked))}
          >
            {t('calendar.allDay')}
          </CheckBox>
          {!stored && (
            <CheckBox
              checked={form.addVideoLink}
              onChange={(event) => choose({ addVideoLink: event.currentTarget.checked })}
            >
              {t('calendar.form.video')}
            </CheckBox>
          )}
        </div>
        <div className={css.choices}>
          {!stored && (
            <Select
              label={t('navigation.calendar')}
              value={form.calendarId}
              options={calendars.map(({ id, name, color }) => {
                // The account is named only when there are several to tell apart.
                const account = accounts.length > 1 && accountOf(id);
                return {
                  value: id,
                  label: account ? `${name} (${accountName(account)})` : name,
                  icon: <Swatch color={color} />,
                };
              })}
              onChange={(calendarId) => choose({ calendarId })}
            />
          )}
          {canRepeat && (
            <Select
              label={t('calendar.repeats')}
              value={form.recurrence}
              options={RECURRENCES.map((value) => ({
                value,
                // A rule that is none of the choices, such as a yearly one, stays unless another is chosen.
                label: t(
                  value === 'none' && stored?.recurrence && base.recurrence === 'none'
                    ? 'calendar.repeats'
                    : `calendar.recurrence.${value}`,
                ),
              }))}
              onChange={(recurrence) => choose({ recurrence })}
            />
          )}
        </div>
        <AddressField
          boxed
          label={t('calendar.guests')}
          value={form.guests}
          onChange={(changed) => setDraft({ ...typed, guests: changed, invited })}
        />
        <TextField {...text('location', LIMITS.location)} />
        <TextArea {...text('description', LIMITS.description)} />
        {draftWarning}
        <Refusal text={refusal} />
        <DialogActions>
          <Button
            look="quiet"
            onClick={() => {
              // Cancel gives up the typed text, unlike closing the dialog in another way, which
              // leaves it for the next opening.
              clearDraft();
              onClose();
            }}
          >
            {t('common.cancel')}
          </Button>
          <Button type="submit" look="filled" working={working}>
            {t('common.save')}
          </Button>
        </DialogActions>
      </DialogForm>
    </Dialog>
  );
}
