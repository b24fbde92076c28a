import { CircleAlert, CircleCheck, Info } from 'lucide-react';
import { useState } from 'react';
import { useAccount, useAccountAccess } from '../../app/account.tsx';
import { useNow } from '../../data/now.ts';
import { useTexts } from '../../i18n/context.tsx';
import { classes } from '../../parts/classes.ts';
import { AgentMark } from '../../parts/marks.tsx';
import { WaysOut, useWaysOut } from '../boards/ways-out.tsx';
import { taskCard, type Card, type CardStep } from './card.ts';
import { CloudButton } from './cloud-button.tsx';
import type { TaskSteps } from './commands.ts';
import css from './panel.module.css';
import { ReviewDialog } from './review-dialog.tsx';
import type { Task } from './task.ts';

export function StatusCard({ task, steps }: { readonly task: Task; readonly steps: TaskSteps }) {
  const texts = useTexts();
  const { userId } = useAccount();
  const agentsReady = useAccountAccess().state.kind !== 'ai_setup_required';
  const [reviewing, setReviewing] = useState(false);
  const ways = useWaysOut(task);
  const card = taskCard(task, { userId, agentsReady, now: useNow(), texts });
  if (!card) return null;
  const run = ({ kind }: CardStep) => {
    if (kind === 'open_review') setReviewing(true);
    else void steps.runAndTell({ kind, taskId: task.id, expectedRevision: task.revision });
  };
  return (
    <section className={classes(css.card, css[card.tone])} aria-label={card.title}>
      {card.tone !== 'plain' && (
        <h3>
          <CardIcon tone={card.tone} />
          {card.title}
        </h3>
      )}
      {card.text && <p>{card.text}</p>}
      {card.steps.length > 0 && (
        <div className={css.steps}>
          {card.steps.map((step, index) =>
            step.kind === 'complete' && ways?.length !== 0 ? (
              // Who finishes a deciding task says how the work goes on.
              <WaysOut key={step.kind} task={task} ways={ways} />
            ) : (
              <CloudButton
                key={step.kind}
                small
                look={index === 0 ? 'filled' : 'outlined'}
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
    </section>
  );
}

function CardIcon({ tone }: { readonly tone: Exclude<Card['tone'], 'plain'> }) {
  if (tone === 'agent' || tone === 'waiting') return <AgentMark size={24} />;
  const Icon = { info: Info, success: CircleCheck, critical: CircleAlert }[tone];
  return <Icon size={16} strokeWidth={1.75} color={`var(--${tone})`} aria-hidden="true" />;
}
