/*
 * Plays a recording that breaks off and is followed by another, to check how long
 * `RecordingStatus` leaves its notice on the page.
 */
import { expect, test } from 'vitest';
import type { DesktopApi } from '../../../bridge/desktop-api.ts';
import type { MeetingNotice } from '../../../main/contracts/ipc/meeting-notice.ts';
import type { RecordingState } from '../../../main/contracts/meetings/records.ts';
import { Cell } from '../../data/cell.ts';
import { after, showPage } from '../../testing/page.tsx';
import { RecordingContext, RecordingStatus } from './recording.tsx';

test('the notice that a recording has stopped by itself goes once the next one runs', async () => {
  // Replaced once the component subscribes; a notice sent before that would fail the test.
  let notify: (notice: MeetingNotice) => void = () => expect.unreachable();
  const meetings = { onNotice: (listener: typeof notify) => ((notify = listener), () => undefined) };
  const recording = new Cell<RecordingState>({ kind: 'idle' });
  const running = { kind: 'recording', title: 'Harvest', elapsedSeconds: 1, missing: ['you'], waiting: [] };
  const start = () => recording.set({ ...running, levels: { you: 0, meeting: 0 } } as never);
  await showPage(
    <RecordingContext value={recording}>
      <RecordingStatus />
    </RecordingContext>,
    {},
    { meetings: meetings as unknown as DesktopApi['meetings'] },
  );
  const isTold = () => document.body.textContent.includes('has stopped by itself');

  await after(start);
  // The notice comes while the first recording still counts as running, so it must outlast the
  // change to idle that follows.
  await after(() => notify({ kind: 'failed', code: 'broken_off' }));
  await after(() => recording.set({ kind: 'idle' }));
  expect(isTold()).toBe(true);
  // This second change from idle to recording is what ends the notice; the first start came before
  // it.
  await after(start);
  expect(isTold()).toBe(false);
});
