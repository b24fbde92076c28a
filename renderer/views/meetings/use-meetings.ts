import { use, useEffect, useMemo, useState } from 'react';
import type { DesktopApi } from '../../../bridge/desktop-api.ts';
import { RECORDING_ERROR_CODES } from '../../../main/contracts/ipc/meeting-notice.ts';
import { MAX_LISTED_MEETINGS } from '../../../main/contracts/meetings/methods.ts';
import type { MeetingRecord, RecordingState } from '../../../main/contracts/meetings/records.ts';
import { useCell } from '../../data/cell.ts';
import { useRuntime } from '../../data/context.tsx';
import { settle, settlePlain } from '../../data/outcome.ts';
import { useTexts } from '../../i18n/context.tsx';
import { RecordingContext } from './recording.tsx';

type Recorder = DesktopApi['meetings'];

/** Changes several times a second during a recording. */
export function useRecording(): RecordingState {
  return useCell(use(RecordingContext));
}

interface Followed<Value> {
  /** Undefined until it has been read. */
  readonly value: Value | undefined;
  readonly failed: boolean;
  readonly reload: () => void;
}

/** Reads again whenever the member's meetings change. `read` must be stable, and returns null on a failure. */
export function useMeetingReading<Value>(
  read: (recorder: Recorder) => Promise<Value | null>,
): Followed<Value> {
  const { meetings } = useRuntime().desktop;
  const [reading, setReading] = useState<Omit<Followed<Value>, 'reload'>>({
    value: undefined,
    failed: false,
  });
  const [attempt, setAttempt] = useState(0);
  useEffect(() => {
    let latest = 0;
    const load = async () => {
      const mine = ++latest;
      const value = await read(meetings);
      if (mine === latest) setReading((known) => ({ value: value ?? known.value, failed: value === null }));
    };
    const remove = meetings.onListChanged(() => void load());
    void load();
    return () => {
      latest += 1;
      remove();
    };
  }, [meetings, read, attempt]);
  return useMemo(() => ({ ...reading, reload: () => setAttempt((count) => count + 1) }), [reading]);
}

export interface ListedMeeting extends MeetingRecord {
  /** Unfinished, and nothing works on it until the member tries again. */
  readonly isStuck: boolean;
}

export async function readMeetings(
  recorder: Pick<Recorder, 'invoke'>,
): Promise<readonly ListedMeeting[] | null> {
  const [listed, running] = await Promise.all([
    settle(recorder.invoke('list', { limit: MAX_LISTED_MEETINGS })),
    settle(recorder.invoke('transcribingNow')),
  ]);
  if (!listed.ok || !running.ok) return null;
  return listed.value.map((meeting) => asListed(meeting, running.value.includes(meeting.id)));
}

function asListed(meeting: MeetingRecord, isRunning: boolean): ListedMeeting {
  const { status } = meeting;
  // Its summary chat is being opened, which the member need not ask for.
  if (status === 'transcribed' && isRunning) return { ...meeting, status: 'summarizing', isStuck: false };
  const isUnfinished = status === 'recording' || status === 'paused' || status === 'transcribing';
  return { ...meeting, isStuck: isUnfinished && !isRunning };
}

/** The member's recorded meetings, newest first. */
export function useMeetings(): Followed<readonly ListedMeeting[]> {
  return useMeetingReading(readMeetings);
}

/** The request returns null when the recording has started, otherwise the sentence that says why not. */
export function useRecordRequest() {
  const { t } = useTexts();
  const { meetings } = useRuntime().desktop;
  return async (method: 'joinAndRecord' | 'recordNow', input: object): Promise<string | null> => {
    const answer = await settlePlain(meetings.invoke(method, input));
    const result = answer.ok ? answer.value : null;
    if (result?.ok)
      return 'meetingId' in result.value ? null : t(`meetings.refusal.${result.value.unavailable}`);
    const code = RECORDING_ERROR_CODES.find((known) => result?.message === `meeting_recording:${known}`);
    return code ? t(`meetings.refusal.${code}`) : t('meetings.unavailable');
  };
}
