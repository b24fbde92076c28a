import { useCallback, useState } from 'react';
import type { TaskCommand } from '../../../main/contracts/product-api/tasks/commands.ts';
import { RecentMap } from '../../../main/contracts/values/recent-map.ts';
import { useRuntime } from '../../data/context.tsx';
import { useIntent } from '../../data/intent.ts';
import { useKept } from '../../data/kept.tsx';
import { settle, type Fault, type Outcome } from '../../data/outcome.ts';
import { useTexts } from '../../i18n/context.tsx';
import type { Translate } from '../../i18n/texts.ts';
import { focusView } from '../../parts/focus.ts';
import { useToast } from '../../parts/toasts.tsx';
import { useShowFiles } from '../files/show.ts';
import { useRepair } from './agent/context.tsx';
import { faultText } from './faults.ts';
import type { Task } from './task.ts';

type Product = ReturnType<typeof useRuntime>['desktop']['product'];
type OwnStep = Exclude<TaskCommand, { readonly kind: 'add_comment' }>;
type AgentStep = (
  | { readonly kind: 'launch_agent' }
  | { readonly kind: 'reset_agent' }
  | { readonly kind: 'retry_agent' }
) & {
  readonly taskId: string;
  readonly expectedRevision: number;
};
/** What a click on a task can set off. A step of an agent is no command of the task itself. */
export type TaskStep = OwnStep | AgentStep;

interface Refusal {
  readonly text: string;
  readonly fault: Fault;
  /** The same step may work a moment later; after a conflict the member has to look first. */
  readonly again: boolean;
}

const MAX_REFUSALS = 100;

/** Carries out one step after the other. A further click on the same one does nothing of its own. */
export function useTaskSteps() {
  const { desktop, readings } = useRuntime();
  const { t } = useTexts();
  const toast = useToast();
  const showFiles = useShowFiles();
  const intent = useIntent();
  const repair = useRepair();
  /** By task, what takes the notice away that something did not work. */
  const refusals = useKept('task-refusals', () => new RecentMap<AbortController>(MAX_REFUSALS));
  const [running] = useState(() => new Map<string, Promise<Refusal | null>>());
  const [working, setWorking] = useState<TaskStep['kind'] | null>(null);

  const attempt = useCallback(
    (step: TaskStep): Promise<Refusal | null> => {
      const key = JSON.stringify(step);
      const carryOut = async () => {
        await Promise.all(running.values());
        setWorking(step.kind);
        if ('taskId' in step) refusals.get(step.taskId)?.abort();
        const outcome = await intent.carryOut(step, (id) => send(desktop.product, step, id));
        if (outcome.ok && outcome.value) {
          readings.put('tasks.load', { taskId: outcome.value.id }, outcome.value);
        } else if ('taskId' in step) await readings.reload('tasks.load', { taskId: step.taskId });
        setWorking(null);
        running.delete(key);
        if (outcome.ok || outcome.fault === 'saved') return null;
        const { fault, retryable } = outcome;
        // The reset of a retry has changed the task, so its card offers the next step.
        const again = retryable && fault !== 'conflict' && step.kind !== 'retry_agent';
        return { text: refusalText(t, step, fault), fault, again };
      };
      const attempted = running.get(key) ?? carryOut();
      running.set(key, attempted);
      return attempted;
    },
    [desktop, readings, intent, refusals, running, t],
  );
  /** Returns why it did not work, for a place that can show it, else null. */
  const run = useCallback(async (step: TaskStep) => (await attempt(step))?.text ?? null, [attempt]);
  /** For a step without such a place. The title is for a task that is not open: the notice would not say which one. */
  const runAndTell = useCallback(
    async function start(step: TaskStep, title?: string): Promise<void> {
      const refusal = await attempt(step);
      if (!refusal) return;
      if (step.kind === 'accept_share' || step.kind === 'launch_agent' || step.kind === 'retry_agent') {
        const onReady = () => {
          readings.refresh();
          focusView();
        };
        if (await repair.offer({ target: { kind: 'task', id: step.taskId }, onReady })) return;
        const task =
          refusal.fault === 'workspace_unavailable' &&
          (await settle(desktop.product['tasks.load']({ taskId: step.taskId })));
        const projectId = task && task.ok && task.value.projectId;
        if (projectId) {
          return toast({
            tone: 'critical',
            text: refusal.text,
            action: { label: t('files.find'), run: () => showFiles(projectId) },
          });
        }
      }
      const told = new AbortController();
      if ('taskId' in step) refusals.touch(step.taskId, told);
      const action = { label: t('common.retry'), run: () => void start(step, title) };
      toast({
        tone: 'critical',
        text: title === undefined ? refusal.text : t('tasks.about', { title, text: refusal.text }),
        ...(refusal.again && { action }),
        until: told.signal,
      });
    },
    [attempt, refusals, repair, desktop, readings, showFiles, toast, t],
  );
  return { run, runAndTell, working };
}
export type TaskSteps = ReturnType<typeof useTaskSteps>;

async function send(product: Product, step: TaskStep, commandId: string): Promise<Outcome<Task | null>> {
  switch (step.kind) {
    case 'launch_agent':
      return launch(product, step, commandId);
    case 'reset_agent':
    case 'retry_agent': {
      const { taskId, expectedRevision } = step;
      const reset = await settle(product['tasks.resetAgent']({ taskId, expectedRevision }, commandId));
      if (!reset.ok || step.kind === 'reset_agent') return reset;
      return launch(product, { taskId, expectedRevision: reset.value.revision }, crypto.randomUUID());
    }
    default:
      return (await settle(product['tasks.execute']({ command: step }, commandId))) as Outcome<Task>;
  }
}

async function launch(
  product: Product,
  { taskId, expectedRevision }: Omit<AgentStep, 'kind'>,
  commandId: string,
): Promise<Outcome<Task | null>> {
  const outcome = await settle(product['tasks.launchAgent']({ taskId, expectedRevision }, commandId));
  if (outcome.ok) return { ok: true, value: null };
  // A task that is due may have started by itself meanwhile, which is what the member wanted.
  const now = await settle(product['tasks.load']({ taskId }));
  return now.ok && now.value.status === 'in_progress' ? now : outcome;
}

function refusalText(t: Translate, { kind }: TaskStep, fault: Fault): string {
  if (kind === 'complete' && fault === 'failed_precondition') return t('taskAgent.turnNotEnded');
  if (kind !== 'launch_agent' && kind !== 'retry_agent') return faultText(t, fault);
  if (fault === 'workspace_unavailable')
    return `${t('taskAgent.someNotStarted')} ${t('taskAgent.stages.workspace')}`;
  return fault === 'unavailable' ? t('taskAgent.someNotStarted') : faultText(t, fault);
}
