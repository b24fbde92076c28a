/*
 * Draws the tasks of one scope, or a failure, a skeleton or an empty notice in their place. The
 * narrowing passes through a short delay into section queries, and the states that come back are
 * turned into groups for the list. The same states decide which early return applies, and their
 * order matters: a fault goes before loading, and loading before any claim that there is nothing.
 */
import { useState, type RefObject } from 'react';
import { useDelayed } from '../../data/delayed.ts';
import { useNow } from '../../data/now.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { Empty, Failure, SkeletonRows } from '../../parts/states.tsx';
import { localDay } from '../../rules/days.ts';
import { faultText } from './faults.ts';
import { TaskList, type TaskListHandle } from './list.tsx';
import { isNarrowed, sectionQueries, taskGroups, type Narrowing, type Scope } from './scopes.ts';
import { useQuickSteps } from './quick-steps.tsx';
import { useTaskSections } from './sections.ts';
import type { useTaskPanel } from './use-task-panel.tsx';

interface ScopeListProps {
  readonly scope: Scope;
  readonly narrowing: Narrowing;
  readonly list: RefObject<TaskListHandle | null>;
  readonly panel: ReturnType<typeof useTaskPanel>;
  readonly onClear: () => void;
  readonly onNew: () => void;
}

export function ScopeList({ scope, narrowing, list, panel, onClear, onNew }: ScopeListProps) {
  const { t } = useTexts();
  const { quick, question } = useQuickSteps(panel.open);
  const today = localDay(useNow());
  // Searching has a fold of its own that starts open, so that folding the done tasks there leaves
  // the usual list as it was.
  const [folded, setFolded] = useState({ usual: true, search: false });
  // Queries, grouping and the choice of fold below all go by this delayed value, so that they
  // change together.
  const asked = useDelayed(narrowing, 120);
  // What somebody looks for may be done already. Completed tasks cannot be filtered by template.
  const isSearch = scope === 'open' && asked.search.trim() !== '' && asked.template === null;
  const doneFolded = isSearch ? folded.search : folded.usual;
  const { sections, states, reload } = useTaskSections(sectionQueries(scope, asked, today, doneFolded));
  const groups = taskGroups(scope, states, {
    label: (group) => t(`tasks.groups.${group}`),
    // After a fault the sections are read again; otherwise the one section reads its next page.
    onMore: (id, failed) => (failed ? reload() : sections.readMore(id)),
    doneFolded,
    onFoldDone: () => setFolded({ ...folded, [isSearch ? 'search' : 'usual']: !doneFolded }),
  }).filter(({ id }) => id !== 'done' || asked.template === null);

  // Outside a search, done tasks do not keep the open list from counting as empty.
  const counted = states.filter(({ id }) => isSearch || scope !== 'open' || id !== 'completed');
  // The last test asks whether the fold is as it started. Somebody who folds the only hits of a
  // search drops their query, and without this test the list would vanish together with the header
  // that unfolds them.
  const isEmpty = counted.every(({ tasks, more }) => tasks.length === 0 && !more) && doneFolded === !isSearch;
  const fault = counted.find((state) => state.fault && state.fault !== 'saved')?.fault;
  // A fault takes the whole place only while there are no tasks to show.
  if (isEmpty && fault && fault !== 'saved') {
    return <Failure title={t('tasks.listFailed')} text={faultText(t, fault)} onRetry={reload} />;
  }
  if (isEmpty && counted.some(({ loading }) => loading)) return <SkeletonRows count={12} />;
  if (isEmpty && isNarrowed(narrowing)) {
    return (
      <Empty
        small
        title={t('tasks.nothingMatches')}
        action={<Button onClick={onClear}>{t('tasks.clear')}</Button>}
      />
    );
  }
  if (isEmpty) {
    return (
      <Empty
        title={t(`tasks.empty.${scope}`)}
        action={
          scope === 'open' && (
            <Button look="filled" onClick={onNew}>
              {t('tasks.newTask')}
            </Button>
          )
        }
      />
    );
  }
  return (
    <>
      <TaskList
        ref={list}
        label={t('tasks.title')}
        groups={groups}
        openId={panel.openId}
        onOpen={panel.open}
        onEnter={panel.enter}
        onEscape={panel.close}
        quick={quick}
      />
      {question}
    </>
  );
}
