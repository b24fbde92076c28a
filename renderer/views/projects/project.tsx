/*
 * Reads one project by its id and shows it in a frame: name, members and actions above, the brief
 * and one chosen part below. The chosen part decides both the body and which action a member other
 * than a viewer is offered. The route, the task panel and the task list work together: the panel
 * gets the list's ref and the project's route, and a newly created task is opened by going to that
 * route with its taskId.
 */
import { Plus } from 'lucide-react';
import { useRef, useState } from 'react';
import type { ProjectView } from '../../../main/contracts/product-api/projects/views.ts';
import { projectName } from '../../app/current-project.ts';
import { OfflineNotice } from '../../app/offline.tsx';
import { useNavigation, type Route } from '../../app/route.tsx';
import { useReading } from '../../data/context.tsx';
import { useKeptState } from '../../data/kept.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { ViewFrame } from '../../parts/frame.tsx';
import { People } from '../../parts/marks.tsx';
import { Scopes } from '../../parts/scopes.tsx';
import { Failure, SkeletonRows } from '../../parts/states.tsx';
import { AutomationList } from '../automations/list.tsx';
import type { TaskListHandle } from '../tasks/list.tsx';
import { NewTask } from '../tasks/new-task.tsx';
import { useTaskPanel } from '../tasks/use-task-panel.tsx';
import { StartFromTemplate } from '../workflows/start.tsx';
import { projectFaultText } from './commands.ts';
import { NewChatButton } from './new-chat-button.tsx';
import css from './project.module.css';
import { ProjectTasks } from './tasks.tsx';
import { ProjectWorkflows } from './workflows.tsx';

/**
 * The choices appear in this order. Each value also completes a text key, such as
 * projects.part.tasks, so a further part needs its own text and its own branch in the body.
 */
const PARTS = ['tasks', 'workflows', 'automations'] as const;
type Part = (typeof PARTS)[number];

interface OpenProjectProps {
  readonly projectId: string;
  readonly onBack: () => void;
}

/** One project with everything that is going on in it. */
export function OpenProject({ projectId, onBack }: OpenProjectProps) {
  const { t } = useTexts();
  const { go } = useNavigation();
  // Holds no taskId. Switching parts goes here as it is, and opening a created task adds the
  // taskId to it.
  const place: Route = { view: 'projects', projectId };
  // The body asks for the value before the fault, so a project already at hand stays on screen
  // when a later reading fails. The fault not_found comes without a retry button.
  const { value: project, fault, reload } = useReading('projects.load', { projectId });
  const [part, setPart] = useKeptState<Part>('project-part', () => 'tasks');
  // The button that sets this needs a loaded project, a role other than viewer and the tasks part.
  // The dialog itself depends on this flag alone.
  const [creating, setCreating] = useState(false);
  // Stays null until ProjectTasks has mounted a task list, so nothing may count on a handle while
  // another part is shown.
  const list = useRef<TaskListHandle>(null);
  const panel = useTaskPanel(place, list);
  return (
    <ViewFrame
      title={project ? projectName(project, t) : t('projects.title')}
      onBack={onBack}
      beside={
        <Scopes
          label={t('projects.parts')}
          value={part}
          options={PARTS.map((value) => ({ value, label: t(`projects.part.${value}`) }))}
          onChange={(value) => {
            // Going to the bare project as well takes a taskId out of the route, so a task opened
            // under one part does not stay open there under the next.
            setPart(value);
            go(place);
          }}
        />
      }
      actions={
        project && (
          <>
            <span className={css.members}>
              <People people={project.members} size={24} />
            </span>
            <NewChatButton project={project} />
            {project.role !== 'viewer' && part === 'tasks' && (
              <Button small aria-label={t('tasks.newTask')} onClick={() => setCreating(true)}>
                <Plus size={14} strokeWidth={2} aria-hidden="true" />
                <span className={css.words}>{t('tasks.newTask')}</span>
              </Button>
            )}
            {project.role !== 'viewer' && part === 'workflows' && <StartFromTemplate />}
          </>
        )
      }
      strip={<OfflineNotice />}
      detail={panel.panel}
    >
      {project ? (
        <div className={css.view}>
          <Brief project={project} />
          {part === 'tasks' && (
            <ProjectTasks
              projectId={projectId}
              list={list}
              openId={panel.openId}
              onOpen={panel.open}
              onEnter={panel.enter}
              onEscape={panel.close}
            />
          )}
          {part === 'workflows' && <ProjectWorkflows projectId={projectId} />}
          {part === 'automations' && <AutomationList project={project} />}
        </div>
      ) : fault ? (
        <Failure
          title={t('projects.loadFailed')}
          text={projectFaultText(t, fault)}
          {...(fault !== 'not_found' && { onRetry: reload })}
        />
      ) : (
        <SkeletonRows count={8} />
      )}
      {creating && (
        <NewTask
          projectId={projectId}
          onCreated={(taskId) => go({ ...place, taskId })}
          onClose={() => setCreating(false)}
        />
      )}
    </ViewFrame>
  );
}

/**
 * A brief of nothing but spaces leaves no empty paragraph; any other is shown untrimmed.
 */
function Brief({ project: { brief } }: { readonly project: ProjectView }) {
  return brief.trim() === '' ? null : <p className={css.brief}>{brief}</p>;
}
