/*
 * Picks the one card that tells a member how a task stands, or null when there is nothing to say.
 * The first match wins: archived, replaced and shared tasks are settled before the status is
 * looked at, and the statuses with more cases go on to attentionCard, openCard and doneCard. Steps
 * that change the task depend on what `may` allows, while chat steps depend on the reader having a
 * chat. Nothing is sent or stored here: a step is just a kind and a label for the caller to act
 * on.
 */
import { containsCredentialLikeValue } from '../../../main/contracts/safety/credentials.ts';
import type { Texts } from '../../i18n/texts.ts';
import { momentText } from '../../rules/days.ts';
import type { Launch } from './agent/context.tsx';
import type { TaskStep } from './commands.ts';
import { declinedBy, may, startsByItselfAt, statusGroup, type Task } from './task.ts';

/**
 * Commands that need more than a click are left out and some have an "open_" kind instead, such as
 * open_review for review. A kind newly added to TaskStep is let in here unless KindWithInput lists
 * it too.
 */
export interface CardStep {
  readonly kind:
    | Exclude<TaskStep['kind'], KindWithInput>
    | 'open_review'
    | 'open_chat'
    | 'open_repair'
    | 'open_files';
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
  /** The agent's result stands in place of the text, or its question before it. */
  readonly quotes?: 'result' | 'question';
  /** The chat of the run knows better why it failed. */
  readonly toldByChat?: boolean;
  /** The first one is the step that moves the work on. */
  readonly steps: readonly CardStep[];
}

/** The run's chat, when it lies on this computer, with what its agent asks there. */
export interface CardChat {
  readonly isWorking: boolean;
  readonly needsApproval: boolean;
  /**
   * Undefined means that the chat is here but asks nothing, which is a different case from having
   * no chat at all.
   */
  readonly question: string | undefined;
}

interface Reader {
  readonly userId: string;
  readonly agentsReady: boolean;
  /** The stage that the item of a blocked task has yet to reach. */
  readonly awaitedStage?: string | undefined;
  /** How a decision was taken. */
  readonly outcome?: string | undefined;
  readonly chat?: CardChat | undefined;
  readonly launch?: Launch | undefined;
  readonly now: Date;
  readonly texts: Pick<Texts, 't' | 'date'>;
}

/** Where the task stands for this member, and what they can do about it. */
export function taskCard(task: Task, reader: Reader): Card | null {
  const { t } = reader.texts;
  // Gives a list of one step or none, so that callers can spread it without a check. The third
  // argument shows a permission under another kind: leave to "reset" becomes a retry_agent step
  // here, and a reset_agent step on the card about a secret.
  const able = (kind: Parameters<typeof may>[1], label: string, step = kind as CardStep['kind']) =>
    may(task, kind) ? [{ kind: step, label }] : [];
  const chat = chatSteps(reader, t('taskAgent.openChat'));
  const again = reader.agentsReady ? able('reset', t('tasks.startAgain'), 'retry_agent') : [];
  if (task.archivedAt) {
    return { tone: 'info', title: t('tasks.cards.archived'), steps: able('restore', t('tasks.restore')) };
  }
  if (task.supersededByTaskId) {
    return { tone: 'info', title: t('tasks.cards.replaced'), text: t('tasks.cards.replacedText'), steps: [] };
  }
  // Has to come before the check for "pending": whoever may accept gets the two answers, and
  // others fall through to the card that says to whom the task was sent.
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
      return attentionCard(
        task,
        reader,
        [
          ...able('complete', t(task.attentionKind === 'review' ? 'tasks.acceptResult' : 'tasks.finish')),
          ...able('review', t('tasks.review'), 'open_review'),
        ],
        again,
      );
    case 'error':
      // Comes before the general failure, whose steps would offer to run the agent again on the
      // same instructions.
      if (holdsSecret(task)) return secretCard(reader, able('reset', t('taskAgent.reset'), 'reset_agent'));
      return {
        tone: 'critical',
        title: t(task.executionError === 'launch_failed' ? 'taskAgent.notStarted' : 'tasks.cards.failed'),
        text: t(failureText(task)),
        toldByChat: true,
        steps: [...again, ...chat],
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
        steps: [...able('complete', t('tasks.finish')), ...chat],
      };
    case 'completed':
      return doneCard(task, reader);
    case 'cancelled':
      return { tone: 'info', title: t('tasks.cancelled'), steps: [] };
    case 'blocked':
      // A declined task without workflow and dependencies would get no card if the next check came
      // first.
      if (declinedBy(task)) return declinedCard(task, reader, []);
      // A task outside of a workflow has nothing to wait for that could be named.
      if (task.workflowId === null && task.dependencies.length === 0) return null;
      return {
        tone: 'info',
        title: t('tasks.groups.blocked'),
        text:
          reader.awaitedStage === undefined
            ? t('tasks.blockedByTasks')
            : t('tasks.blockedByStage', { stage: reader.awaitedStage }),
        steps: [],
      };
    case 'in_progress':
    case 'not_started':
      return openCard(task, reader, able('complete', t('tasks.finish')));
  }
}

function chatSteps({ chat }: Reader, label: string): readonly CardStep[] {
  return chat ? [{ kind: 'open_chat', label }] : [];
}

/** No such text is sent to an agent. */
function holdsSecret({ execution, instructions }: Task): boolean {
  // The instructions of a task that a user carries out are not searched, since they go to no
  // agent.
  return execution !== 'user' && containsCredentialLikeValue(instructions);
}

function secretCard({ texts: { t } }: Reader, steps: readonly CardStep[]): Card {
  return { tone: 'critical', title: t('taskAgent.notStarted'), text: t('taskAgent.secret'), steps };
}

function workingCard(reader: Reader): Card {
  const { t } = reader.texts;
  return {
    tone: 'agent',
    title: t('tasks.cards.working'),
    steps: chatSteps(reader, t('taskAgent.openChat')),
  };
}

/**
 * An error without a line of its own, or none at all, ends at the general failedText.
 */
function failureText({ executionError }: Task) {
  if (executionError === 'launch_failed') return 'taskAgent.stages.dispatch';
  if (executionError === 'quota_exceeded') return 'taskAgent.usageLimit';
  if (executionError === 'retry_exhausted') return 'tasks.cards.gaveUp';
  return executionError === 'outcome_unknown' ? 'taskAgent.outcomeUnknown' : 'tasks.cards.failedText';
}

/**
 * The order matters: a cancelled run counts as stopped even if its chat still has an approval
 * open. With a chat that has no question the turn has ended; without a chat the title is that of a
 * question.
 */
function waitTitle({ runStatus }: Task, { chat }: Reader) {
  if (runStatus === 'cancelled') return 'taskAgent.stopped';
  if (chat?.needsApproval) return 'taskAgent.approval';
  return chat && chat.question === undefined ? 'taskAgent.turnEnded' : 'tasks.cards.question';
}

function attentionCard(
  task: Task,
  reader: Reader,
  steps: readonly CardStep[],
  again: readonly CardStep[],
): Card {
  const {
    texts: { t },
    userId,
    chat,
  } = reader;
  const isReview = task.attentionKind === 'review';
  // Offline, the cloud does not learn that the member has answered.
  if (!isReview && chat?.isWorking) return workingCard(reader);
  // A review without a reviewer falls to the owner, as does anything that is not a review.
  const person = (isReview ? task.reviewer : null) ?? task.owner;
  // Somebody else's turn gives a card that only informs. The exception is a review in which this
  // member has steps: they get the full review card although another person is named as reviewer.
  if (person.id !== userId && !(isReview && steps.length > 0)) {
    const title = t('tasks.cards.waitsFor', { name: person.name });
    return { tone: 'info', title, steps: [...steps, ...chatSteps(reader, t('taskAgent.openChat'))] };
  }
  if (isReview) {
    return {
      tone: 'waiting',
      title: t('tasks.cards.review'),
      text: t('tasks.cards.reviewText'),
      quotes: 'result',
      steps: [
        ...steps,
        ...chatSteps(reader, t('tasks.askForChanges')),
        // Work that failed can come up for review without a result to accept.
        ...(steps.length === 0 ? again : []),
      ],
    };
  }
  // Its last reply tells whether the agent asks for something, or is done.
  const hasEnded = chat !== undefined && chat.question === undefined && task.runStatus !== 'cancelled';
  // Three cases with a chat. If it asks "Which shop?", that is the text and answering is the one
  // step. If it asks nothing and the run was not cancelled, the text is null, the card quotes
  // instead, and the finishing steps follow the answer. If it asks nothing after a cancelled run,
  // questionText stands there without a quote.
  const answerText = hasEnded ? null : t('tasks.cards.questionText');
  return {
    tone: 'waiting',
    title: t(waitTitle(task, reader)),
    text: chat ? (chat.question ?? answerText) : t('taskAgent.elsewhere'),
    ...((!chat || hasEnded) && { quotes: 'question' }),
    steps: chat
      ? // The cloud takes an agent's work for done only once its turn has ended.
        [...chatSteps(reader, t('tasks.answer')), ...(chat.question === undefined ? steps : [])]
      : [...again, ...steps],
  };
}

/**
 * The checks run from what already happens, through what keeps an agent from starting, to the
 * plain next step. Each return hides all that follows, so moving one changes which reason the
 * member reads.
 */
function openCard(task: Task, reader: Reader, finish: readonly CardStep[]): Card | null {
  const {
    launch,
    texts: { t },
  } = reader;
  if (statusGroup(task) === 'agent_working') return workingCard(reader);
  if (launch === 'launching' || (task.status === 'in_progress' && task.runStatus === 'starting')) {
    return { tone: 'agent', title: t('taskAgent.starting'), steps: [] };
  }
  // The three checks below apply only if the task may be started. Otherwise a missing agent, empty
  // instructions or a secret would be named as the obstacle to a step that is not on offer anyway.
  const start = may(task, 'start');
  if (task.execution !== 'user' && start && !reader.agentsReady) {
    return {
      tone: 'info',
      title: t('tasks.cards.noAgents'),
      text: t('tasks.cards.noAgentsText'),
      steps: finish,
    };
  }
  if (task.execution !== 'user' && start && task.instructions.trim() === '') {
    return {
      tone: 'info',
      title: t('taskAgent.needsInstructions'),
      text: t('taskAgent.needsInstructionsText'),
      steps: finish,
    };
  }
  if (start && holdsSecret(task)) return secretCard(reader, finish);
  const begin: readonly CardStep[] = !start
    ? []
    : task.execution === 'user'
      ? [{ kind: 'start', label: t('tasks.start') }]
      : [{ kind: 'launch_agent', label: t('tasks.startAgent') }];
  // "launching" has returned above, so launch now names the stage that failed and becomes part of
  // the text key. A new value of Launch therefore needs a text under taskAgent.stages.
  if (launch && task.execution !== 'user' && task.status === 'not_started') {
    // The repair goes first because the first step is the one that moves the work on. A workspace
    // failure has files to look for only if the task belongs to a project.
    const repair: readonly CardStep[] =
      launch === 'dependencies'
        ? [{ kind: 'open_repair', label: t('taskAgent.repair.title') }]
        : launch === 'workspace' && task.projectId
          ? [{ kind: 'open_files', label: t('files.find') }]
          : [];
    return {
      tone: 'critical',
      title: t('taskAgent.notStarted'),
      text: t(`taskAgent.stages.${launch}`),
      steps: [...repair, ...begin],
    };
  }
  const startsAt = startsByItselfAt(task);
  const steps = [...begin, ...finish];
  if (declinedBy(task)) return declinedCard(task, reader, steps);
  // A start that equals now no longer counts as ahead and gets the plain card. Until then the
  // steps stay, so a task can also be started before its time.
  if (startsAt && startsAt > reader.now) {
    return {
      tone: 'info',
      title: t('tasks.cards.startsAt', { time: momentText(startsAt, reader.now, reader.texts) }),
      steps,
    };
  }
  return steps.length > 0 ? { tone: 'plain', title: t('tasks.nextStep'), steps } : null;
}

/**
 * Used for blocked tasks, without steps, and for open ones, with theirs. Only the owner gets the
 * warm tone and the explaining text.
 */
function declinedCard(task: Task, { userId, texts: { t } }: Reader, steps: readonly CardStep[]): Card {
  const isOwner = task.owner.id === userId;
  return {
    tone: isOwner ? 'waiting' : 'info',
    title: t('tasks.cards.declined', { name: declinedBy(task)?.name ?? t('tasks.somebody') }),
    text: isOwner ? t('tasks.cards.declinedText') : null,
    steps,
  };
}

function doneCard({ skippedAt, skipReason, review }: Task, { outcome, texts: { t } }: Reader): Card {
  // Goes before the review, so that a skipped task shows its reason even if it has one.
  if (skippedAt)
    return { tone: 'info', title: t('tasks.cards.skipped'), text: skipReason ?? null, steps: [] };
  if (!review) {
    const done = t('tasks.cards.done');
    const title = outcome === undefined ? done : t('common.pair', { label: done, value: outcome });
    return { tone: 'success', title, steps: [] };
  }
  const { reviewedBy, score, comment } = review;
  return {
    tone: 'success',
    title: t('tasks.cards.reviewed', { name: reviewedBy.name, score }),
    text: comment,
    steps: [],
  };
}
