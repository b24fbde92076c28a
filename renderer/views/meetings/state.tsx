/*
 * Shows the state of a meeting as a pill, with at most one button for what can be done next. The
 * state and the button are both derived from the meeting passed in, so they move on only when that
 * changes. Retrying and writing a summary are commands to the desktop side, while opening a
 * summary looks up its chat and goes there.
 */
import { CircleAlert, CircleCheck, CircleDot, Clock, FileText, Pause, PenLine } from 'lucide-react';
import { useState, type MouseEvent } from 'react';
import { useRuntime } from '../../data/context.tsx';
import { settle } from '../../data/outcome.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { Pill } from '../../parts/status.tsx';
import { useToast } from '../../parts/toasts.tsx';
import { useChats, useOpenChat } from '../chats/state/context.tsx';
import css from './meetings.module.css';
import type { ListedMeeting } from './use-meetings.ts';

/**
 * Needs an entry for each status and for "stuck", which is not a status but is derived from
 * `isStuck` below.
 */
const LOOKS = {
  recording: { tone: 'warning', icon: CircleDot },
  paused: { tone: 'warning', icon: Pause },
  stuck: { tone: 'warning', icon: Clock },
  transcribing: { tone: 'info', icon: PenLine },
  transcribed: { tone: 'quiet', icon: FileText },
  summarizing: { tone: 'info', icon: PenLine },
  summarized: { tone: 'success', icon: CircleCheck },
  failed: { tone: 'critical', icon: CircleAlert },
} as const;

interface MeetingStateProps {
  readonly meeting: ListedMeeting;
  /** The id of the meeting's title, where several meetings stand together. */
  readonly describedBy?: string;
}

/** Where a meeting stands, and the one step that leads on from there. */
export function MeetingState({ meeting, describedBy }: MeetingStateProps) {
  const { t } = useTexts();
  const { meetings } = useRuntime().desktop;
  const toast = useToast();
  const { directory } = useChats();
  const openChat = useOpenChat();
  const [working, setWorking] = useState(false);
  const { id: meetingId, isStuck, summarySessionId } = meeting;
  // Being stuck hides the actual status, in the pill as well as in the choice of the button.
  const state = isStuck ? 'stuck' : meeting.status;

  const run = async (method: 'retryTranscription' | 'writeSummary', failure: string) => {
    setWorking(true);
    const { ok } = await settle(meetings.invoke(method, { meetingId }));
    setWorking(false);
    if (!ok) toast({ tone: 'warning', text: failure });
  };
  // The focus moves to the surrounding element, which takes it through its `tabIndex` of -1
  // without becoming a tab stop. Otherwise it would be lost with the button.
  const retry = (event: MouseEvent<HTMLElement>) => {
    // The button goes once the transcription runs.
    event.currentTarget.parentElement?.focus();
    void run('retryTranscription', t('meetings.actionFailed'));
  };
  const writeSummary = () => void run('writeSummary', t('meetings.summaryFailed'));
  const openSummary = async (sessionId: string) => {
    // A chat that is not in the directory may only be missing from what is loaded. The directory
    // is reloaded first, and if that works, asked for this one id; the chat is then read again
    // below.
    if (!directory.get(sessionId) && (await directory.reload())) await directory.find([sessionId]);
    const chat = directory.get(sessionId);
    if (chat) openChat(chat.id);
    else toast({ tone: 'warning', text: t('meetings.summaryGone') });
  };
  // The order matters: a stuck meeting offers a retry even if it has a summary, and a transcribed
  // one offers to write a summary. The others get a button only if a summary exists, so a running
  // recording without one has none.
  const nextStep = () => {
    if (isStuck) return { label: t('common.retry'), run: retry };
    if (state === 'transcribed') return { label: t('meetings.writeSummary'), run: writeSummary };
    if (summarySessionId === null) return null;
    return { label: t('meetings.openSummary'), run: () => void openSummary(summarySessionId) };
  };
  const step = nextStep();
  return (
    <div className={css.state} tabIndex={-1}>
      <Pill {...LOOKS[state]}>{t(`meetings.status.${state}`)}</Pill>
      {step && (
        <Button small working={working} aria-describedby={describedBy} onClick={step.run}>
          {step.label}
        </Button>
      )}
    </div>
  );
}
