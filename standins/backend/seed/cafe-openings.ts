/*
 * Writes two kinds of sample data around the same three step titles: a workflow template in the
 * library, and running workflows with their own tasks. In both, a step waits for the one before it
 * through an input connection, so the steps form a single chain. The template links nodes by
 * `from_node_id`, whereas a running workflow links task rows by `from_task_id`. Both functions
 * write straight to the store and return nothing.
 */
import { randomUUID } from 'node:crypto';
import { rewriteCard } from '../boards/progress.ts';
import { type Step, settleSteps } from '../library/steps.ts';
import type { RowStore } from '../store/rows.ts';
import { addWorkflowTemplate } from './workflow-template.ts';

interface Place {
  readonly organizationId: string;
  readonly projectId: string;
  readonly ownerId: string;
  readonly memberIds: readonly string[];
}

export interface Opening {
  readonly title: string;
  /** How many of its steps are behind it. */
  readonly done: number;
  readonly state: 'open' | 'completed' | 'archived';
}

const STEPS = ['Sign the lease', 'Fit out the shop', 'Invite the neighbours'] as const;

/** A template without a board, as older organizations still have them. */
export function addChecklistTemplate(store: RowStore, { organizationId, ownerId }: Place): void {
  // Node ids are made before the tasks, because each task after the first has to name its
  // predecessor's id in its connection.
  const steps = STEPS.map((title, index) => ({ title, index, node_id: randomUUID() }));
  const tasks: Step[] = steps.map(({ title, index, node_id }) => ({
    node_id,
    title,
    execution_type: 'human',
    priority: 'medium',
    task_branch: null,
    canvas_position: { x: index * 320, y: 0 },
    input_connections:
      index === 0
        ? []
        : [
            {
              id: randomUUID(),
              from_node_id: steps[index - 1]?.node_id ?? '',
              outcome_key: 'completed',
              required: true,
            },
          ],
  }));
  const branchId = randomUUID();
  const container = { id: branchId, organization_id: organizationId };
  // The steps are settled against the same branch id under which the template is then added, so
  // both calls must receive this one `branchId`.
  const definition = settleSteps(store, container, ownerId, { schema_version: 1, settings: {}, tasks });
  addWorkflowTemplate(store, {
    branchId,
    organizationId,
    ownerId,
    title: 'Café opening',
    description: 'What has to be done before the first cup.',
    definition,
  });
}

/**
 * `done` splits the chain in three. With `done` 1, step 0 is completed, step 1 is not started and
 * step 2 is blocked. With `done` 3 all are completed and nothing is left to start. `state` is
 * independent of it: an archived workflow may have no step done.
 */
export function addOpening(store: RowStore, place: Place, { title, done, state }: Opening): void {
  const { organizationId, projectId, ownerId, memberIds } = place;
  const workflowId = randomUUID();
  const scope = { organization_id: organizationId, workflow_id: workflowId };
  const { created_at: at } = store.save('workflows', {
    id: workflowId,
    organization_id: organizationId,
    project_id: projectId,
    title,
    settings: {},
  });
  for (const userId of memberIds) {
    const role = userId === ownerId ? 'manager' : 'editor';
    store.save('workflow_members', { ...scope, user_id: userId, role });
  }
  // Owners rotate through the members: with two members, steps 0 and 2 go to the first and step 1
  // to the second. An empty list makes the index NaN, and the owner steps in.
  const ids = STEPS.map(() => randomUUID());
  STEPS.forEach((step, index) => {
    // For the first step this reads index -1, which is undefined, so that step gets no input
    // connection.
    const from = ids[index - 1];
    store.save('tasks', {
      ...scope,
      id: ids[index] ?? '',
      project_id: projectId,
      title: step,
      status: index < done ? 'completed' : index === done ? 'not_started' : 'blocked',
      outcome_key: index < done ? 'completed' : null,
      owner_id: memberIds[index % memberIds.length] ?? ownerId,
      created_by: ownerId,
      canvas_position: { x: index * 320, y: 0 },
      input_connections: from
        ? [{ id: randomUUID(), from_task_id: from, outcome_key: 'completed', required: true }]
        : [],
    });
  });
  // The state names the columns: "completed" sets `completed_at` and `completed_by`. The time is
  // the workflow's own creation time, taken from the first save.
  if (state !== 'open')
    store.save('workflows', { id: workflowId, [`${state}_at`]: at, [`${state}_by`]: ownerId });
  // Comes last, when members, tasks and closing marks are all in the store.
  rewriteCard(store, workflowId);
}
