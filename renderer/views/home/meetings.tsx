/*
 * Lists at most four meetings of the day around the one that is going on or comes next. The list
 * picks that meeting and the window around it, and each row works out its own state from the
 * clock. The meetings have to arrive in order of time, because the first one that has not ended is
 * taken as the next.
 */
import { Video } from 'lucide-react';
import type { HomeMeeting } from '../../../main/contracts/product-api/home/calendar.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { classes } from '../../parts/classes.ts';
import { nextMeeting } from './day.ts';
import { useWebOpener } from '../previews/web-opener.ts';
import css from './home.module.css';

const SHOWN = 4;
const MINUTE = 60_000;

interface MeetingsProps {
  readonly now: Date;
  readonly meetings: readonly HomeMeeting[];
}

/** The meetings of the day below their bars; a narrow window shows only the next one. */
export function Meetings({ now, meetings }: MeetingsProps) {
  const { t } = useTexts();
  if (meetings.length === 0) return <p className={css.noMeetings}>{t('home.noMeetings')}</p>;
  const next = nextMeeting(meetings, now);
  // When all are over the position lies past the end, which pulls the window back to the last
  // four.
  const position = next ? meetings.indexOf(next) : meetings.length;
  // The next one keeps some of what was before it in sight.
  const first = Math.max(0, Math.min(position - 2, meetings.length - SHOWN));
  const shown = meetings.slice(first, first + SHOWN);
  // Counts only what comes after the window: 7 - 1 - 4 = 2 in that example. Earlier meetings that
  // were cut off are not told of.
  const hidden = meetings.length - first - shown.length;
  return (
    <section className={css.meetings} aria-label={t('home.day')}>
      <ul>
        {shown.map((meeting) => (
          <Meeting
            key={meeting.id}
            meeting={meeting}
            now={now}
            next={meeting === next}
            later={meetings.length - position - 1}
          />
        ))}
      </ul>
      {hidden > 0 && <p className={css.hidden}>{t('home.moreMeetings', { count: hidden })}</p>}
      {!next && <p className={css.allOver}>{t('home.meetingsOver')}</p>}
    </section>
  );
}

interface MeetingProps {
  readonly meeting: HomeMeeting;
  readonly now: Date;
  readonly next: boolean;
  /** How many come after the next one. */
  readonly later: number;
}

function Meeting({ meeting: { title, startsAt, endsAt, url }, now, next, later }: MeetingProps) {
  const { t, timeSpan } = useTexts();
  const webOpener = useWebOpener();
  // Rounded up, so thirty seconds before the start still reads as one minute. Zero or less means
  // that it has begun, and an hour or more gets no remark.
  const minutes = Math.ceil((Date.parse(startsAt) - now.getTime()) / MINUTE);
  const over = Date.parse(endsAt) <= now.getTime();
  return (
    <li className={classes(css.meeting, next && css.next, over && css.over)}>
      <p>
        <span>{timeSpan(new Date(startsAt), new Date(endsAt))}</span>
        {next && minutes < 60 && (
          <span>{minutes > 0 ? t('home.startsIn', { count: minutes }) : t('home.now')}</span>
        )}
      </p>
      <span className={css.meetingTitle} title={title}>
        {title}
      </span>
      {next && later > 0 && <span className={css.later}>{t('home.moreMeetings', { count: later })}</span>}
      {next && url && (
        <Button small look="filled" onClick={() => webOpener(url)?.()}>
          <Video size={14} strokeWidth={2} aria-hidden="true" />
          {t('home.join')}
        </Button>
      )}
    </li>
  );
}
