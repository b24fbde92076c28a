import { CircleDot, Video } from 'lucide-react';
import { useState } from 'react';
import type { CalendarEvent } from '../../../main/contracts/mail/calendar.ts';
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
  readonly videoUrl: string;
  readonly now: Date;
  readonly onRecording: () => void;
}

export function Join({ event, videoUrl, now, onRecording }: JoinProps) {
  const { t } = useTexts();
  const recording = useRecording();
  const request = useRecordRequest();
  const webOpener = useWebOpener();
  const [starting, setStarting] = useState(false);
  const [refusal, setRefusal] = useState<string | null>(null);
  const record = async () => {
    setStarting(true);
    setRefusal(null);
    const why = await request('joinAndRecord', { eventId: event.id });
    setStarting(false);
    setRefusal(why);
    if (why === null) onRecording();
  };
  const isNear =
    Date.parse(event.startsAt) - now.getTime() < RECORDABLE_MS &&
    now.getTime() - Date.parse(event.endsAt) < RECORDABLE_MS;
  const isRecorded = recording.kind !== 'idle' && recording.eventId === event.id;
  return (
    <>
      <div className={css.join}>
        <Button look="filled" title={videoUrl} onClick={() => webOpener(videoUrl)?.()}>
          <Video size={14} strokeWidth={2} aria-hidden="true" />
          {t('home.join')}
        </Button>
        {(starting || (isNear && !isRecorded)) && (
          <Button working={starting} onClick={() => void record()}>
            <CircleDot size={14} strokeWidth={2} aria-hidden="true" />
            {t('calendar.joinAndRecord')}
          </Button>
        )}
      </div>
      {refusal && <FaultLine>{refusal}</FaultLine>}
    </>
  );
}
