/*
 * Chooses by the route between the list of workflows and a single one, and moves the keyboard
 * focus along with it. The route holds which workflow and task are open, so opening and closing go
 * through `go`.
 */
import { useNavigation } from '../../app/route.tsx';
import { useKeptState } from '../../data/kept.tsx';
import { focusSoon } from '../../parts/focus.ts';
import { WorkflowList, type Scope } from './list.tsx';
import { OpenWorkflow } from './workflow.tsx';

/** All workflows, or one of them with its tasks. */
export default function Workflows() {
  const { route, go } = useNavigation();
  // The scope is held above both views, so it outlasts a visit to a single workflow.
  const [scope, setScope] = useKeptState<Scope>('workflow-scope', () => 'active');
  const { workflowId, taskId } = route;
  if (workflowId === undefined) {
    return (
      <WorkflowList
        scope={scope}
        onScope={setScope}
        openTaskId={taskId}
        onOpen={(id) => {
          go({ view: 'workflows', workflowId: id });
          focusSoon(currentTask);
        }}
        onTask={(id) => go({ view: 'workflows', ...(id !== null && { taskId: id }) })}
      />
    );
  }
  // The key mounts the view anew for another workflow, so no state carries over from the one
  // before.
  return (
    <OpenWorkflow
      key={workflowId}
      workflowId={workflowId}
      taskId={taskId}
      onTask={(id) => {
        // For null no taskId is put in the route at all, which closes the panel.
        go({ view: 'workflows', workflowId, ...(id !== null && { taskId: id }) });
        if (id === null) focusSoon(currentTask);
      }}
      onBack={() => {
        go({ view: 'workflows' });
        // The row is looked up when the focus is set, as the list is not drawn yet at this point.
        focusSoon(() => document.querySelector<HTMLElement>(`[data-key="${workflowId}"] [data-row]`));
      }}
    />
  );
}

/** The one that the keys are at in the drawing. */
function currentTask(): HTMLElement | null {
  // One node at a time is expected to have tabindex 0; without such a node the result is null.
  return document.querySelector<HTMLElement>('[data-node][tabindex="0"]');
}
