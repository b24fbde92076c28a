import { useId, useState, type ReactNode, type Ref } from 'react';
import { useNavigation } from '../../app/route.tsx';
import { useNow } from '../../data/now.ts';
import { useTexts } from '../../i18n/context.tsx';
import { classes } from '../../parts/classes.ts';
import { PersonMark, type PersonMarkProps } from '../../parts/marks.tsx';
import shared from '../../parts/row.module.css';
import { PriorityIcon, StatusIcon } from '../../parts/status.tsx';
import { dayText, localDay } from '../../rules/days.ts';
import { shownStatus, withoutItem } from '../../rules/tasks.ts';
import css from './row.module.css';
import { isOverdue, statusGroup, type Task } from './task.ts';
import { placeNames, useTaskProject } from './use-project.ts';

interface TaskRowProps {
  readonly task: Task;
  readonly open?: boolean;
  /** How many equal steps of other items the row stands for as well. */
  readonly equal?: number | undefined;
  /** Whom the row is about, if not its owner. */
  readonly person?: PersonMarkProps['person'] | null | undefined;
  /** Stands in the row and answers there; the rest of the row opens the task. */
  readonly action?: ReactNode;
  /** Takes the place of the facts while the mouse is over the row; the panel has the same for the keyboard. */
  readonly quick?: (() => ReactNode) | undefined;
  /** Keeps a column for the action, so that all rows line up. */
  readonly roomy?: boolean;
  readonly tabIndex?: number;
  readonly ref?: Ref<HTMLButtonElement>;
  readonly onOpen: () => void;
}

export function TaskRow({
  task,
  open = false,
  equal = 1,
  person,
  action,
  quick,
  roomy = false,
  tabIndex,
  ref,
  onOpen,
}: TaskRowProps) {
  const { t, numbers } = useTexts();
  const id = useId();
  const workflow = `${id}workflow`;
  const due = `${id}due`;
  const group = statusGroup(task);
  const shown = shownStatus(task.status, group, task.skippedAt);
  const project = useTaskProject(task);
  // A project's own page need not repeat its name in every row.
  const isOwnPage = useNavigation().route.projectId === project?.id;
  const title = equal > 1 ? withoutItem(task.title, task.workflowTitle ?? '') : task.title;
  const place = placeNames(
    person?.name,
    isOwnPage ? null : project?.name,
    equal > 1 ? null : task.workflowTitle,
  ).join(' · ');
  const [hovered, setHovered] = useState(false);
  const steps = hovered && quick?.();
  return (
    <div
      onPointerEnter={() => setHovered(true)}
      onPointerLeave={() => setHovered(false)}
      className={classes(
        steps && css.quick,
        css.row,
        open && css.open,
        roomy && css.roomy,
        group === 'agent_working' && shared.worked,
        group === 'done' && css.done,
      )}
    >
      <button
        type="button"
        ref={ref}
        tabIndex={tabIndex}
        data-row
        aria-current={open || undefined}
        aria-expanded={equal > 1 ? false : undefined}
        aria-describedby={`${workflow} ${due}`}
        className={classes(shared.opener, css.main)}
        onClick={onOpen}
      >
        <span className={css.icon}>
          <StatusIcon status={shown.status} label={t(shown.label)} />
        </span>
        <span className={css.title} title={title}>
          {title}
        </span>
        {equal > 1 && <span className={css.equal}>× {numbers.format(equal)}</span>}
      </button>
      <span id={workflow} className={css.workflow} title={place}>
        {place}
      </span>
      {(action || steps || roomy) && <span className={css.action}>{steps || action}</span>}
      <span className={css.priority}>
        <PriorityIcon priority={task.priority} label={t(`tasks.priorities.${task.priority}`)} />
      </span>
      <DueDate id={due} task={task} />
      <PersonMark person={person ?? task.owner} />
    </div>
  );
}

interface OtherRowProps {
  readonly icon: ReactNode;
  readonly title: string;
  readonly place: string;
  readonly action?: ReactNode;
  /** Stands where a task has its owner. */
  readonly end: ReactNode;
  readonly tabIndex: number;
  /** Without it the keys stop at the row's own `data-row`. */
  readonly onOpen?: () => void;
}

/** What stands between tasks and is none. */
export function OtherRow({ icon, title, place, action, end, tabIndex, onOpen }: OtherRowProps) {
  const words = (
    <>
      <span className={css.icon}>{icon}</span>
      <span className={css.title} title={title}>
        {title}
      </span>
    </>
  );
  return (
    <div className={css.row}>
      {onOpen ? (
        <button
          type="button"
          data-row
          tabIndex={tabIndex}
          className={classes(shared.opener, css.main)}
          onClick={onOpen}
        >
          {words}
        </button>
      ) : (
        <div className={css.main}>{words}</div>
      )}
      <span className={css.workflow} title={place}>
        {place}
      </span>
      {action && <span className={css.action}>{action}</span>}
      {/* Keeps the columns of a task. */}
      <span className={css.priority} />
      <span className={css.due} />
      {end}
    </div>
  );
}

function DueDate({ id, task }: { readonly id: string; readonly task: Task }) {
  const texts = useTexts();
  const now = useNow();
  const late = isOverdue(task, localDay(now));
  return (
    <span id={id} className={classes(css.due, late && css.late)}>
      {task.dueOn && dayText(task.dueOn, now, texts)}
    </span>
  );
}
