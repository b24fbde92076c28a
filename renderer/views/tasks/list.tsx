import { ChevronRight } from 'lucide-react';
import {
  useCallback,
  useImperativeHandle,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  type KeyboardEvent,
  type ReactNode,
  type Ref,
} from 'react';
import { flushSync } from 'react-dom';
import { Virtualizer, type VirtualizerHandle } from 'virtua';
import { useTexts } from '../../i18n/context.tsx';
import { LinkButton } from '../../parts/button.tsx';
import { classes } from '../../parts/classes.ts';
import css from './list.module.css';
import { TaskRow } from './row.tsx';
import type { Task } from './task.ts';

export interface TaskGroup {
  readonly id: string;
  /** A group without a name is the only one. */
  readonly label?: string;
  readonly tasks: readonly Task[];
  /** There are further tasks, which are read when the end of the group shows. */
  readonly more?: 'waiting' | 'failed' | null;
  readonly onMore?: () => void;
  /** Only a group that can be folded says whether it is. */
  readonly folded?: boolean;
  readonly onFold?: () => void;
}

type Item = { readonly key: string; readonly group: TaskGroup } & (
  | { readonly kind: 'head' | 'more' }
  | { readonly kind: 'task'; readonly task: Task }
);

interface TaskListProps {
  readonly label: string;
  readonly groups: readonly TaskGroup[];
  /** The task whose panel is open; moving through the list then changes the panel too. */
  readonly openId: string | undefined;
  readonly onOpen: (task: Task) => void;
  /** Enter on the task that is open already. */
  readonly onEnter?: () => void;
  readonly onEscape?: () => void;
  readonly action?: (task: Task) => ReactNode;
  readonly ref?: Ref<TaskListHandle>;
}

export interface TaskListHandle {
  /** Back to the row that was used last. */
  readonly focus: () => void;
}

const PAGE = 10;

/** Tasks in groups, of which only those in sight are drawn. One stop for the Tab key; arrow keys move inside. */
export function TaskList({ label, groups, openId, onOpen, onEnter, onEscape, action, ref }: TaskListProps) {
  const items = useMemo(() => groups.flatMap(itemsOf), [groups]);
  const stops = useMemo(() => items.flatMap((item, index) => (isStop(item) ? index : [])), [items]);
  const [chosen, setChosen] = useState<string | null>(null);
  const virtual = useRef<VirtualizerHandle>(null);
  const list = useRef<HTMLDivElement>(null);
  /** Where the focus was last, to find the next row when that one has gone. */
  const focus = useRef<{ readonly key: string; readonly stop: number } | null>(null);

  const indexOf = (test: (item: Item) => boolean) => {
    const index = items.findIndex(test);
    return index < 0 ? null : index;
  };
  const active =
    indexOf(({ key }) => key === chosen) ??
    indexOf((item) => item.kind === 'task' && item.task.id === openId) ??
    stops[0] ??
    0;

  const moveTo = useCallback(
    (stop: number, opens = openId !== undefined) => {
      const index = stops[Math.max(0, Math.min(stop, stops.length - 1))];
      const item = index === undefined ? undefined : items[index];
      if (index === undefined || !item) return;
      // The row has to be there before it can take the focus.
      flushSync(() => setChosen(item.key));
      virtual.current?.scrollToIndex(index, { align: 'nearest' });
      list.current?.querySelector<HTMLElement>(`[data-key="${CSS.escape(item.key)}"] [data-row]`)?.focus({
        preventScroll: true,
      });
      if (opens && item.kind === 'task') onOpen(item.task);
    },
    [items, stops, openId, onOpen],
  );

  useImperativeHandle(ref, () => ({ focus: () => moveTo(stops.indexOf(active), false) }), [
    moveTo,
    stops,
    active,
  ]);

  useLayoutEffect(() => {
    const last = focus.current;
    if (!last || items.some(({ key }) => key === last.key)) return;
    focus.current = null;
    // A layout effect may not render at once.
    if (document.activeElement === document.body) queueMicrotask(() => moveTo(last.stop));
  }, [items, moveTo]);

  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key === 'Escape' && openId !== undefined && onEscape) {
      event.preventDefault();
      onEscape();
      return;
    }
    const current = stops.indexOf(active);
    const target = {
      ArrowDown: current + 1,
      ArrowUp: current - 1,
      PageDown: current + PAGE,
      PageUp: current - PAGE,
      Home: 0,
      End: stops.length - 1,
    }[event.key];
    if (target === undefined || event.ctrlKey || event.metaKey || event.altKey) return;
    event.preventDefault();
    moveTo(target);
  };

  return (
    <div
      ref={list}
      className={css.list}
      role="group"
      aria-label={label}
      onKeyDown={onKeyDown}
      onFocus={({ target }) => {
        const key = target.closest<HTMLElement>('[data-key]')?.dataset['key'];
        const index = items.findIndex((item) => item.key === key);
        if (key === undefined || index < 0) return;
        focus.current = { key, stop: stops.indexOf(index) };
        setChosen(key);
      }}
      onBlur={({ relatedTarget }) => {
        if (relatedTarget && !list.current?.contains(relatedTarget)) focus.current = null;
      }}
    >
      <Virtualizer ref={virtual} as="ul" item="li" data={items} keepMounted={[active]}>
        {(item, index) => (
          <div key={item.key} data-key={item.key}>
            {item.kind === 'task' ? (
              <TaskRow
                task={item.task}
                open={item.task.id === openId}
                tabIndex={index === active ? 0 : -1}
                action={action?.(item.task)}
                onOpen={() => (item.task.id === openId && onEnter ? onEnter() : onOpen(item.task))}
              />
            ) : item.kind === 'head' ? (
              <GroupHead group={item.group} tabIndex={index === active ? 0 : -1} />
            ) : (
              <More group={item.group} />
            )}
          </div>
        )}
      </Virtualizer>
    </div>
  );
}

function itemsOf(group: TaskGroup): readonly Item[] {
  const { id, label, tasks, more, folded } = group;
  const head: readonly Item[] = label === undefined ? [] : [{ key: `head:${id}`, kind: 'head', group }];
  if (folded) return head;
  return [
    ...head,
    ...tasks.map((task): Item => ({ key: `${id}:${task.id}`, kind: 'task', group, task })),
    ...(more ? [{ key: `more:${id}`, kind: 'more', group } as const] : []),
  ];
}

function isStop({ kind, group }: Item): boolean {
  return kind === 'task' || (kind === 'head' && group.onFold !== undefined);
}

function GroupHead({ group, tabIndex }: { readonly group: TaskGroup; readonly tabIndex: number }) {
  const { numbers } = useTexts();
  const { label, tasks, more, folded, onFold } = group;
  const words = (
    <>
      {label}
      {tasks.length > 0 && (
        <span className={css.count}>
          {numbers.format(tasks.length)}
          {more && '+'}
        </span>
      )}
    </>
  );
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

/** Reads on as soon as it comes into sight. */
function More({ group }: { readonly group: TaskGroup }) {
  const { t } = useTexts();
  const { more, onMore } = group;
  const seen = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const element = seen.current;
    if (!element || more !== 'waiting') return undefined;
    const observer = new IntersectionObserver((entries) => {
      if (entries.some(({ isIntersecting }) => isIntersecting)) onMore?.();
    });
    observer.observe(element);
    return () => observer.disconnect();
  }, [more, onMore]);
  return (
    <div ref={seen} className={css.more}>
      {more === 'failed' ? (
        <>
          {t('tasks.moreFailed')} <LinkButton onClick={onMore}>{t('common.retry')}</LinkButton>
        </>
      ) : (
        t('common.loading')
      )}
    </div>
  );
}
