/*
 * Finds the tasks that come before a given one in its workflow and shows what each completed one
 * left behind. The workflow's definition supplies the order, the running workflow supplies the
 * state of the steps, and the map from node to task ties the two together.
 */
import { useReading } from '../../../data/context.tsx';
import { useTexts } from '../../../i18n/context.tsx';
import { taskNodesBefore } from '../../../rules/workflow-flow.ts';
import { useFlow } from '../../workflows/use-flow.ts';
import type { Step } from '../../workflows/steps.ts';
import { FIRST_COMMENTS } from '../comment-outbox.ts';
import css from '../panel.module.css';
import { Handoff } from './handoff.tsx';
import { AgentReply, isAgentReply, quoted } from './last-words.tsx';

interface EarlierWorkProps {
  readonly taskId: string;
  readonly workflowId: string;
}

/** What the steps before left for whoever goes on with the item, or decides about it. */
export function EarlierWork({ taskId, workflowId }: EarlierWorkProps) {
  const { item, running } = useFlow(workflowId);
  // The map leads from node id to task id, so it is searched backwards: with write: t1 and
  // approve: t2, the task t2 yields approve.
  const own = item && Object.keys(item.taskIds).find((id) => item.taskIds[id] === taskId);
  if (!item || !running || !own) return null;
  // A node without a running step adds an empty list and so drops out.
  const steps = [...taskNodesBefore(item.definition, own)].flatMap((id) => running.steps.get(id) ?? []);
  return steps
    .filter(({ status, skippedAt }) => status === 'completed' && !skippedAt)
    .map((step) => <EarlierStep key={step.id} step={step} workflowId={workflowId} />);
}

function EarlierStep({ step, workflowId }: { readonly step: Step; readonly workflowId: string }) {
  const { t } = useTexts();
  const { id, title, handoff } = step;
  const { value } = useReading('tasks.comments', { taskId: id, page: FIRST_COMMENTS });
  // The reply steps in only when the summary is null or undefined. It is sought among the first
  // page of comments.
  const words = handoff?.summary ?? value?.items.find(isAgentReply)?.body;
  // Files alone are enough for a section, which then has no quoted words.
  if (!words && !handoff?.files.length) return null;
  const label = t('taskAgent.earlierResult', { title });
  return (
    <section className={css.earlier} aria-label={label}>
      <h4>{label}</h4>
      {words && (
        <div className={css.lastWords}>
          <AgentReply taskId={id} text={quoted(words)} />
        </div>
      )}
      <Handoff taskId={id} workflowId={workflowId} />
    </section>
  );
}
