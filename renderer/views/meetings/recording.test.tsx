import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test } from 'vitest';
import type { DesktopApi } from '../../../bridge/desktop-api.ts';
import type { MeetingNotice } from '../../../main/contracts/ipc/meeting-notice.ts';
import type { RecordingState } from '../../../main/contracts/meetings/records.ts';
import { Cell } from '../../data/cell.ts';
import { RuntimeProvider } from '../../data/context.tsx';
import { ToastProvider } from '../../parts/toasts.tsx';
import { RecordingContext, RecordingStatus } from './recording.tsx';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

test('the notice that a recording has stopped by itself goes once the next one runs', async () => {
  let notify: (notice: MeetingNotice) => void = () => expect.unreachable();
  const desktop = {
    product: { 'system.loadRuntime': () => new Promise(() => undefined) },
    onRuntimeChanged: () => () => undefined,
    meetings: { onNotice: (listener: typeof notify) => ((notify = listener), () => undefined) },
  } as unknown as DesktopApi;
  const recording = new Cell<RecordingState>({ kind: 'idle' });
  const running = { kind: 'recording', title: 'Harvest', elapsedSeconds: 1, missing: ['you'], waiting: [] };
  const start = () => recording.set({ ...running, levels: { you: 0, meeting: 0 } } as never);
  const page = document.body.appendChild(document.createElement('div'));
  const root = createRoot(page);
  onTestFinished(async () => {
    await act(async () => root.unmount());
    page.remove();
  });
  await act(async () =>
    root.render(
      <RuntimeProvider desktop={desktop}>
        <ToastProvider>
          <RecordingContext value={recording}>
            <RecordingStatus />
          </RecordingContext>
        </ToastProvider>
      </RuntimeProvider>,
    ),
  );
  const isTold = () => page.textContent.includes('has stopped by itself');

  await act(async () => start());
  await act(async () => notify({ kind: 'failed', code: 'broken_off' }));
  await act(async () => recording.set({ kind: 'idle' }));
  expect(isTold()).toBe(true);
  await act(async () => start());
  expect(isTold()).toBe(false);
});
