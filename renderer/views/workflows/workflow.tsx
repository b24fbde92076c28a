/*
 * Shows one workflow as a drawing of its tasks, with a panel for the task named in the route.
 * useFlow supplies the workflow, its board item and the flow. The drawing works with node ids,
 * while the route and the panel work with task ids, so this view translates in both directions.
 * The open task is not kept here: onTask hands it to the parent, and it comes back as a prop.
 */
import { Archive, CircleCheck, LayoutDashboard } from 'lucide-react';
import { useCallback, useMemo, type ReactNode } from 'react';
import { stageLook } from '../../../main/contracts/boards/board-rules.ts';
import { OfflineNotice } from '../../app/offline.tsx';
import { useNavigation } from '../../app/route.tsx';
import { useIsOffline } from '../../data/context.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import type { Translate } from '../../i18n/texts.ts';
import { FlowCanvas, type TaskFace } from '../../parts/flow/canvas.tsx';
import { ViewFrame } from '../../parts/frame.tsx';
import { PersonMark } from '../../parts/marks.tsx';
import { Pill, StatusIcon } from '../../parts/status.tsx';
import { StageIcon } from '../../parts/stage.tsx';
import { Empty, Failure, SkeletonRows } from '../../parts/states.tsx';
import { withoutItem } from '../../rules/tasks.ts';
import { boardFaultText } from '../boards/faults.ts';
import { TaskPanel } from '../tasks/panel.tsx';
import { shownStep, stepGroup, type Step } from './steps.ts';
import { useFlow } from './use-flow.ts';
import { WorkflowMenu, useWorkflowEnding } from './workflow-menu.tsx';
import { WorkflowProject } from './workflow-project.tsx';

interface OpenWorkflowProps {
  readonly workflowId: string;
  /**
   * Undefined means that no task is open and the panel is absent. Closing the panel reports null
   * through onTask.
   */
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
  // `running` stays null until the workflow is there and its board has either arrived or failed.
  // It is asked before `fault` below, so a flow that can be drawn stays on screen when a later
  // load fails; without one, the fault or the placeholder rows appear.
  const { workflow, item, running, fault, reload } = useFlow(workflowId);
  // The heads are keyed by the id of the board's state. A workflow without a board item has none
  // and gets null. The memo keeps the same map until the item changes, so other renders do not
  // hand the canvas new heads.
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
  // The steps are keyed by node id, so the task id has to be searched for among the values: with
  // the entry 'n1' for a step whose id is 't7', a route with 't7' opens 'n1'. No open task, or one
  // outside this flow, gives null.
  const [openNode = null] = [...(running?.steps ?? [])].find(([, { id }]) => id === taskId) ?? [];
  const steps = running?.steps;
  // This is the way back, from node id to task id. A node without a step is ignored.
  const openStep = useCallback(
    (nodeId: string) => {
      const step = steps?.get(nodeId);
      if (step) onTask(step.id);
    },
    [steps, onTask],
  );
  // Until the workflow has loaded, the name is empty.
  const name = workflow?.title ?? '';
  // The canvas gets the same function until the workflow's title changes, so a change of the open
  // task alone does not give it a new one.
  const face = useCallback((step: Step, t: Translate) => faceOf(step, name, t), [name]);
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
              <Button small onClick={() => go({ view: 'monitor', workflowId })}>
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
      {workflow?.nodes[0] && <WorkflowProject taskId={workflow.nodes[0].id} />}
      {running ? (
        running.steps.size > 0 ? (
          <FlowCanvas
            label={t('workflows.tasks')}
            flow={running.flow}
            tasks={running.steps}
            face={face}
            heads={heads}
            openId={openNode}
            onOpen={openStep}
          />
        ) : (
          <Empty title={t('workflows.noTasks')} />
        )
      ) : fault ? (
        <Failure title={t('workflows.loadFailed')} text={boardFaultText(t, fault)} onRetry={reload} />
      ) : (
        <SkeletonRows count={8} />
      )}
    </ViewFrame>
  );
}

/**
 * Builds what a node of the drawing shows. The workflow's title is passed as `item` so that
 * withoutItem can take it out of the task's name.
 */
function faceOf(step: Step, item: string, t: Translate): TaskFace {
  // The icon already carries the label for screen readers. The visible words beside it are hidden
  // from them, or they would hear the label twice.
  const { status, label } = shownStep(step);
  return {
    name: withoutItem(step.title, item),
    look: stepGroup(step) === 'done' ? 'done' : undefined,
    state: (
      <>
        <StatusIcon status={status} size={14} label={t(label)} />
        <span aria-hidden="true">{t(label)}</span>
        <PersonMark person={step.owner} size={18} />
      </>
    ),
  };
}
