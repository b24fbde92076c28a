/*
 * Feeds chunks and reports from two pages through the registered listeners and checks that each is
 * either handed to the service or answered with the one expected diagnostic code.
 */
import { expect, test } from 'vitest';
import type { Page, Sender } from '../../../platform/ports.ts';
import { MEETING_CAPTURE_CHANNELS } from '../../contracts/ipc/channels.ts';
import { registerMeetingCaptureIpc } from './capture-channels.ts';

const PRODUCT = { id: 1, destroyed: false } as Page;
const CARD = { id: 2, destroyed: false } as Page;
const chunk = { meetingId: 'm', source: 'you', sequence: 0, pcm: new Uint8Array(2), level: 0 };

test.each([
  ['chunk', PRODUCT, chunk, 'accepted'],
  ['chunk', CARD, chunk, 'meeting-capture-untrusted-sender'],
  ['chunk', PRODUCT, { ...chunk, pcm: new Uint8Array(3) }, 'meeting-capture-chunk-rejected'],
  ['report', CARD, { kind: 'stopped', meetingId: 'm' }, 'meeting-capture-untrusted-sender'],
  ['report', PRODUCT, { kind: 'stopped', meetingId: '../m' }, 'meeting-capture-report-rejected'],
] as const)('%s from page %o: %#', (kind, page, value, outcome) => {
  const listeners = new Map<string, (sender: Sender, value: unknown) => void>();
  const outcomes: string[] = [];
  // Service calls and diagnostics land in the same list, so a single expected entry also proves
  // that a refused value did not reach the service and that an accepted one logged nothing.
  const accept = () => void outcomes.push('accepted');
  registerMeetingCaptureIpc({
    channels: { hear: (name, listener) => (listeners.set(name, listener), () => undefined) },
    page: () => PRODUCT,
    service: { acceptChunk: accept, acceptReport: accept },
    diagnostics: { record: (code) => outcomes.push(code) },
  });
  // If no listener was registered, the optional call does nothing and the empty list fails the
  // test.
  listeners.get(MEETING_CAPTURE_CHANNELS[kind])?.({ page, frame: null }, value);
  expect(outcomes).toEqual([outcome]);
});
