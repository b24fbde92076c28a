/*
 * Shows where a task stands and what the member can do about it next. The state of the agent's
 * chat, a launch, the ways out and the account all flow into taskCard, which decides on tone,
 * texts and steps; the component only draws that card. A chosen step goes through one function
 * that either opens something here or sends a command with the task's revision. Two of these steps
 * open dialogs that the card itself holds.
 */
import { CircleAlert, CircleCheck, Info } from 'lucide-react';
import { useState } from 'react';
import type { HarnessSession } from '../../../main/contracts/harness/sessions.ts';
import { useAccount, useAccountAccess } from '../../app/account.tsx';
import { useNow } from '../../data/now.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { classes } from '../../parts/classes.ts';
import { AgentMark, PersonMark } from '../../parts/marks.tsx';
import { FinishQuestion, useFinishesItem } from '../boards/finish-question.tsx';
import { WaysOut, useWaysOut } from '../boards/ways-out.tsx';
import { RunFailure } from '../chats/conversation/ending.tsx';
import { approvalHeading } from '../chats/dock/approval-texts.ts';
import { useOpenChat, useWaitsByChat } from '../chats/state/context.tsx';
import { isApproval } from '../chats/state/waits.ts';
import { useShowFiles } from '../files/show.ts';
import { useLaunch, useRepair } from './agent/context.tsx';
import { EarlierWork } from './agent/earlier-work.tsx';
import { Handoff } from './agent/handoff.tsx';
import { LastWords } from './agent/last-words.tsx';
import { useMissedStart } from './agent/use-missed-start.ts';
import { useRelaunchUnstarted } from './agent/use-relaunch.ts';
import { useRunChat } from './agent/use-task-chats.ts';
import { taskCard, type Card, type CardChat, type CardStep } from './card.ts';
import { CloudButton } from './cloud-button.tsx';
import type { TaskSteps } from './commands.ts';
import css from './panel.module.css';
import { ReviewDialog } from './review-dialog.tsx';
import { declinedBy, isOwnWork, may, type Task } from './task.ts';
import { useAwaitedStage } from './waits-for.tsx';

export function StatusCard({ task, steps }: { readonly task: Task; readonly steps: TaskSteps }) {
  const texts = useTexts();
  const { userId } = useAccount();
  const agentsReady = useAccountAccess().state.kind !== 'ai_setup_required';
  const [reviewing, setReviewing] = useState(false);
  const [finishing, setFinishing] = useState(false);
  const finishesItem = useFinishesItem(task);
  const ways = useWaysOut(task);
  const awaitedStage = useAwaitedStage(task);
  const session = useRunChat(task);
  const chat = useChatState(session);
  const openChat = useOpenChat();
  const repair = useRepair();
  const showFiles = useShowFiles();
  const now = useNow();
  const missedStart = useMissedStart(task, { userId, now });
  // What the context knows of a launch goes first; a missed start fills in when it knows nothing.
  const launch = useLaunch(task.id) ?? missedStart;
  useRelaunchUnstarted(task);
  // Stays undefined until one of the ways is chosen, or while the ways are not known.
  const outcome = ways?.find(({ chosen }) => chosen)?.name;
  const card = taskCard(task, { userId, agentsReady, awaitedStage, outcome, chat, launch, now, texts });
  // All hooks have to stand above this return, since React needs the same ones in the same order
  // at each rendering.
  if (!card) return null;
  // The face in the heading: who offers the task, or else who declined it. Without either, an icon
  // for the tone is shown.
  const person = may(task, 'accept_share') ? task.sharing?.sender : declinedBy(task);
  // The revision is the one this card was drawn from, so that a command can be told apart from one
  // based on a newer state.
  const target = { taskId: task.id, expectedRevision: task.revision };
  // The kinds that open something are sorted out first, and whatever is left is sent as a command.
  // Completing stands between the two: it asks first when finishesItem() says so, and otherwise
  // falls through to the command.
  const run = ({ kind }: CardStep) => {
    if (kind === 'open_files') {
      // Without a project there are no files to show, and the step does nothing.
      if (task.projectId) showFiles(task.projectId);
    } else if (kind === 'open_review') setReviewing(true);
    else if (kind === 'open_chat') openChat(session?.id ?? null);
    else if (kind === 'open_repair') repair.open({ target: { kind: 'task', id: task.id } });
    else if (kind === 'complete' && finishesItem()) setFinishing(true);
    else void steps.runAndTell({ kind, ...target });
  };
  // Who finishes a deciding task says how the work goes on.
  const asksForWay = card.steps.some(({ kind }) => kind === 'complete') && Boolean(ways?.length);
  // Completing keeps its button only once the ways are known to be none. While `ways` is undefined
  // neither the button nor the choice appears, so nobody finishes the task without being asked;
  // with two ways, WaysOut takes the button's place.
  const buttons = card.steps.filter(({ kind }) => kind !== 'complete' || ways?.length === 0);
  // Placed once below: inside the quoted words when the card quotes a result, and after them
  // otherwise. A failure told by the chat falls back to the card's own text.
  const text = card.text && (
    <p>
      {card.toldByChat && session ? <RunFailure sessionId={session.id} fallback={card.text} /> : card.text}
    </p>
  );
  // A plain card has no heading, so the label is what names it to a screen reader.
  return (
    <section className={classes(css.card, css[card.tone])} aria-label={card.title}>
      {card.tone !== 'plain' && (
        <h3>
          {person ? (
            <span aria-hidden="true">
              <PersonMark person={person} size={24} />
            </span>
          ) : (
            <CardIcon tone={card.tone} />
          )}
          {card.title}
        </h3>
      )}
      {card.quotes && (
        <LastWords task={task} kind={card.quotes} since={session?.createdAt}>
          {card.quotes === 'result' && text}
        </LastWords>
      )}
      {card.quotes === 'result' && task.workflowId !== null && (
        <Handoff taskId={task.id} workflowId={task.workflowId} />
      )}
      {card.quotes !== 'result' && text}
      {task.workflowBoard && task.workflowId !== null && isOwnWork(task) && (
        <EarlierWork taskId={task.id} workflowId={task.workflowId} />
      )}
      {asksForWay && <WaysOut task={task} ways={ways} />}
      {buttons.length > 0 && (
        <div className={css.steps}>
          {buttons.map((step, index) => (
            <StepButton
              key={step.kind}
              step={step}
              tone={card.tone}
              isFirst={index === 0 && !asksForWay}
              working={steps.working === step.kind}
              onClick={() => run(step)}
            />
          ))}
        </div>
      )}
      {reviewing && <ReviewDialog task={task} steps={steps} onClose={() => setReviewing(false)} />}
      {finishing && (
        <FinishQuestion
          task={task}
          onConfirm={() => steps.run({ kind: 'complete', ...target })}
          onClose={() => setFinishing(false)}
        />
      )}
    </section>
  );
}

/** What the agent does in its chat, and what it asks there. */
function useChatState(session: HarnessSession | undefined): CardChat | undefined {
  const { t } = useTexts();
  const waits = useWaitsByChat();
  // Comes after the hooks, which must run with or without a session.
  if (!session) return undefined;
  // Of several waits in one chat the first is the one that the card tells of.
  const wait = waits.get(session.id)?.[0];
  if (!wait) {
    // An agent that tries again counts as working too.
    const isWorking = session.state === 'running' || session.state === 'retrying';
    return { isWorking, needsApproval: false, question: undefined };
  }
  const needsApproval = isApproval(wait);
  // An approval is put into a sentence of its own. Any other wait gives its first question as it
  // stands, or undefined if it has none.
  const question = needsApproval
    ? t('taskAgent.approvalText', { question: approvalHeading(wait, t) })
    : wait.questions[0]?.question;
  // A wait outweighs the session's state: even a running session does not count as working while
  // it waits for the member.
  return { isWorking: false, needsApproval, question };
}

interface StepButtonProps {
  readonly step: CardStep;
  readonly tone: Card['tone'];
  /**
   * False for all buttons while the ways out are shown, so that none of them is filled beside that
   * choice.
   */
  readonly isFirst: boolean;
  readonly working: boolean;
  readonly onClick: () => void;
}

/** Filled when it moves the work on: watching an agent at work or taking an offer back does not. */
function StepButton({ step: { kind, label }, tone, isFirst, working, onClick }: StepButtonProps) {
  // These lie on this computer, and open without the cloud.
  if (kind === 'open_chat' || kind === 'open_files') {
    // Files are filled whenever they come first, but a chat only when the agent waits for an
    // answer there.
    const isNext = isFirst && (kind === 'open_files' || tone === 'waiting');
    return (
      <Button small look={isNext ? 'filled' : 'outlined'} onClick={onClick}>
        {label}
      </Button>
    );
  }
  return (
    <CloudButton
      small
      look={isFirst && kind !== 'cancel_share' ? 'filled' : 'outlined'}
      working={working}
      onClick={onClick}
    >
      {label}
    </CloudButton>
  );
}

function CardIcon({ tone }: { readonly tone: Exclude<Card['tone'], 'plain'> }) {
  if (tone === 'agent' || tone === 'waiting') return <AgentMark size={24} />;
  // The two tones above are ruled out by now, so the three keys cover the rest. A new tone in Card
  // needs an entry here.
  const Icon = { info: Info, success: CircleCheck, critical: CircleAlert }[tone];
  // The tone doubles as the name of a CSS variable: 'critical' is drawn in var(--critical).
  return <Icon size={16} strokeWidth={1.75} color={`var(--${tone})`} aria-hidden="true" />;
}
