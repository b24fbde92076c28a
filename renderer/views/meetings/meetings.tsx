/*
 * Shows the page of recorded meetings, grouped by day, with a button that asks for a name and then
 * starts a recording. The state of the recording comes from the cell in `RecordingContext`, which
 * the page also brings up to date when it opens. The list loads by itself, so the button works
 * while the list is still loading or has failed.
 */
import { Mic } from 'lucide-react';
import { use, useEffect, useState } from 'react';
import { MAX_LISTED_MEETINGS, MAX_MEETING_TITLE_LENGTH } from '../../../main/contracts/meetings/methods.ts';
import { useSettings } from '../../app/settings.tsx';
import { useCellValue } from '../../data/cell.ts';
import { useRuntime } from '../../data/context.tsx';
import { useNow } from '../../data/now.ts';
import { settle } from '../../data/outcome.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { ViewFrame } from '../../parts/frame.tsx';
import { NameDialog } from '../../parts/name-dialog.tsx';
import { Empty, Failure, SkeletonRows } from '../../parts/states.tsx';
import { dayText, localDay } from '../../rules/days.ts';
import css from './meetings.module.css';
import { RecordingContext } from './recording.tsx';
import { MeetingRow } from './row.tsx';
import { useMeetings, useRecordRequest } from './use-meetings.ts';

/**
 * A name left blank is sent as the translated word for an untitled meeting, so the request carries
 * a title either way.
 */
export default function Meetings() {
  const { t } = useTexts();
  const { meetings: recorder } = useRuntime().desktop;
  const { settings } = useSettings();
  const request = useRecordRequest();
  const recording = use(RecordingContext);
  // A paused recording counts too, so no second one can be started from here until the state is
  // idle again.
  const isRecording = useCellValue(recording, ({ kind }) => kind !== 'idle');
  const [isNaming, setNaming] = useState(false);
  // A paused recording sends no news, so one that the page has missed would never show.
  useEffect(() => {
    // The cell's value is remembered before asking. If news has replaced it by the time the answer
    // comes, the answer may be the older of the two and is dropped; a failed request changes
    // nothing.
    const known = recording.get();
    void settle(recorder.invoke('state')).then((outcome) => {
      if (outcome.ok && recording.get() === known) recording.set(outcome.value);
    });
  }, [recorder, recording]);
  return (
    <ViewFrame
      title={t('meetings.title')}
      actions={
        <Button small look="filled" off={isRecording} onClick={() => setNaming(true)}>
          <Mic size={14} strokeWidth={1.75} aria-hidden="true" />
          {t('meetings.recordNow')}
        </Button>
      }
    >
      <MeetingList />
      {isNaming && (
        <NameDialog
          title={t('meetings.recordNow')}
          label={t('meetings.name')}
          maxLength={MAX_MEETING_TITLE_LENGTH}
          unnamed={t('meetings.untitled')}
          action={t('meetings.record')}
          note={settings?.meetings.remindToTellGuests ? t('meetings.tellGuests') : undefined}
          onSave={(title) => request('recordNow', { title: title || t('meetings.untitled') })}
          onClose={() => setNaming(false)}
        />
      )}
    </ViewFrame>
  );
}

function MeetingList() {
  const texts = useTexts();
  const { t } = texts;
  const now = useNow();
  const { value: meetings, failed, reload } = useMeetings();
  // The failure is only looked at while there is no list, so a list that is already there stays
  // visible when a later load fails.
  if (!meetings) {
    if (!failed) return <SkeletonRows count={6} />;
    return <Failure title={t('meetings.failed')} text={t('meetings.unavailable')} onRetry={reload} />;
  }
  if (meetings.length === 0) return <Empty title={t('meetings.empty')} text={t('meetings.emptyText')} />;
  // The groups stand in the order in which their days first occur, because a Map keeps insertion
  // order. Nothing is sorted here, so the order of days and rows is that of the loaded list.
  const days = Map.groupBy(meetings, ({ startedAt }) => localDay(new Date(startedAt)));
  // A list of exactly the maximum length may have been cut, so the note below appears from that
  // length on.
  return (
    <div className={css.list}>
      {[...days].map(([day, ofDay]) => (
        <section key={day}>
          <h2>{dayText(day, now, texts)}</h2>
          <ul>
            {ofDay.map((meeting) => (
              <MeetingRow key={meeting.id} meeting={meeting} />
            ))}
          </ul>
        </section>
      ))}
      {meetings.length === MAX_LISTED_MEETINGS && (
        <p>{t('meetings.newestOnly', { count: meetings.length })}</p>
      )}
    </div>
  );
}
