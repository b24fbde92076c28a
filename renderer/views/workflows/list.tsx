/*
 * Lists workflows page by page for one scope and the current project, with a task panel beside
 * them when a task is open. Rows are virtualized, so whatever must survive scrolling, such as the
 * active row and the set of unfolded ids, is held by the list and passed down. The list answers
 * the arrow keys for its rows, while a row reports clicks upwards. Unfolding a row mounts a part
 * that reads the workflow's flow and shows its tasks in drawing order.
 */
import { Archive, ArchiveRestore, ChevronRight, CircleCheck, Folder } from 'lucide-react';
import { useMemo, useState, type KeyboardEvent } from 'react';
import { Virtualizer } from 'virtua';
import { useCurrentProject } from '../../app/current-project.ts';
import { OfflineNotice } from '../../app/offline.tsx';
import { useIsOffline } from '../../data/context.tsx';
import { usePages, type PageSource } from '../../data/pages.ts';
import type { ValueOf } from '../../data/readings.ts';
import { useTexts } from '../../i18n/context.tsx';
import { IconButton, LinkButton } from '../../parts/button.tsx';
import { classes } from '../../parts/classes.ts';
import { ViewFrame } from '../../parts/frame.tsx';
import { People } from '../../parts/marks.tsx';
import { ReadOn } from '../../parts/read-on.tsx';
import shared from '../../parts/row.module.css';
import { Scopes } from '../../parts/scopes.tsx';
import { Empty, Failure, SkeletonRows } from '../../parts/states.tsx';
import { useVirtualFocus } from '../../parts/virtual-focus.ts';
import { boardFaultText } from '../boards/faults.ts';
import { TaskPanel } from '../tasks/panel.tsx';
import { ProjectPlace } from '../projects/place.tsx';
import { stepsInOrder } from './flow.ts';
import css from './list.module.css';
import { StartFromTemplate } from './start.tsx';
import { StepList } from './step-list.tsx';
import { useFlow } from './use-flow.ts';
import { useWorkflowEnding } from './workflow-menu.tsx';

/**
 * The order here is the order of the choices on screen. Each value also goes out as the lifecycle
 * of the request and forms part of text keys, so a new scope needs its texts too.
 */
const SCOPES = ['active', 'viewer', 'completed', 'archived'] as const;
export type Scope = (typeof SCOPES)[number];
type Listed = ValueOf<'workflows.list'>['items'][number];

const WORKFLOWS: PageSource<
  'workflows.list',
  { readonly lifecycle: Scope; readonly projectId: string | null },
  Listed
> = {
  name: 'workflows.list',
  // Without a project the projectId key is left out of the request instead of being sent as null.
  request: ({ lifecycle, projectId }, cursor) => ({
    lifecycle,
    page: { cursor, limit: 50 },
    ...(projectId !== null && { projectId }),
  }),
  read: (page) => page,
  idOf: ({ id }) => id,
};

interface WorkflowListProps {
  readonly scope: Scope;
  readonly onScope: (scope: Scope) => void;
  /**
   * Undefined closes the panel; a task id opens it beside the list.
   */
  readonly openTaskId: string | undefined;
  readonly onOpen: (workflowId: string) => void;
  /**
   * Called with null when the panel closes, and with a task id from an unfolded row or from within
   * the panel.
   */
  readonly onTask: (taskId: string | null) => void;
}

export function WorkflowList({ scope, onScope, openTaskId, onOpen, onTask }: WorkflowListProps) {
  const { t } = useTexts();
  const { project } = useCurrentProject();
  const { items, more, first, fault, readMore, reload } = usePages(WORKFLOWS, {
    lifecycle: scope,
    projectId: project?.id ?? null,
  });
  const scopes = SCOPES.map((value) => ({ value, label: t(`workflows.scopes.${value}`) }));
  // Memoized so that useVirtualFocus gets the same array until the items change.
  const ids = useMemo(() => items.map(({ id }) => id), [items]);
  const { list, virtual, active, focusAt, onFocus } = useVirtualFocus(ids);
  // Kept here and not in the rows, because a row scrolled out of view is unmounted and would
  // forget that it was open.
  const [unfolded, setUnfolded] = useState<ReadonlySet<string>>(new Set());
  const fold = (id: string, open: boolean) => {
    // A copy, since React skips the render when it is given the same set again.
    const next = new Set(unfolded);
    if (open) next.add(id);
    else next.delete(id);
    setUnfolded(next);
  };

  // Only the button that opens a workflow carries data-row. Keys pressed on the fold button, or on
  // a task inside an unfolded row, therefore do nothing here.
  const onKeyDown = (event: KeyboardEvent) => {
    const target = event.target as HTMLElement;
    if (!target.matches('[data-row]') || event.ctrlKey || event.metaKey || event.altKey) return;
    const id = ids[active];
    // Right unfolds and left folds the active row. Unlike the fold button this does not toggle, so
    // repeating the key changes nothing more.
    if (id !== undefined && (event.key === 'ArrowRight' || event.key === 'ArrowLeft')) {
      event.preventDefault();
      fold(id, event.key === 'ArrowRight');
      return;
    }
    // Keys without an entry give undefined and pass through. The place is not limited here:
    // ArrowUp on the first row asks for -1 and End asks for Infinity, so focusAt receives values
    // outside the list.
    const place = { ArrowDown: active + 1, ArrowUp: active - 1, Home: 0, End: Infinity }[event.key];
    if (place === undefined) return;
    event.preventDefault();
    focusAt(place);
  };

  // A fault replaces the list only while the first page is outstanding; when a later page fails,
  // the rows stay and the notice appears below them. The active row is kept mounted even out of
  // view, because unmounting it would drop the keyboard focus. Only the empty active scope offers
  // to start a workflow, since new ones would not belong in the others.
  return (
    <ViewFrame
      title={t('workflows.title')}
      beside={
        <>
          {project && <ProjectPlace project={project} />}
          <Scopes label={t('workflows.scope')} value={scope} options={scopes} onChange={onScope} />
        </>
      }
      actions={<StartFromTemplate />}
      strip={<OfflineNotice />}
      detail={
        openTaskId !== undefined && (
          <TaskPanel taskId={openTaskId} onOpen={onTask} onClose={() => onTask(null)} />
        )
      }
    >
      {first && fault ? (
        <Failure title={t('workflows.listFailed')} text={boardFaultText(t, fault)} onRetry={reload} />
      ) : first ? (
        <SkeletonRows count={8} />
      ) : items.length === 0 ? (
        <Empty
          title={t(`workflows.empty.${scope}`)}
          {...(scope === 'active' && {
            text: t('workflows.emptyText'),
            action: <StartFromTemplate filled />,
          })}
        />
      ) : (
        <div
          ref={list}
          role="group"
          aria-label={t('workflows.title')}
          className={css.list}
          onFocus={onFocus}
          onKeyDown={onKeyDown}
        >
          <Virtualizer ref={virtual} as="ul" item="li" itemSize={48} keepMounted={[active]} data={items}>
            {(workflow, index) => (
              <div key={workflow.id} data-key={workflow.id}>
                <WorkflowRow
                  workflow={workflow}
                  tabIndex={index === active ? 0 : -1}
                  unfolded={unfolded.has(workflow.id)}
                  onFold={(open) => fold(workflow.id, open)}
                  onOpen={() => onOpen(workflow.id)}
                />
                {unfolded.has(workflow.id) && <UnfoldedTasks workflowId={workflow.id} onTask={onTask} />}
              </div>
            )}
          </Virtualizer>
          {more && <ReadOn failed={fault !== null} text={t('workflows.moreFailed')} onMore={readMore} />}
        </div>
      )}
    </ViewFrame>
  );
}

interface WorkflowRowProps {
  readonly workflow: Listed;
  readonly tabIndex: number;
  readonly unfolded: boolean;
  readonly onFold: (open: boolean) => void;
  readonly onOpen: () => void;
}

/**
 * The fold button and the opening button share the row's tabIndex, so the active row has two tab
 * stops and the other rows have none.
 */
function WorkflowRow({ workflow, tabIndex, unfolded, onFold, onOpen }: WorkflowRowProps) {
  const { t } = useTexts();
  // The bar's max is raised to at least 1, because a progress element needs a max above zero. A
  // workflow without tasks thus shows an empty bar, while the text still gives the real total of
  // 0.
  const { title, itemTitle, totalTaskCount: total, finalTaskCount: done } = workflow;
  const { collaborators, collaboratorCount, unifiedWorkspace } = workflow;
  // The item's title goes first where there is one; the workflow's own title then follows in small
  // print, unless both are the same.
  const name = itemTitle ?? title;
  return (
    <div className={css.row}>
      <IconButton
        small
        tabIndex={tabIndex}
        className={css.fold}
        aria-expanded={unfolded}
        label={t(unfolded ? 'workflows.foldTasks' : 'workflows.showTasks')}
        onClick={() => onFold(!unfolded)}
      >
        <ChevronRight
          size={14}
          strokeWidth={1.75}
          aria-hidden="true"
          className={classes(css.chevron, unfolded && css.turned)}
        />
      </IconButton>
      <button
        type="button"
        data-row
        tabIndex={tabIndex}
        className={classes(shared.opener, css.main)}
        title={name}
        onClick={onOpen}
      >
        <span>{name}</span>
        {itemTitle !== undefined && itemTitle !== title && <small>{title}</small>}
      </button>
      <RowSteps workflow={workflow} />
      {unifiedWorkspace && (
        <span className={css.folder} title={unifiedWorkspace.label}>
          <Folder size={14} strokeWidth={1.75} aria-hidden="true" />
          <span>{unifiedWorkspace.label}</span>
        </span>
      )}
      <span className={css.progress}>
        <progress max={Math.max(total, 1)} value={done} aria-hidden="true" />
        {t('workflows.progress', { done, total })}
      </span>
      <span className={css.people}>
        <People people={collaborators} count={collaboratorCount} />
      </span>
    </div>
  );
}

/** At most two steps, which take the place of the facts while the mouse is over the row. */
function RowSteps({ workflow }: { readonly workflow: Listed }) {
  const { t } = useTexts();
  const offline = useIsOffline();
  const end = useWorkflowEnding();
  // Filtering the fixed list, not allowedActions, settles the order. If all three were allowed,
  // complete and archive would show and restore would be cut by the slice. The buttons are out of
  // the tab order.
  const steps = (['complete', 'archive', 'restore'] as const).filter((step) =>
    workflow.allowedActions.includes(step),
  );
  const icons = { complete: CircleCheck, archive: Archive, restore: ArchiveRestore };
  return (
    <span className={css.steps}>
      {steps.slice(0, 2).map((step) => {
        const Icon = icons[step];
        return (
          <IconButton
            icon={Icon}
            key={step}
            small
            tabIndex={-1}
            off={offline}
            label={t(`workflows.${step}`)}
            onClick={() => void end(step, workflow)}
          />
        );
      })}
    </span>
  );
}

interface UnfoldedTasksProps {
  readonly workflowId: string;
  readonly onTask: (taskId: string) => void;
}

/**
 * Mounted only while its row is unfolded, so the flow of a folded workflow is not asked for from
 * here.
 */
function UnfoldedTasks({ workflowId, onTask }: UnfoldedTasksProps) {
  const { t } = useTexts();
  const { running, fault, reload } = useFlow(workflowId);
  // Stays without a value until the flow is there, which shows the loading or failure note. An
  // empty array is a real answer and gets the note that there are no tasks. Once steps exist, a
  // fault no longer hides them.
  const steps = useMemo(() => running && stepsInOrder(running).map(({ step }) => step), [running]);
  return (
    <div className={css.tasks}>
      {steps ? (
        steps.length > 0 ? (
          <StepList steps={steps} onOpen={onTask} />
        ) : (
          <p className={css.note}>{t('workflows.noTasks')}</p>
        )
      ) : (
        <p className={css.note}>
          {fault ? (
            <>
              {t('workflows.tasksFailed')} <LinkButton onClick={reload}>{t('common.retry')}</LinkButton>
            </>
          ) : (
            t('common.loading')
          )}
        </p>
      )}
    </div>
  );
}
