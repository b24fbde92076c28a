import { useCallback, useRef, useState } from 'react';
import type { TaskCommand } from '../../../main/contracts/product-api/tasks/commands.ts';
import { useRuntime } from '../../data/context.tsx';
import { settle, type Fault, type Outcome } from '../../data/outcome.ts';
import { useTexts } from '../../i18n/context.tsx';
import type { Translate } from '../../i18n/texts.ts';
import { useToast } from '../../parts/toasts.tsx';
import type { Task } from './task.ts';

type OwnStep = Exclude<TaskCommand, { readonly kind: 'add_comment' }>;
type AgentStep = ({ readonly kind: 'launch_agent' } | { readonly kind: 'reset_agent' }) & {
  readonly taskId: string;
  readonly expectedRevision: number;
};
/** What a click on a task can set off. A step of an agent is no command of the task itself. */
export type TaskStep = OwnStep | AgentStep;

interface Refusal {
  readonly text: string;
  /** The same step may work a moment later; after a conflict the member has to look first. */
  readonly again: boolean;
}

/** Carries out one step at a time: another click meanwhile does nothing of its own. */
export function useTaskSteps() {
  const { desktop, readings } = useRuntime();
  const { t } = useTexts();
  const toast = useToast();
  const running = useRef<Promise<Refusal | null> | null>(null);
  const [working, setWorking] = useState<TaskStep['kind'] | null>(null);

  const attempt = useCallback(
    (step: TaskStep): Promise<Refusal | null> => {
      const carryOut = async () => {
        setWorking(step.kind);
        const outcome = await send(desktop.product, step);
        if (outcome.ok && outcome.value) {
          readings.put('tasks.load', { taskId: outcome.value.id }, outcome.value);
        } else if ('taskId' in step) await readings.reload('tasks.load', { taskId: step.taskId });
        setWorking(null);
        running.current = null;
        if (outcome.ok || outcome.fault === 'saved') return null;
        const { fault, retryable } = outcome;
        return { text: faultText(t, fault), again: retryable && fault !== 'conflict' };
      };
      running.current ??= carryOut();
      return running.current;
    },
    [desktop, readings, t],
  );
  /** Answers why it did not work, for a place that can show it, else null. */
  const run = useCallback(async (step: TaskStep) => (await attempt(step))?.text ?? null, [attempt]);
  /** For a step without such a place. */
  const runAndTell = useCallback(
    async function start(step: TaskStep): Promise<void> {
      const refusal = await attempt(step);
      if (!refusal) return;
      const action = { label: t('common.retry'), run: () => void start(step) };
      toast({ tone: 'critical', text: refusal.text, ...(refusal.again && { action }) });
    },
    [attempt, toast, t],
  );
  return { run, runAndTell, working };
}
export type TaskSteps = ReturnType<typeof useTaskSteps>;

async function send(
  product: ReturnType<typeof useRuntime>['desktop']['product'],
  step: TaskStep,
): Promise<Outcome<Task | null>> {
  if (step.kind !== 'launch_agent' && step.kind !== 'reset_agent') {
    return (await settle(product['tasks.execute']({ command: step }))) as Outcome<Task>;
  }
  const { taskId, expectedRevision } = step;
  if (step.kind === 'reset_agent') return settle(product['tasks.resetAgent']({ taskId, expectedRevision }));
  const outcome = await settle(product['tasks.launchAgent']({ taskId, expectedRevision }));
  return outcome.ok ? { ok: true, value: null } : outcome;
}

const TOLD_APART = ['offline', 'conflict', 'forbidden', 'not_found', 'auth_expired'] as const;

export function faultText(t: Translate, fault: Fault): string {
  const known = TOLD_APART.find((candidate) => candidate === fault);
  return t(`tasks.faults.${known ?? 'unknown'}`);
}
