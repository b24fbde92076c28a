import { CircleAlert, CircleCheck, Info } from 'lucide-react';
import { useState } from 'react';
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
import { useLaunch, useRepair } from './agent/context.tsx';
import { Handoff } from './agent/handoff.tsx';
import { LastWords } from './agent/last-words.tsx';
import { useRelaunchUnstarted } from './agent/use-relaunch.ts';
import { useRunChat } from './agent/use-task-chats.ts';
import { taskCard, type Card, type CardStep } from './card.ts';
import { CloudButton } from './cloud-button.tsx';
import type { TaskSteps } from './commands.ts';
import css from './panel.module.css';
import { ReviewDialog } from './review-dialog.tsx';
import { may, type Task } from './task.ts';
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
  const waits = useWaitsByChat();
  const openChat = useOpenChat();
  const repair = useRepair();
  const launch = useLaunch(task.id);
  useRelaunchUnstarted(task);
  const wait = session && waits.get(session.id)?.[0];
  const chat = session && {
    isWorking: !wait && (session.state === 'running' || session.state === 'retrying'),
    needsApproval: wait !== undefined && isApproval(wait),
    question:
      wait &&
      (isApproval(wait)
        ? texts.t('taskAgent.approvalText', { question: approvalHeading(wait, texts.t) })
        : wait.questions[0]?.question),
  };
  const card = taskCard(task, { userId, agentsReady, awaitedStage, chat, launch, now: useNow(), texts });
  if (!card) return null;
  const sender = may(task, 'accept_share') ? task.sharing?.sender : undefined;
  const target = { taskId: task.id, expectedRevision: task.revision };
  const run = ({ kind }: CardStep) => {
    if (kind === 'open_review') setReviewing(true);
    else if (kind === 'open_chat') openChat(session?.id ?? null);
    else if (kind === 'open_repair') repair.open({ target: { kind: 'task', id: task.id } });
    else if (kind === 'complete' && finishesItem()) setFinishing(true);
    else void steps.runAndTell({ kind, ...target });
  };
  const text = card.text && (
    <p>
      {card.toldByChat && session ? <RunFailure sessionId={session.id} fallback={card.text} /> : card.text}
    </p>
  );
  return (
    <section className={classes(css.card, css[card.tone])} aria-label={card.title}>
      {card.tone !== 'plain' && (
        <h3>
          {sender ? (
            <span aria-hidden="true">
              <PersonMark person={sender} size={24} />
            </span>
          ) : (
            <CardIcon tone={card.tone} />
          )}
          {card.title}
        </h3>
      )}
      {card.quotes && (
        <LastWords task={task} kind={card.quotes}>
          {card.quotes === 'result' && text}
        </LastWords>
      )}
      {card.quotes === 'result' && task.workflowId !== null && (
        <Handoff taskId={task.id} workflowId={task.workflowId} />
      )}
      {card.quotes !== 'result' && text}
      {card.steps.length > 0 && (
        <div className={css.steps}>
          {card.steps.map((step, index) =>
            step.kind === 'complete' && ways?.length !== 0 ? (
              // Who finishes a deciding task says how the work goes on.
              <WaysOut key={step.kind} task={task} ways={ways} />
            ) : step.kind === 'open_chat' ? (
              // The chat lies on this computer, and watching an agent at work moves nothing on.
              <Button
                key={step.kind}
                small
                look={index === 0 && card.tone === 'waiting' ? 'filled' : 'outlined'}
                onClick={() => run(step)}
              >
                {step.label}
              </Button>
            ) : (
              <CloudButton
                key={step.kind}
                small
                // Taking an offer back moves nothing on.
                look={index === 0 && step.kind !== 'cancel_share' ? 'filled' : 'outlined'}
                working={steps.working === step.kind}
                onClick={() => run(step)}
              >
                {step.label}
              </CloudButton>
            ),
          )}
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

function CardIcon({ tone }: { readonly tone: Exclude<Card['tone'], 'plain'> }) {
  if (tone === 'agent' || tone === 'waiting') return <AgentMark size={24} />;
  const Icon = { info: Info, success: CircleCheck, critical: CircleAlert }[tone];
  return <Icon size={16} strokeWidth={1.75} color={`var(--${tone})`} aria-hidden="true" />;
}
