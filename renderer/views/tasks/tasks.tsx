/*
 * Shows the task view: a list in one of several scopes, with search, filters, a dialog for a new
 * task and a panel for the open one. Scope and narrowing live here and go down as props, so the
 * search field, filter menu, chips and list work on the same values. The open task is not state
 * here: it comes from the route, through the panel hook.
 */
import { Plus } from 'lucide-react';
import { useRef, useState } from 'react';
import { OfflineNotice } from '../../app/offline.tsx';
import { useNavigation } from '../../app/route.tsx';
import { useKeptState } from '../../data/kept.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { SearchField } from '../../parts/field.tsx';
import { ViewFrame } from '../../parts/frame.tsx';
import { Scopes } from '../../parts/scopes.tsx';
import { FilterChips, FilterMenu } from './filters.tsx';
import type { TaskListHandle } from './list.tsx';
import { NewTask } from './new-task.tsx';
import { ScopeList } from './scope-list.tsx';
import { EVERYTHING, SCOPES, canNarrow, type Scope } from './scopes.ts';
import css from './tasks.module.css';
import { useTaskPanel } from './use-task-panel.tsx';

export default function Tasks() {
  const { t } = useTexts();
  const { go } = useNavigation();
  const [scope, setScope] = useKeptState<Scope>('task-scope', () => 'open');
  // Outlives a change of scope. Where canNarrow is false the search and filter controls go, but
  // the value stays and still reaches the list.
  const [narrowing, setNarrowing] = useKeptState('task-filters', () => EVERYTHING);
  const [creating, setCreating] = useState(false);
  const list = useRef<TaskListHandle>(null);
  // The place has no task id, so closing the panel goes to the bare list and then focuses it
  // through this ref.
  const panel = useTaskPanel({ view: 'tasks' }, list);
  const scopes = SCOPES.map((value) => ({ value, label: t(`tasks.scopes.${value}`) }));
  const filters = { scope, narrowing, onChange: setNarrowing };
  // The scope is the list's key: a new scope mounts a new list, and no state inside it carries
  // over.
  return (
    <ViewFrame
      title={t('tasks.title')}
      beside={<Scopes label={t('tasks.scope')} value={scope} options={scopes} onChange={setScope} />}
      actions={
        <>
          {canNarrow(scope) && (
            <>
              <SearchField
                label={t('tasks.search')}
                maxLength={512}
                value={narrowing.search}
                onChange={(search) => setNarrowing({ ...narrowing, search })}
              />
              <FilterMenu {...filters} />
            </>
          )}
          <Button small aria-label={t('tasks.newTask')} onClick={() => setCreating(true)}>
            <Plus size={14} strokeWidth={2} aria-hidden="true" />
            <span className={css.words}>{t('tasks.newTask')}</span>
          </Button>
        </>
      }
      strip={
        <>
          <OfflineNotice />
          {canNarrow(scope) && <FilterChips {...filters} />}
        </>
      }
      detail={panel.panel}
    >
      <ScopeList
        key={scope}
        list={list}
        scope={scope}
        narrowing={narrowing}
        panel={panel}
        onClear={() => setNarrowing(EVERYTHING)}
        onNew={() => setCreating(true)}
      />
      {creating && (
        <NewTask onCreated={(taskId) => go({ view: 'tasks', taskId })} onClose={() => setCreating(false)} />
      )}
    </ViewFrame>
  );
}
