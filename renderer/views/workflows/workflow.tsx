import { Archive, CircleCheck, LayoutDashboard } from 'lucide-react';
import { useMemo, type ReactNode } from 'react';
import { OfflineNotice } from '../../app/offline.tsx';
import { useNavigation } from '../../app/route.tsx';
import { useIsOffline, useReading } from '../../data/context.tsx';
import { useKeptState } from '../../data/kept.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { ViewFrame } from '../../parts/frame.tsx';
import { Pill } from '../../parts/status.tsx';
import { StageIcon } from '../../parts/stage.tsx';
import { Empty, Failure, SkeletonRows } from '../../parts/states.tsx';
import { stageLook } from '../../rules/board.ts';
import { boardFaultText } from '../boards/faults.ts';
import { itemRequest } from '../boards/requests.ts';
import { TaskPanel } from '../tasks/panel.tsx';
import { FlowCanvas } from './canvas.tsx';
import { boardFlow, plainFlow } from './flow.ts';
import { WorkflowMenu, useWorkflowEnding } from './workflow-menu.tsx';

interface OpenWorkflowProps {
  readonly workflowId: string;
  readonly taskId: string | undefined;
  readonly onTask: (taskId: string | null) => void;
  readonly onBack: () => void;
}

/** One workflow: its tasks as they follow each other, the chosen one beside them. */
export function OpenWorkflow({ workflowId, taskId, onTask, onBack }: OpenWorkflowProps) {
  const { t } = useTexts();
  const { go } = useNavigation();
  const offline = useIsOffline();
  const end = useWorkflowEnding();
  const [, showBoard] = useKeptState<string | null>('monitor-board', () => null);
  const work = useReading('workflows.load', { workflowId });
  const board = useReading('workflowBoards.request', itemRequest(workflowId));
  const workflow = work.value;
  const item = board.value?.context;
  const flow = useMemo(() => {
    if (!workflow) return null;
    return item ? boardFlow(item, workflow) : plainFlow(workflow, t('workflows.afterFailure'));
  }, [workflow, item, t]);
  const heads = useMemo(
    () =>
      item &&
      new Map<string, ReactNode>(
        item.definition.states.map((state) => [
          state.id,
          <>
            <StageIcon look={stageLook(state, item.definition)} />
            <span>{state.name}</span>
          </>,
        ]),
      ),
    [item],
  );
  const known = board.value !== undefined || board.fault !== null;
  return (
    <ViewFrame
      title={workflow?.title ?? t('workflows.title')}
      onBack={onBack}
      beside={
        workflow?.archivedAt ? (
          <Pill icon={Archive}>{t('workflows.archived')}</Pill>
        ) : (
          workflow?.completedAt && (
            <Pill tone="success" icon={CircleCheck}>
              {t('workflows.completed')}
            </Pill>
          )
        )
      }
      actions={
        workflow && (
          <>
            {item && (
              <Button
                small
                onClick={() => {
                  showBoard(item.branchId);
                  go({ view: 'monitor', workflowId });
                }}
              >
                <LayoutDashboard size={14} strokeWidth={1.75} aria-hidden="true" />
                {t('workflows.onBoard')}
              </Button>
            )}
            {workflow.allowedActions.includes('complete') && (
              <Button small look="filled" off={offline} onClick={() => void end('complete', workflow)}>
                {t('workflows.complete')}
              </Button>
            )}
            <WorkflowMenu workflow={workflow} />
          </>
        )
      }
      strip={<OfflineNotice />}
      detail={
        taskId !== undefined && <TaskPanel taskId={taskId} onOpen={onTask} onClose={() => onTask(null)} />
      }
    >
      {flow && known ? (
        flow.nodes.length > 0 ? (
          <FlowCanvas
            label={t('workflows.tasks')}
            flow={flow}
            {...(heads && { heads })}
            openId={taskId}
            onOpen={onTask}
          />
        ) : (
          <Empty title={t('workflows.noTasks')} />
        )
      ) : work.fault ? (
        <Failure
          title={t('workflows.loadFailed')}
          text={boardFaultText(t, work.fault)}
          onRetry={work.reload}
        />
      ) : (
        <SkeletonRows count={8} />
      )}
    </ViewFrame>
  );
}
