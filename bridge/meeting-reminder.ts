// Draws the reminder card and sends its clicks back. Titles and guests come from outsiders: they are only ever set as text.
import './without-evaluation.ts';
import {
  MEETING_REMINDER_CHANNELS,
  MeetingReminderViewSchema,
  type MeetingReminderAction,
  type MeetingReminderView,
} from '../main/contracts/meetings/reminder.ts';

/**
 * The recording clock and the countdown to a stop are shown in whole seconds.
 */
const TICK_MS = 1000;

/** By the id of each button. */
const ACTIONS = {
  'join-record': 'join_and_record',
  join: 'join',
  record: 'record',
  snooze: 'snooze',
  keep: 'keep',
  pause: 'pause',
  stop: 'stop',
  close: 'dismiss',
} as const satisfies Record<string, MeetingReminderAction>;
type ButtonId = keyof typeof ACTIONS;
const BUTTONS = Object.keys(ACTIONS) as ButtonId[];

/**
 * Throws on a missing id, so a mismatch between the page and the tables here shows at the first
 * use.
 */
function element(id: string): HTMLElement {
  const found = document.getElementById(id);
  if (!found) throw new Error(`Missing reminder element ${id}`);
  return found;
}

/** Leaves an unchanged text alone, or a screen reader would announce it at every tick. */
function setText(id: string, text: string): void {
  const target = element(id);
  if (target.textContent !== text) target.textContent = text;
}

function render(view: MeetingReminderView): void {
  const { text, recording, canJoin, canRecord, joined } = view;
  // Empties a text while there is a recording, so that a card that turns from reminder to
  // recording loses it.
  const ofReminder = (value: string) => (recording ? '' : value);
  // The keys here and in the table of visibility are element ids, which the loops below look up
  // one by one.
  const texts = {
    title: view.title,
    time: view.time,
    provider: view.provider === null ? '' : `· ${view.provider}`,
    guests: recording ? text.keepsRecording : view.guests,
    'rec-label': recording?.paused ? text.paused : text.recording,
    'local-only': ofReminder(text.localOnly),
    'tell-guests': ofReminder(canRecord ? text.tellGuests : ''),
    // The notice says it better, or a recording is just starting.
    'cannot-record': ofReminder(canRecord || view.notice !== '' ? '' : text.cannotRecord),
    'join-record': text.joinAndRecord,
    join: text.join,
    record: text.record,
    snooze: text.snooze,
    keep: text.keepRecording,
    pause: recording?.paused ? text.resume : text.pause,
    stop: text.stop,
  };
  // With no recording, canJoin true and joined false, the card offers join-record, join and
  // snooze. Once joined is true, those three hide and record takes their place.
  const visible = {
    card: true,
    'starts-in': !recording,
    'join-record': canJoin && !joined,
    join: canJoin && !joined,
    snooze: !recording && !joined,
    record: !recording && (joined || !canJoin),
    rec: recording,
    keep: recording?.quiet,
    pause: recording,
    stop: recording,
  };
  // Must run before the tooltips are set, since those copy the text content of title and guests.
  for (const [id, value] of Object.entries(texts)) setText(id, value);
  for (const [id, isVisible] of Object.entries(visible)) element(id).hidden = !isVisible;
  // The card has no room for long ones.
  for (const id of ['title', 'guests']) element(id).title = element(id).textContent;
  document.documentElement.lang = view.locale;
  element('rec').classList.toggle('paused', recording?.paused === true);
  element('close').ariaLabel = text.close;
  element('close').title = text.close;
}

/**
 * Draws only what depends on the clock, so a tick need not repeat the whole render.
 */
function renderTimes({ text, recording, notice, startsAt }: MeetingReminderView, arrivedAt: number): void {
  // Rounds up: 61 seconds before the start, a unit of 60,000 gives 2 minutes. From the start on
  // the result is 0 or less, which selects the startsNow text.
  const until = (time: string, unitMs: number) => Math.ceil((Date.parse(time) - Date.now()) / unitMs);
  const stopsAt = recording?.stopsAt;
  setText(
    'notice',
    stopsAt ? notice.replace('%seconds%', String(Math.max(0, until(stopsAt, 1000)))) : notice,
  );
  if (recording) {
    // The view's count goes on by the time since it arrived, measured with performance.now(),
    // which a change of the system clock does not move. With 90 elapsed seconds and 2.4 since
    // arrival, the card shows 01:32. A paused recording adds nothing.
    const sinceArrival = recording.paused ? 0 : (performance.now() - arrivedAt) / 1000;
    setText('rec-time', elapsedText(Math.floor(recording.elapsedSeconds + sinceArrival)));
    return;
  }
  const minutes = until(startsAt, 60_000);
  setText('starts-in', minutes > 0 ? text.startsIn.replace('%minutes%', String(minutes)) : text.startsNow);
}

/**
 * Hours appear only from 3600 seconds on and are not padded: 65 gives 01:05, 3725 gives 1:02:05.
 */
function elapsedText(seconds: number): string {
  const hours = Math.floor(seconds / 3600);
  const rest = [Math.floor(seconds / 60) % 60, seconds % 60].map((part) => String(part).padStart(2, '0'));
  return (hours > 0 ? [hours, ...rest] : rest).join(':');
}

function installMeetingReminderWindow(): void {
  let view: MeetingReminderView | undefined;
  let arrivedAt = 0;
  let busy = false;

  const tick = () => view && renderTimes(view, arrivedAt);
  const enableButtons = () => {
    // While the notice is the starting text, every button stays locked, even with no press
    // pending.
    const isLocked = busy || view?.notice === view?.text.starting;
    for (const id of BUTTONS) {
      const records = id === 'join-record' || id === 'record';
      element(id).toggleAttribute('disabled', isLocked || (records && !view?.canRecord));
    }
  };
  // A value that fails the schema leaves the last good view on the card. A valid one also ends the
  // wait of a press, so the buttons may unlock before the ask has settled.
  const receive = (value: unknown) => {
    const { data } = MeetingReminderViewSchema.safeParse(value);
    if (!data) return;
    view = data;
    arrivedAt = performance.now();
    busy = false;
    render(view);
    enableButtons();
    tick();
  };
  const press = async (id: ButtonId) => {
    if (busy || !view) return;
    // One button serves both ways: on a paused recording it sends resume.
    const action = id === 'pause' && view.recording?.paused ? 'resume' : ACTIONS[id];
    busy = true;
    enableButtons();
    // A rejected ask is swallowed, so that the steps below still free the buttons.
    await bridge.ask(MEETING_REMINDER_CHANNELS.action, view.reminderId, action).catch(() => undefined);
    // No view follows an action that changed nothing.
    busy = false;
    enableButtons();
    // A button that was disabled or hidden has lost the focus.
    [id, ...BUTTONS]
      .map(element)
      .find((button) => button.matches(':enabled:not([hidden])'))
      ?.focus();
  };

  for (const id of BUTTONS) element(id).addEventListener('click', () => void press(id));
  // Listening starts before the first view is asked for, so a change pushed in between is not
  // missed.
  bridge.hear(MEETING_REMINDER_CHANNELS.changed, receive);
  setInterval(tick, TICK_MS);
  bridge.ask(MEETING_REMINDER_CHANNELS.load).then(receive, () => undefined);
}

// The buttons must exist before they are wired, as element() throws for a missing one.
if (document.readyState === 'loading') {
  addEventListener('DOMContentLoaded', installMeetingReminderWindow, { once: true });
} else {
  installMeetingReminderWindow();
}
