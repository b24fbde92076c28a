/*
 * Shows one task beside the list, at first from what the list knows and then from its own reading,
 * and lets it be changed in place. The outer panel holds the bar, the faults, Escape and the
 * focus, and starts TaskDetails afresh for each task id. TaskDetails shares one TaskChanges and
 * its pending texts among the fields, and each long text then decides whether it is folded, open
 * or left out. Handoff, chats and comments wait until the selection has rested.
 */
import {
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
  useSyncExternalStore,
  type ComponentProps,
  type FocusEvent,
  type KeyboardEvent,
  type Ref,
} from 'react';
import { useDraftStore } from '../../app/drafts.tsx';
import { useNavigation } from '../../app/route.tsx';
import { useIsOffline, useReading, useRuntime } from '../../data/context.tsx';
import { useDelayed } from '../../data/delayed.ts';
import { useKept } from '../../data/kept.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { Fold } from '../../parts/fold.tsx';
import shared from '../../parts/panel.module.css';
import { PanelBar } from '../../parts/panel.tsx';
import { useSidePanel } from '../../parts/side-panel.tsx';
import { Failure, SkeletonRows } from '../../parts/states.tsx';
import { ChatTimeline } from './agent/chats.tsx';
import { Handoff } from './agent/handoff.tsx';
import { AgentResources } from './agent-resources.tsx';
import { fieldOf, TaskChanges, type UnsavedTexts } from './changes.ts';
import { useTaskSteps } from './commands.ts';
import { faultText } from './faults.ts';
import { CommentField, Comments } from './comments.tsx';
import { EditableText } from './editable-text.tsx';
import { Properties } from './properties.tsx';
import { StatusCard } from './status-card.tsx';
import { may, type Task } from './task.ts';
import { TaskMenu } from './task-menu.tsx';
import { placeNames, useTaskProject } from './use-project.ts';
import { WaitsFor } from './waits-for.tsx';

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
  // False while the delayed id trails behind, so that running through the list does not mount the
  // timeline and comments of each task passed.
  const settled = useDelayed(taskId, 200) === taskId;
  // Such a task is not shown from older data either, and offers no retry. Other faults leave what
  // is known in view.
  const gone = fault === 'not_found' || fault === 'forbidden';
  const task = gone ? undefined : (value ?? known);
  const place = placeNames(useTaskProject(task)?.name, task?.workflowTitle);
  const { go } = useNavigation();
  const item = task?.workflowId
    ? ({ view: task.workflowBoard ? 'monitor' : 'workflows', workflowId: task.workflowId } as const)
    : undefined;
  const focus = usePanelFocus();
  // Serves below as an effect's cleanup, so it runs when the task changes or the panel goes, not
  // when it opens.
  const closeFile = useSidePanel().close;
  // A file that was opened here would lie over the next task.
  useEffect(() => closeFile, [closeFile, taskId]);
  const onKeyDown = (event: KeyboardEvent) => {
    // A control inside that has used Escape itself marks it by preventDefault; the panel then
    // stays open.
    if (event.key !== 'Escape' || event.defaultPrevented) return;
    event.preventDefault();
    onClose();
  };
  // tabIndex -1 lets usePanelFocus put the focus here without adding a tab stop. Without a task,
  // the fault `saved` leaves the skeleton and is not shown as a failure.
  return (
    <div ref={ref} tabIndex={-1} data-panel className={shared.panel} onKeyDown={onKeyDown} {...focus}>
      <PanelBar
        place={place.length > 0 ? place : [t('tasks.single')]}
        onPlace={item && (() => go(item))}
        onClose={onClose}
      >
        {task && <TaskMenu key={taskId} task={task} />}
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
        <TaskDetails key={taskId} task={task} settled={settled} onOpen={onOpen} />
      )}
    </div>
  );
}

/** When the control that was used has gone with its task's old state, the focus stays in the panel. */
function usePanelFocus() {
  const panel = useRef<HTMLElement | null>(null);
  // Has no dependencies because any render may remove the focused control, upon which the browser
  // leaves the focus on the body.
  useLayoutEffect(() => {
    if (document.activeElement === document.body) panel.current?.focus();
  });
  return {
    onFocus: (event: FocusEvent<HTMLElement>) => {
      panel.current = event.currentTarget;
    },
    onBlur: ({ relatedTarget }: FocusEvent<HTMLElement>) => {
      // A null relatedTarget keeps the panel remembered, as when the focused control is removed. A
      // move to an element outside forgets it, so the focus is not pulled back from there.
      if (relatedTarget && !panel.current?.contains(relatedTarget)) panel.current = null;
    },
  };
}

interface TaskDetailsProps {
  readonly task: Task;
  readonly settled: boolean;
  readonly onOpen: (taskId: string) => void;
}

function TaskDetails({ task, settled, onOpen }: TaskDetailsProps) {
  const { t } = useTexts();
  const { desktop, readings } = useRuntime();
  const steps = useTaskSteps();
  const drafts = useDraftStore<UnsavedTexts>(`task-texts:${task.id}`);
  const changes = useKept(
    `task:${task.id}`,
    () => new TaskChanges(task.id, desktop.product, readings, drafts),
  );
  // Both are passed without their object, so they have to work unbound; get has to return the same
  // value until something changes, or React keeps rendering.
  const pending = useSyncExternalStore(changes.subscribe, changes.get);
  const editable = !useIsOffline() && may(task, 'edit');
  const texts = { task, changes, pending, editable };
  // The result can be edited only where execution is `user`; its own editable stands after the
  // spread so that it wins.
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
      <WaitsFor task={task} onOpen={onOpen} />
      <LongText {...texts} field="instructions" wanted={task.execution !== 'user'} />
      {task.execution !== 'user' && <AgentResources task={task} steps={steps} />}
      <LongText {...texts} field="description" wanted />
      <LongText {...texts} field="result" editable={editable && task.execution === 'user'} wanted />
      {settled && task.workflowId !== null && (
        <Handoff taskId={task.id} workflowId={task.workflowId} label={t('boards.timeline.handoff')} />
      )}
      {settled && <ChatTimeline taskId={task.id} />}
      {settled && <Comments taskId={task.id} />}
      <CommentField task={task} />
    </>
  );
}

const PLACEHOLDERS = {
  description: 'tasks.addDescription',
  instructions: 'tasks.addInstructions',
  result: 'tasks.addResult',
} as const;

interface LongTextProps extends Omit<ComponentProps<typeof EditableText>, 'field' | 'label' | 'longest'> {
  readonly field: keyof typeof PLACEHOLDERS;
  /** Offers to write one where there is none. */
  readonly wanted: boolean;
}

function LongText({ field, wanted, ...props }: LongTextProps) {
  const { t } = useTexts();
  const label = t(`tasks.${field}`);
  const { task, pending, editable } = props;
  // Holds the place where writing began until it ends. Without it, an unsaved text in pending
  // would move the editor of an empty field from panel to fold, where React mounts a new one and
  // the focus is lost.
  const [writtenIn, setWrittenIn] = useState<'fold' | 'panel' | null>(null);
  const place = writtenIn ?? (fieldOf(task, field) !== '' || pending[field] ? 'fold' : 'panel');
  const text = (
    <EditableText
      {...props}
      field={field}
      label={label}
      placeholder={t(PLACEHOLDERS[field])}
      longest={field === 'description' ? 32_768 : 131_072}
      onWriting={(writing) => setWrittenIn(writing ? place : null)}
    />
  );
  if (place === 'fold') return <Fold label={label}>{text}</Fold>;
  // Empty instructions of a task with execution `user` give place `panel` and wanted false, so
  // nothing shows; an empty description still shows its placeholder if it may be edited.
  return writtenIn || (editable && wanted) ? text : null;
}
