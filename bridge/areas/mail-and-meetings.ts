/*
 * Builds the page's methods for mail with calendar, and for meetings. Calls to either service go
 * through the product client, which gets a service channel name, a method name and an input.
 * Notices arrive through `hear`, each with its parser. Picking attachments and sending captured
 * sound or reports bypass the product client and use messaging directly.
 */
import type { MailCalendarMethods } from '../../main/contracts/mail/methods.ts';
import type { MeetingMethods } from '../../main/contracts/meetings/methods.ts';
import { parseMailCalendarChange, parseMailOutboxNotice } from '../../main/contracts/mail/notices.ts';
import { parseMailAttachmentPaths } from '../../main/contracts/ipc/mail-attachments.ts';
import { parseRecordingState } from '../../main/contracts/meetings/records.ts';
import {
  DESKTOP_IPC_CHANNELS as CHANNELS,
  MEETING_CAPTURE_CHANNELS,
} from '../../main/contracts/ipc/channels.ts';
import { parseNull } from '../../main/contracts/ipc/fields.ts';
import {
  parseMeetingCaptureChunk,
  parseMeetingCaptureCommand,
  parseMeetingCaptureReport,
  type MeetingCaptureChunk,
  type MeetingCaptureReport,
} from '../../main/contracts/ipc/meeting-capture.ts';
import { parseMeetingNotice } from '../../main/contracts/ipc/meeting-notice.ts';
import { invokeAndValidate, type DesktopCalls, type Messaging } from '../ipc.ts';
import type { ProductClient } from '../product-client.ts';

/**
 * `invoke` accepts only names from MailCalendarMethods, but its input is unknown, so the compiler
 * does not check an input against its method. Left out, the input is null.
 */
export function mailMethods(messaging: Messaging, product: ProductClient, { hear }: DesktopCalls) {
  return {
    /** Calls a method of the mail and calendar service. */
    invoke: <Method extends keyof MailCalendarMethods>(method: Method, input: unknown = null) =>
      product.callMethod('mailCalendar.invoke', method, input),
    // Asks on a channel of its own instead of 'mailCalendar.invoke', and the answer is parsed as
    // attachment paths.
    pickAttachments: () =>
      invokeAndValidate(messaging, CHANNELS.mailPickAttachments, null, parseMailAttachmentPaths),
    onChanged: hear(CHANNELS.mailCalendarChanged, parseMailCalendarChange),
    onOutboxFailed: hear(CHANNELS.mailOutboxFailed, parseMailOutboxNotice),
  };
}

export function meetingMethods(messaging: Messaging, product: ProductClient, { hear }: DesktopCalls) {
  return {
    /** Calls a method of the meeting recorder. */
    invoke: <Method extends keyof MeetingMethods>(method: Method, input: unknown = null) =>
      product.callMethod('meetings.invoke', method, input),
    onRecordingChanged: hear(CHANNELS.meetingsRecordingChanged, parseRecordingState),
    /** The list of meetings must be read again. */
    onListChanged: hear(CHANNELS.meetingsListChanged, parseNull),
    onNotice: hear(CHANNELS.meetingsNotice, parseMeetingNotice),
    onCaptureCommand: hear(MEETING_CAPTURE_CHANNELS.command, parseMeetingCaptureCommand),
    // The chunk is parsed before it is sent, so one that the parser throws at never leaves the
    // page, and the caller gets the error at once.
    sendChunk: (chunk: MeetingCaptureChunk) =>
      messaging.tell(MEETING_CAPTURE_CHANNELS.chunk, parseMeetingCaptureChunk(chunk)),
    // Checked before sending in the same way as a chunk, but on a channel of its own.
    sendReport: (report: MeetingCaptureReport) =>
      messaging.tell(MEETING_CAPTURE_CHANNELS.report, parseMeetingCaptureReport(report)),
  };
}
