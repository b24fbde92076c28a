/*
 * Offers to join the video meeting of an event and to record it. Whether recording is offered
 * depends on the time, on what is being recorded now and on whether the event has a link. A
 * request to record gives either null or a reason, which is shown below the buttons.
 */
import { CircleDot, Video } from 'lucide-react';
import { useState } from 'react';
import type { CalendarEvent } from '../../../main/contracts/mail/calendar.ts';
import { MAX_MEETING_TITLE_LENGTH } from '../../../main/contracts/meetings/methods.ts';
import { cutWhole } from '../../../main/contracts/values/text.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { FaultLine } from '../../parts/fault-line.tsx';
import { useRecording, useRecordRequest } from '../meetings/use-meetings.ts';
import { useWebOpener } from '../previews/web-opener.ts';
import css from './calendar.module.css';

/** The recorder knows only the events of the day before and after now. */
const RECORDABLE_MS = 86_400_000;

interface JoinProps {
  readonly event: CalendarEvent;
  readonly now: Date;
  readonly onRecording: () => void;
}

export function Join({ event, now, onRecording }: JoinProps) {
  const { t } = useTexts();
  const recording = useRecording();
  const request = useRecordRequest();
  const webOpener = useWebOpener();
  const [starting, setStarting] = useState(false);
  const [refusal, setRefusal] = useState<string | null>(null);
  const { videoUrl } = event;
  // The recorder takes only events with a video link; others are recorded under their title alone.
  const title = cutWhole(event.title.trim(), MAX_MEETING_TITLE_LENGTH) || t('meetings.untitled');
  // The old reason is cleared first, so that it does not stand beside a new attempt.
  const record = async () => {
    setStarting(true);
    setRefusal(null);
    // With a link the recorder gets the event's id, and without one only the title.
    const why = await (videoUrl
      ? request('joinAndRecord', { eventId: event.id })
      : request('recordNow', { title }));
    setStarting(false);
    setRefusal(why);
    if (why === null) onRecording();
  };
  // The start must be less than a day ahead. With a link the end may be up to a day past; without
  // one the event must not be over, so one that ends at 10:00 is no longer near at 10:00.
  const isNear =
    Date.parse(event.startsAt) - now.getTime() < RECORDABLE_MS &&
    now.getTime() - Date.parse(event.endsAt) < (videoUrl ? RECORDABLE_MS : 0);
  // A recording without a link is recognized by its title, which therefore has to be the same
  // shortened title that was sent.
  const isRecorded =
    recording.kind !== 'idle' && (videoUrl ? recording.eventId === event.id : recording.title === title);
  // While a request runs the button stays, even if the recording has already begun, so that its
  // progress can be seen.
  const canRecord = starting || (isNear && !isRecorded);
  // An event with a link keeps its join button at any time; one without has nothing to show once
  // it cannot be recorded.
  if (!videoUrl && !canRecord) return null;
  return (
    <>
      <div className={css.join}>
        {videoUrl && (
          <Button look="filled" title={videoUrl} onClick={() => webOpener(videoUrl)?.()}>
            <Video size={14} strokeWidth={2} aria-hidden="true" />
            {t('home.join')}
          </Button>
        )}
        {canRecord && (
          <Button working={starting} onClick={() => void record()}>
            <CircleDot size={14} strokeWidth={2} aria-hidden="true" />
            {t(videoUrl ? 'calendar.joinAndRecord' : 'meetings.record')}
          </Button>
        )}
      </div>
      {refusal && <FaultLine>{refusal}</FaultLine>}
    </>
  );
}
