/*
 * Gives the window an attachment picker and pushes five streams of mail and meeting changes to it.
 * Four of the sources are handed straight to `follow`; the list of meetings needs an adapter
 * because its changes carry no value.
 */
import type { MailCalendarChange, MailOutboxNotice } from '../../contracts/mail/notices.ts';
import type { RecordingState } from '../../contracts/meetings/records.ts';
import { DESKTOP_IPC_CHANNELS as CHANNELS } from '../../contracts/ipc/channels.ts';
import type { MeetingNotice } from '../../contracts/ipc/meeting-notice.ts';
import type { Source } from '../../contracts/values/listeners.ts';
import { ChannelRefusal, type WindowChannels } from './channels.ts';

export interface MailAndMeetings {
  /**
   * The subscribe functions are passed on detached from their objects, so an implementation must
   * not rely on `this`.
   */
  readonly mail: {
    readonly pickAttachments: () => Promise<readonly string[]>;
    readonly subscribeChanges: Source<MailCalendarChange>;
    /** A scheduled e-mail that did not go out. */
    readonly subscribeOutboxFailures: Source<MailOutboxNotice>;
  };
  readonly meetings: {
    readonly subscribeRecording: Source<RecordingState>;
    readonly subscribeList: Source<void>;
    readonly subscribeNotices: Source<MeetingNotice>;
  };
}

export function serveMailAndMeetings(channels: WindowChannels, { mail, meetings }: MailAndMeetings): void {
  channels.serve(CHANNELS.mailPickAttachments, parseNoRequest, () => mail.pickAttachments());
  channels.follow(CHANNELS.mailCalendarChanged, mail.subscribeChanges);
  channels.follow(CHANNELS.mailOutboxFailed, mail.subscribeOutboxFailures);
  channels.follow(CHANNELS.meetingsRecordingChanged, meetings.subscribeRecording);
  // The window gets null as a bare signal that the list changed, not the list itself.
  channels.follow(CHANNELS.meetingsListChanged, (listener) => meetings.subscribeList(() => listener(null)));
  channels.follow(CHANNELS.meetingsNotice, meetings.subscribeNotices);
}

/**
 * Strict on purpose of the contract: `undefined` or an empty object is refused just like a filled
 * one.
 */
function parseNoRequest(request: unknown): null {
  if (request !== null) throw new ChannelRefusal('invalid-request', 'Expected no request.');
  return null;
}
