import { createContext, lazy, Suspense, use, useEffect, useMemo, useState, type ReactNode } from 'react';
import type { TaskLaunchStage } from '../../../../main/contracts/ipc/task-launch-notice.ts';
import type { DependencyTarget } from '../../../../main/contracts/work-items/received-dependencies.ts';
import { useAccount } from '../../../app/account.tsx';
import { useNavigation } from '../../../app/route.tsx';
import { Cell, useCellValue } from '../../../data/cell.ts';
import { useRuntime } from '../../../data/context.tsx';
import { settle } from '../../../data/outcome.ts';
import { useTexts } from '../../../i18n/context.tsx';
import { useToast } from '../../../parts/toasts.tsx';

const DependencyDialog = lazy(() => import('./dependency-dialog.tsx'));

/** Without a connection an answer may take minutes, and the member still waits for the reason of a refusal. */
const PATIENCE_MS = 5000;

function withinPatience<Answer>(answer: Promise<Answer>): Promise<Answer | null> {
  return Promise.race([answer, new Promise<null>((resolve) => setTimeout(resolve, PATIENCE_MS, null))]);
}

/** A launch under way on this computer, or the stage at which the last one stopped. */
export type Launch = 'launching' | TaskLaunchStage;

export interface Repair {
  readonly target: DependencyTarget;
  /** Goes on with what the member was doing, once everything is in place. */
  readonly onReady?: () => void;
}

interface TaskAgents {
  readonly launches: Cell<ReadonlyMap<string, Launch>>;
  readonly openRepair: (repair: Repair) => void;
}

const TaskAgentsContext = createContext<TaskAgents>({
  launches: new Cell(new Map()),
  openRepair: () => undefined,
});

export function useLaunch(taskId: string): Launch | undefined {
  return useCellValue(use(TaskAgentsContext).launches, (launches) => launches.get(taskId));
}

export function useRepair() {
  const { openRepair } = use(TaskAgentsContext);
  const { desktop } = useRuntime();
  return useMemo(
    () => ({
      open: openRepair,
      /** After a refusal: opens the dialog and resolves to true if missing dependencies were the reason. */
      async offer(repair: Repair): Promise<boolean> {
        const check = await withinPatience(
          settle(desktop.product['dependencies.execute']({ target: repair.target, action: 'check' })),
        );
        const isNeeded = check?.ok === true && !check.value.ready;
        if (isNeeded) openRepair(repair);
        return isNeeded;
      },
    }),
    [desktop, openRepair],
  );
}

/** Lives as long as the account, since agents start whatever view is open. */
export function TaskAgentsProvider({ children }: { readonly children: ReactNode }) {
  const [repair, openRepair] = useState<Repair | null>(null);
  const [agents] = useState<TaskAgents>(() => ({ launches: new Cell(new Map()), openRepair }));
  useLaunchNotices(agents.launches);
  return (
    <TaskAgentsContext value={agents}>
      {children}
      <Suspense>{repair && <DependencyDialog {...repair} onClose={() => openRepair(null)} />}</Suspense>
    </TaskAgentsContext>
  );
}

function useLaunchNotices(launches: TaskAgents['launches']): void {
  const { desktop } = useRuntime();
  const { organizationId, userId } = useAccount();
  const { t } = useTexts();
  const { go } = useNavigation();
  const toast = useToast();
  useEffect(() => {
    let isOver = false;
    const tell = async (taskId: string, stage: TaskLaunchStage) => {
      const task = await withinPatience(settle(desktop.product['tasks.load']({ taskId })));
      if (isOver) return;
      const what = task?.ok
        ? t('taskAgent.taskNotStarted', { title: task.value.title })
        : t('taskAgent.someNotStarted');
      const action = { label: t('taskAgent.openTask'), run: () => go({ view: 'tasks', taskId }) };
      toast({ tone: 'warning', text: `${what} ${t(`taskAgent.stages.${stage}`)}`, action });
    };
    const end = desktop.onTaskLaunchNotice(({ taskId, stage, launching, claimLost, ...member }) => {
      if (member.organizationId !== organizationId || member.userId !== userId) return;
      const before = launches.get().get(taskId);
      // The end of a launch must not hide why it failed.
      if (launching === false && before !== 'launching') return;
      const launch = launching ? 'launching' : claimLost ? null : stage;
      const next = new Map(launches.get());
      if (launch === null) next.delete(taskId);
      else next.set(taskId, launch);
      launches.set(next);
      // The executor keeps trying; the member is notified once.
      if (launch !== null && launch !== 'launching' && launch !== before) void tell(taskId, launch);
    });
    return () => {
      isOver = true;
      end();
    };
  }, [desktop, organizationId, userId, launches, t, go, toast]);
}
