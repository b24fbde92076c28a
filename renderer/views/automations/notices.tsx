/*
 * Shows two kinds of notice about automations: a run that failed, which can be dismissed and
 * sometimes retried, and an automation that asks for a look. Both hand a title, a list of facts
 * and their buttons to one shared frame, which picks icon and tone and leaves out absent facts.
 * The failure notice sends its answer itself through the automation commands, while the approval
 * notice only calls back to its parent. The title functions are exported, so the same wording can
 * be used outside the notices.
 */
import { CircleAlert, Hand } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import type { FailedAutomationRun } from '../../../main/contracts/automations/admission-failures.ts';
import type { TaskRecurrence } from '../../../main/contracts/automations/recurrence.ts';
import { useNow } from '../../data/now.ts';
import { useTexts } from '../../i18n/context.tsx';
import type { Texts, Translate } from '../../i18n/texts.ts';
import { Button } from '../../parts/button.tsx';
import { Confirmation } from '../../parts/dialog.tsx';
import { useToast } from '../../parts/toasts.tsx';
import { momentText } from '../../rules/days.ts';
import css from './automations.module.css';
import { useAutomationCommands } from './commands.ts';
import { scheduleText } from './schedule.ts';

interface FailureNoticeProps {
  readonly run: FailedAutomationRun;
  /** The name of its project, where that is not the one on the screen. */
  readonly place: string | undefined;
}

export function FailureNotice({ run, place }: FailureNoticeProps) {
  const texts = useTexts();
  const { t } = texts;
  const { resolve } = useAutomationCommands();
  const toast = useToast();
  const [asking, setAsking] = useState(false);
  const [working, setWorking] = useState(false);
  const { instanceId, revision: expectedRevision, canRetry } = run;
  const now = useNow();
  // Sends the revision of the run as it is on the screen, so that the answer refers to that state
  // of it. The result is null on success and otherwise the text of the refusal.
  const answer = (action: 'retry' | 'dismiss') => resolve({ instanceId, expectedRevision, action });
  // The way without a dialog: the refusal goes to a toast here, whereas the confirmation below
  // gets it as the result of its own call.
  const answerAtOnce = async (action: 'retry' | 'dismiss') => {
    setWorking(true);
    const refusal = await answer(action);
    setWorking(false);
    if (refusal !== null) toast({ tone: 'critical', text: refusal });
  };
  // Dismissing asks first only where a retry would still be possible; a run that cannot be retried
  // is dismissed at once.
  return (
    <Notice tone="critical" title={failureTitle(run, now, texts)} facts={[place, failureText(run, t)]}>
      {canRetry && (
        <Button small look="filled" working={working} onClick={() => void answerAtOnce('retry')}>
          {t('common.retry')}
        </Button>
      )}
      <Button small off={working} onClick={() => (canRetry ? setAsking(true) : void answerAtOnce('dismiss'))}>
        {t('common.dismiss')}
      </Button>
      {asking && (
        <Confirmation
          title={t('automations.dismiss.title')}
          text={t('automations.dismiss.text')}
          action={t('common.dismiss')}
          onConfirm={() => answer('dismiss')}
          onClose={() => setAsking(false)}
        />
      )}
    </Notice>
  );
}

export function failureTitle({ title, nominalAt }: FailedAutomationRun, now: Date, texts: Texts): string {
  return texts.t('automations.failed', { title, time: momentText(new Date(nominalAt), now, texts) });
}

/**
 * The most specific text wins: a named field, then the plain reason where no issue is known, then
 * what the issue is about. An issue that contains both "entity" and "owner" gets the text about
 * fields, because that test comes first.
 */
function failureText({ reason, issue, fieldName }: FailedAutomationRun, t: Translate): string {
  if (fieldName !== undefined) return t('automations.issues.field', { name: fieldName });
  if (issue === undefined) return t(`automations.reasons.${reason}`);
  if (issue.includes('entity')) return t('automations.issues.fields');
  const isAboutPeople = /assign|owner|reviewer/.test(issue);
  return t(isAboutPeople ? 'automations.issues.people' : 'automations.reasons.configuration');
}

interface ApprovalNoticeProps extends Pick<FailureNoticeProps, 'place'> {
  readonly automation: TaskRecurrence;
  readonly onReview: () => void;
}

export function ApprovalNotice({ automation, place, onReview }: ApprovalNoticeProps) {
  const texts = useTexts();
  const { t } = texts;
  return (
    <Notice
      tone="warning"
      title={approvalTitle(automation, t)}
      facts={[place, automation.title, scheduleText(automation, texts)]}
    >
      <Button
        small
        aria-label={t('common.pair', { label: t('automations.look'), value: automation.title })}
        onClick={onReview}
      >
        {t('automations.look')}
      </Button>
    </Notice>
  );
}

export function approvalTitle({ approval }: TaskRecurrence, t: Translate): string {
  const name = approval?.setUpByName;
  return name ? t('automations.setUpBy', { name }) : t('automations.setUp');
}

interface NoticeProps {
  readonly tone: 'critical' | 'warning';
  readonly title: string;
  /**
   * Callers may pass undefined for a fact that does not apply. The frame filters before it joins,
   * so [undefined, 'A', 'B'] reads "A · B" with no stray separator.
   */
  readonly facts: readonly (string | undefined)[];
  readonly children: ReactNode;
}

function Notice({ tone, title, facts, children }: NoticeProps) {
  const Icon = tone === 'critical' ? CircleAlert : Hand;
  return (
    <div role="group" aria-label={title} className={css.notice} data-tone={tone}>
      <Icon size={16} strokeWidth={1.75} aria-hidden="true" />
      <p>
        <strong>{title}</strong>
        {facts.filter(Boolean).join(' · ')}
      </p>
      <div>{children}</div>
    </div>
  );
}
