/*
 * Keeps the state of the recording in one cell, shared through a context, and connects it to the
 * desktop side. The provider writes incoming states into the cell and passes capture commands to a
 * handler that is loaded on demand. `RecordingStatus` reads the cell to show the bar, and turns
 * notices into toasts.
 */
import { createContext, lazy, Suspense, use, useEffect, useRef, useState, type ReactNode } from 'react';
import type { DesktopApi } from '../../../bridge/desktop-api.ts';
import type { RecordingState } from '../../../main/contracts/meetings/records.ts';
import { Cell, useCellValue } from '../../data/cell.ts';
import { useRuntime } from '../../data/context.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { useToast } from '../../parts/toasts.tsx';

const RecordingBar = lazy(() => import('./recording-bar.tsx'));

export const RecordingContext = createContext(new Cell<RecordingState>({ kind: 'idle' }));

/** Stands above the sign-in, because a recording outlives it. */
export function RecordingProvider({ children }: { readonly children: ReactNode }) {
  const { meetings } = useRuntime().desktop;
  // Created once and kept, so that readers and the subscription below share the same cell across
  // renders.
  const [recording] = useState(() => new Cell<RecordingState>({ kind: 'idle' }));
  useEffect(() => meetings.onRecordingChanged((state) => recording.set(state)), [meetings, recording]);
  useEffect(() => {
    let loading: ReturnType<typeof loadCapture> | undefined;
    return meetings.onCaptureCommand((command) => {
      // The promise is kept rather than the handler. Commands that arrive during loading share one
      // handler and reach it in the order in which they came.
      loading ??= loadCapture(meetings);
      void loading.then((handle) => handle(command));
    });
  }, [meetings]);
  return <RecordingContext value={recording}>{children}</RecordingContext>;
}

async function loadCapture({ sendChunk, sendReport }: DesktopApi['meetings']) {
  const [{ createCaptureHandler }, { openMeetingSource: openSource }] = await Promise.all([
    import('../../capture/meeting-capture.ts'),
    import('../../capture/meeting-sources.ts'),
  ]);
  return createCaptureHandler({ openSource, sendChunk, sendReport });
}

/** Shows the running recording in every view, and tells why one that was asked for on the card did not start. */
export function RecordingStatus() {
  const { t } = useTexts();
  const { meetings } = useRuntime().desktop;
  const toast = useToast();
  const isRecording = useCellValue(use(RecordingContext), ({ kind }) => kind !== 'idle');
  const nextRecording = useRef(new AbortController());
  useEffect(() => {
    // The end of a recording leaves its notices standing. Pausing and resuming do not run this
    // effect again, as both count as recording.
    if (!isRecording) return;
    nextRecording.current.abort();
    // An aborted signal stays aborted, so later notices need a new controller.
    nextRecording.current = new AbortController();
  }, [isRecording]);
  useEffect(
    () =>
      meetings.onNotice((notice) => {
        const cause = notice.kind === 'failed' ? notice.code : notice.reason;
        // Read when the notice arrives, not when subscribing, so the toast lasts until the next
        // recording starts.
        const until = nextRecording.current.signal;
        toast({ tone: 'warning', text: t(`meetings.refusal.${cause}`), until });
      }),
    [meetings, toast, t],
  );
  return <Suspense fallback={null}>{isRecording && <RecordingBar />}</Suspense>;
}
