/*
 * Flattens the groups into one sequence of lines and draws those near the view. A line's index in
 * that sequence ties the parts together: the key handling names the active line by it, the
 * Virtualizer hands it to each line, and comparing the two gives one line tabIndex 0 and the
 * others -1. Opening, spreading and reading on are left to callbacks, so the list changes when the
 * caller passes other groups or another openId.
 */
import { ChevronRight } from 'lucide-react';
import { useImperativeHandle, useMemo, type KeyboardEvent, type ReactNode, type Ref } from 'react';
import { Virtualizer } from 'virtua';
import { useTexts } from '../../i18n/context.tsx';
import { classes } from '../../parts/classes.ts';
import { ReadOn } from '../../parts/read-on.tsx';
import { itemsOf, standsForSeveral, type TaskGroup } from './list-items.ts';
import css from './list.module.css';
import { TaskRow } from './row.tsx';
import type { Task } from './task.ts';
import { useListKeys } from './use-list-keys.ts';

interface TaskListProps {
  readonly label: string;
  readonly groups: readonly TaskGroup[];
  /** The task whose panel is open; moving through the list then changes the panel too. */
  readonly openId: string | undefined;
  readonly onOpen: (task: Task) => void;
  /** Enter on the task that is open already. */
  readonly onEnter: () => void;
  readonly onEscape: () => void;
  /** Answers in the row itself. */
  readonly action?: (task: Task) => ReactNode;
  /** Takes the place of the facts while the mouse is over the row. */
  readonly quick?: (task: Task) => ReactNode;
  readonly ref: Ref<TaskListHandle>;
}

export interface TaskListHandle {
  /** Back to the row that was used last. */
  readonly focus: () => void;
}

/** Tasks in groups, of which only those in sight are drawn. */
export function TaskList({
  label,
  groups,
  openId,
  onOpen,
  onEnter,
  onEscape,
  action,
  quick,
  ref,
}: TaskListProps) {
  const { t } = useTexts();
  // Rebuilt only for a new groups array; a group that is changed in place goes unnoticed.
  const items = useMemo(() => groups.flatMap(itemsOf), [groups]);
  const { list, virtual, active, needed, restoreFocus, handlers } = useListKeys({
    items,
    isFirst: (item) => item.kind === 'task' && item.task.id === openId,
    onMove: (item) => {
      // With no task open, moving only moves. Heads and other items leave the panel as it is.
      if (openId !== undefined && item.kind === 'task') onOpen(item.task);
    },
  });
  useImperativeHandle(ref, () => ({ focus: restoreFocus }));
  const onKeyDown = (event: KeyboardEvent) => {
    // With a panel open, Escape goes to the caller and not to the list's own keys; with none, it
    // is passed on like other keys.
    if (event.key !== 'Escape' || openId === undefined) {
      handlers.onKeyDown(event);
      return;
    }
    event.preventDefault();
    onEscape();
  };
  // The onKeyDown from above has to follow the spread handlers, which hold one too: the later prop
  // wins.
  return (
    <div ref={list} className={css.list} role="group" aria-label={label} {...handlers} onKeyDown={onKeyDown}>
      <Virtualizer ref={virtual} as="ul" item="li" data={items} keepMounted={needed}>
        {(item, index) => (
          <div key={item.key} data-key={item.key}>
            {item.kind === 'task' ? (
              <TaskRow
                task={item.task}
                equal={item.group.equal?.get(item.task.id)}
                person={item.group.person?.(item.task)}
                open={item.task.id === openId}
                tabIndex={index === active ? 0 : -1}
                action={action?.(item.task)}
                quick={quick && (() => quick(item.task))}
                onOpen={() => {
                  // A row with an equal count of 3 is spread and does not open, even if no
                  // onSpread is given; a count of 1 or none lets it open.
                  if (standsForSeveral(item)) item.group.onSpread?.(item.task);
                  else if (item.task.id === openId) onEnter();
                  else onOpen(item.task);
                }}
              />
            ) : item.kind === 'other' ? (
              item.other.show(index === active ? 0 : -1)
            ) : item.kind === 'head' ? (
              <GroupHead group={item.group} tabIndex={index === active ? 0 : -1} />
            ) : (
              <ReadOn
                failed={item.group.more === 'failed'}
                text={t('tasks.moreFailed')}
                onMore={() => item.group.onMore?.()}
              />
            )}
          </div>
        )}
      </Virtualizer>
    </div>
  );
}

function GroupHead({ group, tabIndex }: { readonly group: TaskGroup; readonly tabIndex: number }) {
  const { numbers } = useTexts();
  const { label, tasks, others = [], more, folded, onFold } = group;
  // Counts entries, not the equal tasks behind them: 3 tasks and 2 others give 5, or 5+ while
  // `more` is set. A folded group keeps its count, which does not come from the drawn lines.
  const count = tasks.length + others.length;
  const words = (
    <>
      {label}
      {count > 0 && (
        <span className={css.count}>
          {numbers.format(count)}
          {more && '+'}
        </span>
      )}
    </>
  );
  // Only with onFold is there a button to focus, the same condition by which isStop lets the arrow
  // keys stop at a head.
  return (
    <h2 className={css.head}>
      {onFold ? (
        <button
          type="button"
          data-row
          tabIndex={tabIndex}
          aria-expanded={!folded}
          className={css.fold}
          onClick={onFold}
        >
          {words}
          <ChevronRight
            size={14}
            strokeWidth={1.75}
            aria-hidden="true"
            className={classes(css.chevron, !folded && css.turned)}
          />
        </button>
      ) : (
        words
      )}
    </h2>
  );
}
