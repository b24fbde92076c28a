import {
  useLayoutEffect,
  useRef,
  useState,
  useSyncExternalStore,
  type ComponentProps,
  type FocusEvent,
  type KeyboardEvent,
  type Ref,
} from 'react';
import { useIsOffline, useReading, useRuntime } from '../../data/context.tsx';
import { useDelayed } from '../../data/delayed.ts';
import { useKept } from '../../data/kept.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { Fold } from '../../parts/fold.tsx';
import shared from '../../parts/panel.module.css';
import { PanelBar } from '../../parts/panel.tsx';
import { Failure, SkeletonRows } from '../../parts/states.tsx';
import { StatusIcon } from '../../parts/status.tsx';
import { taskStatusGroup } from '../../rules/tasks.ts';
import { TaskChanges } from './changes.ts';
import { faultText, useTaskSteps, type TaskSteps } from './commands.ts';
import { CommentField, Comments } from './comments.tsx';
import { EditableText } from './editable-text.tsx';
import css from './panel.module.css';
import { Properties } from './properties.tsx';
import { StatusCard } from './status-card.tsx';
import { may, type Task } from './task.ts';
import { TaskMenu } from './task-menu.tsx';

interface TaskPanelProps {
  readonly taskId: string;
  /** What the list has of the task, shown until all of it has been read. */
  readonly known?: Task | undefined;
  readonly ref?: Ref<HTMLDivElement>;
  readonly onOpen: (taskId: string) => void;
  readonly onClose: () => void;
}

/** Everything about one task, beside the list that it was opened from. */
export function TaskPanel({ taskId, known, ref, onOpen, onClose }: TaskPanelProps) {
  const { t } = useTexts();
  const { value, fault, reload } = useReading('tasks.load', { taskId });
  const settled = useDelayed(taskId, 200) === taskId;
  const steps = useTaskSteps();
  const gone = fault === 'not_found' || fault === 'forbidden';
  const task = gone ? undefined : (value ?? known);
  const focus = usePanelFocus();
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'Escape' || event.defaultPrevented) return;
    event.preventDefault();
    onClose();
  };
  return (
    <div ref={ref} tabIndex={-1} data-panel className={shared.panel} onKeyDown={onKeyDown} {...focus}>
      <PanelBar text={task?.workflowTitle ?? t('tasks.single')} onClose={onClose}>
        {task && <TaskMenu task={task} steps={steps} />}
      </PanelBar>
      {!task ? (
        fault && fault !== 'saved' ? (
          <Failure
            title={t('tasks.loadFailed')}
            text={faultText(t, fault)}
            {...(!gone && { onRetry: reload })}
          />
        ) : (
          <SkeletonRows count={6} />
        )
      ) : (
        <TaskDetails key={taskId} task={task} steps={steps} settled={settled} onOpen={onOpen} />
      )}
    </div>
  );
}

/** When the control that was used has gone with its task's old state, the focus stays in the panel. */
function usePanelFocus() {
  const panel = useRef<HTMLElement | null>(null);
  useLayoutEffect(() => {
    if (document.activeElement === document.body) panel.current?.focus();
  });
  return {
    onFocus: (event: FocusEvent<HTMLElement>) => {
      panel.current = event.currentTarget;
    },
    onBlur: ({ relatedTarget }: FocusEvent<HTMLElement>) => {
      if (relatedTarget && !panel.current?.contains(relatedTarget)) panel.current = null;
    },
  };
}

interface TaskDetailsProps {
  readonly task: Task;
  readonly steps: TaskSteps;
  readonly settled: boolean;
  readonly onOpen: (taskId: string) => void;
}

function TaskDetails({ task, steps, settled, onOpen }: TaskDetailsProps) {
  const { t } = useTexts();
  const { desktop, readings } = useRuntime();
  const changes = useKept(`task:${task.id}`, () => new TaskChanges(task.id, desktop.product, readings));
  const pending = useSyncExternalStore(changes.subscribe, changes.get);
  const editable = !useIsOffline() && may(task, 'edit');
  const texts = { task, changes, pending, editable };
  return (
    <>
      <h2 className="visually-hidden">{task.title}</h2>
      <EditableText
        {...texts}
        field="title"
        label={t('tasks.titleField')}
        longest={512}
        className={shared.title}
      />
      <StatusCard task={task} steps={steps} />
      <Properties task={task} changes={changes} pending={pending} />
      {task.dependencies.length > 0 && (
        <Fold label={t('tasks.waitsFor')}>
          <ul className={css.dependencies}>
            {task.dependencies.map((dependency) => (
              <Dependency key={dependency.id} dependency={dependency} onOpen={onOpen} />
            ))}
          </ul>
        </Fold>
      )}
      <LongText {...texts} field="instructions" wanted={task.execution !== 'user'} />
      <LongText {...texts} field="description" wanted />
      {task.result && (
        <Fold label={t('tasks.result')}>
          <p className={css.words}>{task.result}</p>
        </Fold>
      )}
      {settled && <Comments taskId={task.id} />}
      <CommentField task={task} />
    </>
  );
}

interface LongTextProps extends Omit<ComponentProps<typeof EditableText>, 'field' | 'label' | 'longest'> {
  readonly field: 'description' | 'instructions';
  /** Offers to write one where there is none. */
  readonly wanted: boolean;
}

function LongText({ field, wanted, ...props }: LongTextProps) {
  const { t } = useTexts();
  const label = t(`tasks.${field}`);
  const { task, pending, editable } = props;
  const [writtenIn, setWrittenIn] = useState<'fold' | 'panel' | null>(null);
  const place = writtenIn ?? (task[field] !== '' || pending[field] ? 'fold' : 'panel');
  const text = (
    <EditableText
      {...props}
      field={field}
      label={label}
      placeholder={t(field === 'description' ? 'tasks.addDescription' : 'tasks.addInstructions')}
      longest={field === 'description' ? 32_768 : 131_072}
      onWriting={(writing) => setWrittenIn(writing ? place : null)}
    />
  );
  if (place === 'fold') return <Fold label={label}>{text}</Fold>;
  return writtenIn || (editable && wanted) ? text : null;
}

interface DependencyProps {
  readonly dependency: Task['dependencies'][number];
  readonly onOpen: (taskId: string) => void;
}

function Dependency({ dependency, onOpen }: DependencyProps) {
  const { t } = useTexts();
  const { id, title, status, runStatus } = dependency;
  const group = taskStatusGroup(status, runStatus === 'running');
  const state = t(`tasks.groups.${group}`);
  return (
    <li>
      <button type="button" onClick={() => onOpen(id)}>
        <StatusIcon status={group} label={state} />
        <span>{title}</span>
        <span aria-hidden="true">{state}</span>
      </button>
    </li>
  );
}
