import { useRef, useState, type RefObject } from 'react';
import { useNavigation, type Route } from '../../app/route.tsx';
import type { TaskListHandle } from './list.tsx';
import { TaskPanel } from './panel.tsx';
import type { Task } from './task.ts';

/**
 * The panel of a task beside its list. While one walks through the list the focus stays there; Enter on the open task
 * goes into the panel, and closing it leads back to the row.
 */
export function useTaskPanel(place: Route, list: RefObject<TaskListHandle | null>) {
  const { route, go } = useNavigation();
  const [known, setKnown] = useState<Task>();
  const element = useRef<HTMLDivElement>(null);
  const openId = route.taskId;
  const enter = () => element.current?.focus();
  const open = (task: Task) => {
    setKnown(task);
    go({ ...place, taskId: task.id });
    // There it lies over the list.
    if (matchMedia('(width < 700px)').matches) requestAnimationFrame(enter);
  };
  const close = () => {
    go(place);
    requestAnimationFrame(() => list.current?.focus());
  };
  const panel = openId !== undefined && (
    <TaskPanel
      ref={element}
      taskId={openId}
      known={known?.id === openId ? known : undefined}
      onOpen={(taskId) => go({ ...place, taskId })}
      onClose={close}
    />
  );
  return { openId, open, enter, close, panel };
}
