/*
 * Reads the open tasks of one project in sections, turns them into groups and hands these to the
 * task list. Whether the finished ones are folded goes into both the queries and the groups, so
 * unfolding changes what is read as well as what is shown. Quick steps bring a question of their
 * own, rendered beside the list.
 */
import { ListChecks } from 'lucide-react';
import { useState, type ComponentProps, type RefObject } from 'react';
import { useNow } from '../../data/now.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Empty, Failure, SkeletonRows } from '../../parts/states.tsx';
import { localDay } from '../../rules/days.ts';
import { faultText } from '../tasks/faults.ts';
import { TaskList, type TaskListHandle } from '../tasks/list.tsx';
import { useQuickSteps } from '../tasks/quick-steps.tsx';
import { EVERYTHING, sectionQueries, taskGroups } from '../tasks/scopes.ts';
import { useTaskSections } from '../tasks/sections.ts';

interface ProjectTasksProps extends Pick<
  ComponentProps<typeof TaskList>,
  'openId' | 'onOpen' | 'onEnter' | 'onEscape'
> {
  readonly projectId: string;
  readonly list: RefObject<TaskListHandle | null>;
}

/** The open tasks of one project, in the groups of all tasks. */
export function ProjectTasks({ projectId, list, ...handlers }: ProjectTasksProps) {
  const { t } = useTexts();
  const { quick, question } = useQuickSteps(handlers.onOpen);
  const today = localDay(useNow());
  const [doneFolded, setDoneFolded] = useState(true);
  const queries = sectionQueries('open', EVERYTHING, today, doneFolded);
  // projectId is spread in last, so each section is bound to this project whatever its query
  // holds.
  const { sections, states, reload } = useTaskSections(
    queries.map(({ id, query }) => ({ id, query: { ...query, projectId } })),
  );
  const groups = taskGroups('open', states, {
    label: (group) => t(`tasks.groups.${group}`),
    // After a failure everything is read again; otherwise only the next page of this one section.
    onMore: (id, failed) => (failed ? reload() : sections.readMore(id)),
    doneFolded,
    onFoldDone: () => setDoneFolded(!doneFolded),
  });
  // With the finished tasks unfolded the list stays even without tasks, so that they can be folded
  // again. A section that has more to read does not count as empty either.
  const isEmpty = doneFolded && states.every(({ tasks, more }) => tasks.length === 0 && !more);
  // The fault 'saved' is passed over, so it never replaces the list with a failure.
  const fault = states.find((state) => state.fault && state.fault !== 'saved')?.fault;
  if (isEmpty && fault && fault !== 'saved') {
    return <Failure title={t('tasks.listFailed')} text={faultText(t, fault)} onRetry={reload} />;
  }
  // Comes after the fault and before the empty text, so that a project does not look empty while a
  // section is still loading.
  if (isEmpty && states.some(({ loading }) => loading)) return <SkeletonRows count={8} />;
  if (isEmpty) return <Empty small icon={ListChecks} title={t('tasks.empty.open')} />;
  return (
    <>
      <TaskList ref={list} label={t('projects.part.tasks')} groups={groups} quick={quick} {...handlers} />
      {question}
    </>
  );
}
