/*
 * Composes the start view from one clock value and one calendar reading. The clock gives the local
 * day, the day bounds the reading, and its meetings go both to the sky as bars and to the list
 * below it. The tasks that are due load on their own from the same day. Creating a task opens a
 * dialog that leads to the new task when it is done.
 */
import { MessageSquare, Plus } from 'lucide-react';
import { use, useState } from 'react';
import { OfflineNotice } from '../../app/offline.tsx';
import { useNavigation } from '../../app/route.tsx';
import { SettingsDialogContext } from '../../app/settings.tsx';
import { useReading } from '../../data/context.tsx';
import { useFreshness } from '../../data/freshness.ts';
import { useNow } from '../../data/now.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Button, LinkButton } from '../../parts/button.tsx';
import { OpenNavigation } from '../../parts/frame.tsx';
import { loadable } from '../../parts/loadable.tsx';
import { addDays, localDay, startOfDay } from '../../rules/days.ts';
import { useOpenChat } from '../chats/state/context.tsx';
import css from './home.module.css';
import { Meetings } from './meetings.tsx';
import { Sky } from './sky.tsx';
import { Today } from './today.tsx';

const NewChatComposer = loadable(() => import('../chats/composer/new-chat-composer.tsx'));
/**
 * The module exports NewTask by name, so it is wrapped as the default export, the shape that a
 * lazily loaded component has.
 */
const NewTask = loadable(async () => ({ default: (await import('../tasks/new-task.tsx')).NewTask }));

/** Calendars do not tell of a meeting that was moved or called off. */
const CALENDAR_INTERVAL_MS = 300_000;

/** The day at a glance: what comes next, and what is due. */
export default function Home() {
  const { t } = useTexts();
  const { go } = useNavigation();
  const { showConnectors } = use(SettingsDialogContext);
  const openChat = useOpenChat();
  const [creating, setCreating] = useState(false);
  const now = useNow();
  const today = localDay(now);
  // The range runs from midnight to the next midnight, worked out by calendar day and not by
  // adding 24 hours, because a day with a clock change is longer or shorter. It follows the clock,
  // so a view left open overnight asks for the new day.
  const {
    value: calendar,
    fault,
    reload,
  } = useReading('home.calendar', {
    from: startOfDay(today).toISOString(),
    to: startOfDay(addDays(today, 1)).toISOString(),
  });
  useFreshness(reload, CALENDAR_INTERVAL_MS);
  // While nothing has been read the list is empty, and the sky is drawn without bars.
  const meetings = calendar?.meetings ?? [];
  // A fault is worded only when there is no calendar to show; after a failed reload the meetings
  // already read stay. The names in calendar.failed can stand beside meetings.
  return (
    <div className={css.home}>
      <header className={css.bar} data-region>
        <OpenNavigation />
        <Button small onClick={() => setCreating(true)}>
          <Plus size={14} strokeWidth={2} aria-hidden="true" />
          {t('tasks.newTask')}
        </Button>
        <Button small onClick={() => openChat(null)}>
          <MessageSquare size={14} strokeWidth={1.75} aria-hidden="true" />
          {t('chats.newChat')}
        </Button>
      </header>
      <div className={css.content} data-region tabIndex={-1}>
        <Sky now={now} meetings={meetings} />
        <OfflineNotice />
        {!calendar && !fault && (
          <p role="status" className={css.meetingsToCome}>
            <span>{t('common.loading')}</span>
          </p>
        )}
        {calendar?.enabled && <Meetings now={now} meetings={meetings} />}
        {calendar?.enabled === false && (
          <p className={css.noMeetings}>
            <LinkButton onClick={showConnectors}>{t('calendar.connect')}</LinkButton>
          </p>
        )}
        {!calendar && fault && <p className={css.noMeetings}>{t('calendar.failed')}</p>}
        {calendar?.failed && (
          <p className={css.noMeetings}>{t('home.calendarFailed', { names: calendar.failed.join(', ') })}</p>
        )}
        <Today today={today} />
      </div>
      <div className={css.composer} data-region data-dock>
        <NewChatComposer />
      </div>
      {creating && (
        <NewTask onCreated={(taskId) => go({ view: 'tasks', taskId })} onClose={() => setCreating(false)} />
      )}
    </div>
  );
}
