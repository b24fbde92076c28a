import { MEETING_CAPTURE_CHANNELS } from '../../contracts/ipc/channels.ts';
import {
  parseMeetingCaptureChunk,
  parseMeetingCaptureReport,
  type MeetingCaptureChunk,
  type MeetingCaptureCommand,
  type MeetingCaptureReport,
} from '../../contracts/ipc/meeting-capture.ts';
import type { ChannelsPort, Page } from '../../../platform/ports.ts';
import type { MeetingDiagnostics } from '../diagnostics.ts';

export interface MeetingCapturePort {
  /** Resolves when the page takes commands, or has failed to open. */
  open(): Promise<void>;
  /** False when there is no page to take the command. Nothing is queued for later. */
  send(command: MeetingCaptureCommand): boolean;
}

/** The product window's page, while there is one. */
type ProductPage = () => Page | null;

interface CaptureIpcOptions {
  readonly channels: Pick<ChannelsPort, 'hear'>;
  readonly page: ProductPage;
  readonly service: {
    acceptChunk(chunk: MeetingCaptureChunk): void;
    acceptReport(report: MeetingCaptureReport): void;
  };
  readonly diagnostics: MeetingDiagnostics;
}

/** Takes audio and reports from the product window, and from no other page. Returns the remover. */
export function registerMeetingCaptureIpc({
  channels,
  page,
  service,
  diagnostics,
}: CaptureIpcOptions): () => void {
  const hear = (kind: 'chunk' | 'report', accept: (value: unknown) => void) =>
    channels.hear(MEETING_CAPTURE_CHANNELS[kind], (sender, value) => {
      if (sender.page.destroyed || sender.page.id !== page()?.id) {
        return diagnostics.record('meeting-capture-untrusted-sender');
      }
      try {
        accept(value);
      } catch {
        diagnostics.record(`meeting-capture-${kind}-rejected`);
      }
    });
  const removers = [
    hear('chunk', (value) => service.acceptChunk(parseMeetingCaptureChunk(value))),
    hear('report', (value) => service.acceptReport(parseMeetingCaptureReport(value))),
  ];
  return () => {
    for (const remove of removers) remove();
  };
}

/** Tells when the document that captures is gone: it sends no last report. Returns the remover. */
export function onCaptureLost(page: Page, listener: () => void): () => void {
  const removers = [
    page.on('renderer-gone', listener),
    page.on('destroyed', listener),
    page.on('load-finished', listener),
  ];
  return () => {
    for (const remove of removers) remove();
  };
}

export function createWindowMeetingCapturePort(
  page: ProductPage,
  open: () => Promise<void>,
): MeetingCapturePort {
  return {
    open,
    send(command) {
      const target = page();
      if (!target || target.destroyed) return false;
      target.push(MEETING_CAPTURE_CHANNELS.command, command);
      return true;
    },
  };
}
