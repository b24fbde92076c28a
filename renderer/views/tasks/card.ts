import type { Texts } from '../../i18n/texts.ts';
import { momentText } from '../../rules/days.ts';
import type { TaskStep } from './commands.ts';
import { may, statusGroup, type Task } from './task.ts';

export interface CardStep {
  readonly kind: Exclude<TaskStep['kind'], KindWithInput> | 'open_review';
  readonly label: string;
}
type KindWithInput =
  | 'create'
  | 'create_from_chat'
  | 'edit'
  | 'reassign'
  | 'review'
  | 'reopen'
  | 'configure_agent'
  | 'reduce_retries'
  | 'apply_template';

export interface Card {
  /** "waiting" is warm, since the member moves it on; "plain" has only its steps to say. */
  readonly tone: 'waiting' | 'agent' | 'info' | 'success' | 'critical' | 'plain';
  readonly title: string;
  readonly text?: string | null;
  /** The first one is the step that moves the work on. */
  readonly steps: readonly CardStep[];
}

interface Reader {
  readonly userId: string;
  readonly agentsReady: boolean;
  readonly now: Date;
  readonly texts: Pick<Texts, 't' | 'date'>;
}

/** Where the task stands for this member, and what they can do about it. */
export function taskCard(task: Task, reader: Reader): Card | null {
  const { t } = reader.texts;
  const able = (kind: Parameters<typeof may>[1], label: string, step = kind as CardStep['kind']) =>
    may(task, kind) ? [{ kind: step, label }] : [];
  if (task.archivedAt) {
    return { tone: 'info', title: t('tasks.cards.archived'), steps: able('restore', t('tasks.restore')) };
  }
  if (task.supersededByTaskId) {
    return { tone: 'info', title: t('tasks.cards.replaced'), text: t('tasks.cards.replacedText'), steps: [] };
  }
  if (may(task, 'accept_share')) {
    return {
      tone: 'waiting',
      title: t('tasks.cards.received', { name: task.sharing?.sender.name ?? t('tasks.somebody') }),
      text: t('tasks.cards.receivedText'),
      steps: [...able('accept_share', t('tasks.accept')), ...able('decline_share', t('tasks.decline'))],
    };
  }
  if (task.assignmentStatus === 'pending') {
    return {
      tone: 'info',
      title: t('tasks.cards.sent', { name: task.sharing?.recipient?.name ?? t('tasks.somebody') }),
      steps: able('cancel_share', t('tasks.withdraw')),
    };
  }
  switch (task.status) {
    case 'needs_attention':
      return attentionCard(task, reader, [
        ...able('complete', t(task.attentionKind === 'review' ? 'tasks.acceptResult' : 'tasks.finish')),
        ...able('review', t('tasks.review'), 'open_review'),
      ]);
    case 'error':
      return {
        tone: 'critical',
        title: t('tasks.cards.failed'),
        text: t(task.executionError === 'retry_exhausted' ? 'tasks.cards.gaveUp' : 'tasks.cards.failedText'),
        steps: reader.agentsReady ? able('reset', t('tasks.startAgain'), 'reset_agent') : [],
      };
    case 'waiting':
      return {
        tone: 'info',
        title: task.retryAt
          ? t('tasks.cards.looksAgain', {
              time: momentText(new Date(task.retryAt), reader.now, reader.texts),
            })
          : t('tasks.cards.waiting'),
        text: task.retryReason ?? null,
        steps: able('complete', t('tasks.finish')),
      };
    case 'completed':
      return doneCard(task, reader);
    case 'cancelled':
      return { tone: 'info', title: t('tasks.cancelled'), steps: [] };
    case 'blocked':
      return null;
    case 'in_progress':
    case 'not_started':
      return openCard(task, reader, able('complete', t('tasks.finish')));
  }
}

function attentionCard(task: Task, { texts: { t }, userId }: Reader, steps: readonly CardStep[]): Card {
  const isReview = task.attentionKind === 'review';
  const isMine = isReview ? steps.length > 0 : task.owner.id === userId;
  if (!isMine) {
    const person = (isReview ? task.reviewer : null) ?? task.owner;
    return { tone: 'info', title: t('tasks.cards.waitsFor', { name: person.name }), steps };
  }
  return {
    tone: 'waiting',
    title: t(isReview ? 'tasks.cards.review' : 'tasks.cards.question'),
    text: t(isReview ? 'tasks.cards.reviewText' : 'tasks.cards.questionText'),
    steps,
  };
}

function openCard(task: Task, reader: Reader, finish: readonly CardStep[]): Card | null {
  const { t } = reader.texts;
  if (statusGroup(task) === 'agent_working') {
    return { tone: 'agent', title: t('tasks.cards.working'), steps: [] };
  }
  const start = may(task, 'start');
  if (task.execution !== 'user' && start && !reader.agentsReady) {
    return {
      tone: 'info',
      title: t('tasks.cards.noAgents'),
      text: t('tasks.cards.noAgentsText'),
      steps: finish,
    };
  }
  const begin: readonly CardStep[] = !start
    ? []
    : task.execution === 'user'
      ? [{ kind: 'start', label: t('tasks.start') }]
      : [{ kind: 'launch_agent', label: t('tasks.startAgent') }];
  const startsAt = task.status === 'not_started' ? (task.intendedLaunchAt ?? task.scheduledFor) : null;
  const steps = [...begin, ...finish];
  if (startsAt && Date.parse(startsAt) > reader.now.getTime()) {
    return {
      tone: 'info',
      title: t('tasks.cards.startsAt', { time: momentText(new Date(startsAt), reader.now, reader.texts) }),
      steps,
    };
  }
  return steps.length > 0 ? { tone: 'plain', title: t('tasks.nextStep'), steps } : null;
}

function doneCard({ skippedAt, skipReason, review }: Task, { texts: { t } }: Reader): Card {
  if (skippedAt)
    return { tone: 'info', title: t('tasks.cards.skipped'), text: skipReason ?? null, steps: [] };
  if (!review) return { tone: 'success', title: t('tasks.cards.done'), steps: [] };
  const { reviewedBy, score, comment } = review;
  return {
    tone: 'success',
    title: t('tasks.cards.reviewed', { name: reviewedBy.name, score }),
    text: comment,
    steps: [],
  };
}
