/*
 * Shows the current project's workflows with their stages and the tasks and automations that feed
 * them, plus a side panel for details. One reading supplies the whole map. What the panel shows
 * comes from two places: an open item or task lives in the route, an open stage in local state,
 * and the route wins. Closing goes back one level at a time, from task to item to stage. Managers
 * can also open the dialog that chooses the workflows, both from the header and from the empty
 * map.
 */
import { Hand, Pencil, Repeat, Waypoints } from 'lucide-react';
import { useState } from 'react';
import type { BuildOverview, BuildWorkflow } from '../../../main/contracts/boards/build-overview.ts';
import { useCurrentProject } from '../../app/current-project.ts';
import { OfflineNotice } from '../../app/offline.tsx';
import { useNavigation } from '../../app/route.tsx';
import { useReading } from '../../data/context.tsx';
import { useKeptState } from '../../data/kept.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { focusSoon } from '../../parts/focus.ts';
import { ViewFrame } from '../../parts/frame.tsx';
import { EntityIcon } from '../../parts/stage.tsx';
import { Empty, Failure, SkeletonRows } from '../../parts/states.tsx';
import { runnerApprovalRowText } from '../../rules/automations.ts';
import { ItemPanel } from '../boards/item.tsx';
import { WhoseSwitcher } from '../boards/whose.tsx';
import { ProjectChat } from '../chats/area/project-chat.tsx';
import { CloudButton } from '../tasks/cloud-button.tsx';
import { TaskPanel } from '../tasks/panel.tsx';
import { projectFaultText } from './commands.ts';
import { EditMap } from './edit-map.tsx';
import css from './map.module.css';
import { ProjectPlace } from './place.tsx';
import { StageItems } from './stage-items.tsx';
import { StageRow } from './stage-row.tsx';
import { UnreadProject } from './unread.tsx';

/**
 * Holds ids and not the objects, so that the open stage is looked up again in each newly read map.
 */
interface OpenStage {
  readonly familyId: string;
  readonly stageId: string;
}

/** The workflows of the current project, stage by stage, with what feeds them. */
export default function ProjectMap() {
  const { t } = useTexts();
  const { project } = useCurrentProject();
  // The key remounts the map when the current project changes; otherwise the open stage and the
  // edit dialog of the former project would carry over.
  return project ? (
    <MapOf key={project.id} projectId={project.id} />
  ) : (
    <ViewFrame title={t('navigation.map')} strip={<OfflineNotice />}>
      <UnreadProject rows={4} />
    </ViewFrame>
  );
}

function MapOf({ projectId }: { readonly projectId: string }) {
  const { t } = useTexts();
  const { project } = useCurrentProject();
  const { route, go } = useNavigation();
  // Nothing tells of a colleague's change to an automation. Fresh answers are kept for a minute.
  const { value: map, fault, reload } = useReading('projects.build', { projectId, fresh: true });
  const [mine, setMine] = useKeptState('map-mine', () => false);
  const [open, setOpen] = useState<OpenStage | null>(null);
  const [editing, setEditing] = useState(false);
  const { workflowId, taskId } = route;
  // If a new reading no longer has the open workflow or stage, the lookup gives undefined and the
  // stage panel goes away, while the ids stay in open.
  const workflow = map?.workflows.find(({ familyId }) => familyId === open?.familyId);
  const stage = workflow?.stages.find(({ id }) => id === open?.stageId);
  // While the project is not known this is false, so the edit button is held back.
  const isManager = project?.role === 'manager';
  // Sets the whole route, so what is not passed is closed: openItem('w1', 't1') shows the task,
  // openItem('w1') goes back to its item, and openItem() leaves the bare map. Absent ids are left
  // out as keys, not set to undefined.
  const openItem = (id?: string, task?: string) =>
    go({
      view: 'map',
      ...(id !== undefined && { workflowId: id }),
      ...(task !== undefined && { taskId: task }),
    });
  // Leaves the open stage alone, so its list is back in the panel when the item came from there.
  // The workflowId in the selector is the one from this render and still names the item just
  // closed.
  const closeItem = () => {
    openItem();
    focusSoon(() => document.querySelector<HTMLElement>(`[data-item="${workflowId}"]`));
  };
  // Here too open is the value from before the change, so focus can go back to the stage that was
  // left.
  const closeStage = () => {
    setOpen(null);
    focusSoon(() => document.querySelector<HTMLElement>(`[data-stage="${open?.stageId}"]`));
  };
  // Tests the ids in the same order as the panel below. The two must agree, or closing would act
  // on something other than what is shown. A task opened without an item goes straight to the bare
  // route.
  const back =
    taskId !== undefined ? () => openItem(workflowId) : workflowId !== undefined ? closeItem : closeStage;
  // The task comes first because its route can also carry the workflowId. Items and stages are
  // keyed by id, so switching to another one starts its panel afresh.
  const panel =
    taskId !== undefined ? (
      <TaskPanel taskId={taskId} onOpen={(id) => openItem(workflowId, id)} onClose={back} />
    ) : workflowId !== undefined ? (
      <ItemPanel
        key={workflowId}
        workflowId={workflowId}
        known={undefined}
        onTask={(id) => openItem(workflowId, id)}
        onClose={back}
      />
    ) : (
      workflow &&
      stage && (
        <StageItems
          key={stage.id}
          {...{ projectId, workflow, stage, mine }}
          onOpen={openItem}
          onClose={back}
        />
      )
    );
  return (
    <ViewFrame
      title={t('navigation.map')}
      beside={project && <ProjectPlace project={project} />}
      actions={
        map && map.workflows.length > 0 ? (
          <>
            <WhoseSwitcher mine={mine} onChange={setMine} />
            {isManager && (
              <CloudButton small onClick={() => setEditing(true)}>
                <Pencil size={14} strokeWidth={1.75} aria-hidden="true" />
                {t('projects.map.edit')}
              </CloudButton>
            )}
          </>
        ) : undefined
      }
      strip={<OfflineNotice />}
      foot={project && <ProjectChat project={project} />}
      detail={
        panel && (
          <div
            className={css.side}
            onKeyDown={(event) => {
              // Something inside the panel may have used Escape already and marked it so; then the
              // panel stays open. The handler sees just the keys pressed within the panel.
              if (event.key !== 'Escape' || event.defaultPrevented) return;
              event.preventDefault();
              back();
            }}
          >
            {panel}
          </div>
        )
      }
    >
      {map && map.workflows.length > 0 ? (
        <div className={css.map}>
          {map.workflows.map((one) => (
            <WorkflowOnMap
              key={one.familyId}
              workflow={one}
              map={map}
              mine={mine}
              openStageId={open?.familyId === one.familyId ? open.stageId : undefined}
              onOpen={(stageId) => {
                // The item or task in the route must go first, since it takes precedence in the
                // panel and would cover the stage just chosen.
                openItem();
                setOpen({ familyId: one.familyId, stageId });
              }}
            />
          ))}
          {map.unavailable > 0 && (
            <p className={css.hidden}>{t('projects.map.hidden', { count: map.unavailable })}</p>
          )}
        </div>
      ) : map ? (
        <EmptyMap isManager={isManager} onEdit={() => setEditing(true)} />
      ) : fault ? (
        <Failure title={t('projects.map.failed')} text={projectFaultText(t, fault)} onRetry={reload} />
      ) : (
        <SkeletonRows count={4} />
      )}
      {editing && map && <EditMap map={map} onClose={() => setEditing(false)} />}
    </ViewFrame>
  );
}

interface EmptyMapProps {
  readonly isManager: boolean;
  readonly onEdit: () => void;
}

function EmptyMap({ isManager, onEdit }: EmptyMapProps) {
  const { t } = useTexts();
  // Others get the explanation without a button, as only a manager is offered the choice of
  // workflows.
  if (!isManager) {
    return <Empty title={t('projects.map.emptyForOthers')} text={t('projects.map.onlyManagers')} />;
  }
  return (
    <Empty
      title={t('projects.map.empty')}
      text={t('projects.map.emptyText')}
      action={
        <Button look="filled" onClick={onEdit}>
          {t('projects.map.choose')}
        </Button>
      }
    />
  );
}

interface WorkflowOnMapProps {
  readonly workflow: BuildWorkflow;
  readonly map: BuildOverview;
  readonly mine: boolean;
  /**
   * Undefined unless the open stage belongs to this very workflow, so the other rows mark none.
   */
  readonly openStageId: string | undefined;
  readonly onOpen: (stageId: string) => void;
}

function WorkflowOnMap({ workflow, map, mine, openStageId, onOpen }: WorkflowOnMapProps) {
  const { t } = useTexts();
  const { go } = useNavigation();
  const { familyId, title, entity } = workflow;
  // The links join task families to workflows. With links T1 to A, T2 to A and T1 to B, workflow A
  // gets T1 and T2, and B gets T1. A task that feeds two workflows is thus listed under both.
  const feeds = new Set(
    map.links.filter((link) => link.workflowFamilyId === familyId).map(({ taskFamilyId }) => taskFamilyId),
  );
  // An automation without a task cannot be tied to a workflow through the links, so it is not
  // listed on the map.
  const automations = map.automations.filter(({ task }) => task !== null && feeds.has(task.familyId));
  const byHand = map.manualTasks.filter((task) => feeds.has(task.familyId));
  // The list of feeders is left out when there are none. Automations are buttons that lead to
  // their own view, and a hand stands in for the repeat sign when there is a runner approval to
  // tell of. Manual tasks are plain entries. data-off becomes undefined for an active automation,
  // so that the attribute is absent and not "false", which a selector on its presence would still
  // match.
  return (
    <section aria-label={title} className={css.workflow}>
      <h2>
        <EntityIcon icon={entity.icon} />
        {title}
      </h2>
      {automations.length + byHand.length > 0 && (
        <ul className={css.feeders}>
          {automations.map(({ id, title: name, active, runnerApproval }) => (
            <li key={id}>
              <button
                type="button"
                title={runnerApproval ? `${name} · ${runnerApprovalRowText(runnerApproval, t)}` : name}
                className={css.feeder}
                data-off={!active || undefined}
                onClick={() => go({ view: 'automations', automationId: id })}
              >
                {runnerApproval ? (
                  <Hand size={14} strokeWidth={1.75} aria-hidden="true" />
                ) : (
                  <Repeat size={14} strokeWidth={1.75} aria-hidden="true" />
                )}
                <span>{name}</span>
                {!active && <small>{t('projects.off')}</small>}
              </button>
            </li>
          ))}
          {byHand.map((task) => (
            <li key={task.familyId} title={task.title} className={css.feeder}>
              <Waypoints size={14} strokeWidth={1.75} aria-hidden="true" />
              <span>{task.title}</span>
            </li>
          ))}
        </ul>
      )}
      <StageRow workflow={workflow} mine={mine} openStageId={openStageId} onOpen={onOpen} />
    </section>
  );
}
