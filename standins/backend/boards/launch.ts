/*
 * Turns a template into a running board item, or leads the caller to the open item that already
 * stands for the same thing. Template, values, project and owner are checked before the search for
 * a match; without one, the members, workflow, tasks, board instance, first event and card are
 * saved in turn. The flow then gives the starting position, which `follow` carries over to the
 * saved rows. Both kinds of request take this path and differ mainly in how they name the people
 * for the tasks.
 */
import { randomUUID } from 'node:crypto';
import type {
  WorkflowBoardDefinition,
  WorkflowEntityData,
} from '../../../main/contracts/boards/definition.ts';
import { templateDueDate } from '../../../main/contracts/automations/dates.ts';
import type { WorkflowBoardRequest } from '../../../main/contracts/boards/requests.ts';
import { refuse } from '../http/errors.ts';
import { type Context, assertMember } from '../procedures/procedure.ts';
import { projectForOwner } from '../procedures/task-access.ts';
import { WORKING_ROLES } from '../projects/people.ts';
import { assertMay, findProject, writableProject } from '../projects/rights.ts';
import type { ExecutionType, Priority } from '../store/collections.ts';
import { admitPeople, boardMembers, setWorkflowRole } from './access.ts';
import { type TemplateRow, boardOf, findTemplate } from './branches.ts';
import { checkValues, hasSameIdentity, mergeValues } from './fields.ts';
import { launch as start } from './flow.ts';
import { type Origin, recordEvent } from './history.ts';
import { findWorkflow, leads, roleIn } from './items.ts';
import { follow, rewriteCard } from './progress.ts';

type Launch = Extract<WorkflowBoardRequest, { action: 'launch' }>;
type Create = Extract<WorkflowBoardRequest, { action: 'create' }>;

/** What this server reads of a step in a template. */
interface TemplateTask {
  /**
   * Ties the step to its point in the flow and to the entry that a `create` request may give for
   * it.
   */
  readonly node_id: string;
  readonly title: string;
  readonly default_owner_id?: string | null;
  readonly description?: string | null;
  readonly instructions?: string | null;
  readonly execution_type: ExecutionType;
  readonly priority: Priority;
  readonly agent_configuration?: Readonly<Record<string, unknown>> | null;
  readonly canvas_position: { readonly x: number; readonly y: number };
}

interface Assignment {
  readonly owner_id: string;
  readonly reviewer_id: string | null;
}

/** The id of a new workflow or, given a node, of its task. */
export type NewId = (nodeId?: string) => string;

/** Cards stand in the order of their workflows' ids, so these rise with time. */
export const newIds =
  (now: number): NewId =>
  (nodeId) => {
    // A workflow id has the layout of a version 7 UUID: 12 hexadecimal digits of milliseconds,
    // then the version digit, then random digits. For 1700000000000 the time is `018bcfe56800`, so
    // the id starts with `018bcfe5-6800-7`. `slice(15)` drops the random id's own time part and
    // version digit. Task ids need no order and stay fully random.
    const random = randomUUID();
    if (nodeId !== undefined) return random;
    const time = now.toString(16).padStart(12, '0');
    return `${time.slice(0, 8)}-${time.slice(8)}-7${random.slice(15)}`;
  };

/** Starts a new item of a template, unless the one that is meant is already on the board. */
export function launch(
  context: Context,
  organizationId: string,
  request: Launch | Create,
  newId = newIds(context.store.now),
) {
  const { store, caller } = context;
  assertMember(context, organizationId);
  const { template, definition } = templateFor(context, organizationId, request);
  const { fields } = definition.entity;
  // Comes before the search for a match, so a request that lacks a required value is refused even
  // if its item exists.
  checkValues(fields, request.data);
  const projectId = writableProject(context, organizationId, request.projectId);
  // Only `launch` names one owner for the item; the people of a `create` request are checked in
  // `assignments`.
  if (request.action === 'launch') assertMayOwn(context, projectId, request.ownerId ?? caller.id);
  const branchId = template.library_branch_id;
  const same = itemsWithSameIdentity(context, branchId, definition, request.data);
  // Only an item that is neither archived nor completed stands in the way of a new one. The others
  // stay in `same`, where an archived one is mentioned in the answer.
  const existing = same.find(({ archived, completed }) => !archived && !completed);
  if (existing) return match(context, existing.workflowId, definition, request.data);

  const workflowId = newId();
  const title = request.title ?? template.title;
  const source = {
    source_library_branch_id: branchId,
    source_lineage_root_id: store.find('library_branches', branchId)?.lineage_root_id ?? branchId,
    source_revision: template.revision,
    source_content_hash: template.content_hash,
  };
  const members = boardMembers(context, branchId, projectId);
  // The branch gets its board row with its first item; later launches leave that row as it is.
  if (!store.find('workflow_boards', branchId)) {
    store.save('workflow_boards', { branch_id: branchId, organization_id: organizationId, members });
  }
  // Members come first: whoever joined a workflow with tasks in it would have to read everything anew.
  for (const [userId, role] of Object.entries({ ...members, [caller.id]: members[caller.id] ?? 'editor' })) {
    // A board may serve several projects, and a viewer of this one only looks on.
    const isViewer = store.find('project_members', `${projectId}:${userId}`)?.role === 'viewer';
    setWorkflowRole(context, organizationId, workflowId, userId, isViewer ? 'viewer' : role);
  }
  const tasks = template.definition['tasks'] as readonly TemplateTask[];
  // The people are checked once, here. The function that comes back only looks up, so calling it
  // for admission and again for each task gives the same people.
  const assignmentOf = assignments(context, organizationId, request);
  admitPeople(context, organizationId, workflowId, tasks.map(assignmentOf));
  store.save('workflows', {
    ...source,
    id: workflowId,
    organization_id: organizationId,
    project_id: projectId,
    title,
    description: template.description,
    settings: template.definition['settings'] as Readonly<Record<string, unknown>>,
  });
  for (const task of tasks) {
    const fill = (text: string | null | undefined) => fillIn(text ?? null, request.variables);
    const assignment = assignmentOf(task);
    // Tasks are all saved as blocked, even the first ones. Which of them can start depends on the
    // flow, whose position is handed to `follow` once the board exists.
    store.save('tasks', {
      id: newId(task.node_id),
      organization_id: organizationId,
      project_id: projectForOwner(store, projectId, assignment.owner_id),
      workflow_id: workflowId,
      workflow_node_id: task.node_id,
      title: fill(task.title) ?? task.title,
      description: fill(task.description),
      instructions: fill(task.instructions),
      execution_type: task.execution_type,
      priority: task.priority,
      due_on: templateDueDate(task.agent_configuration ?? {}, store.now, 'UTC'),
      agent_configuration: task.agent_configuration ?? null,
      feedback_required: task.agent_configuration?.['feedback_required'] === true,
      canvas_position: task.canvas_position,
      status: 'blocked',
      created_by: caller.id,
      ...assignment,
    });
  }
  // Null means that the flow was sent back beyond its limit before it came to rest at any task.
  const begin = start(definition);
  if (!begin) throw refuse.state('This board leads in circles.');
  // The values are stored twice: a later match fills gaps in `entity_data` and leaves
  // `initial_entity` as it was at the start.
  const board = store.save('workflow_board_instances', {
    organization_id: organizationId,
    workflow_id: workflowId,
    branch_id: branchId,
    state_id: begin.stateId,
    definition: definition as unknown as Readonly<Record<string, unknown>>,
    entity_data: request.data,
    initial_entity: request.data,
  });
  recordEvent(context, workflowId, { kind: 'created' }, originOf(request));
  store.save('workflow_cards', {
    workflow_id: workflowId,
    organization_id: organizationId,
    owner_ids: [caller.id],
  });
  follow(context, board, begin, []);
  // Needs the member rows saved above, because it looks for members to whom this branch is new.
  announceTemplate(context, workflowId, branchId);
  // Spreading undefined adds nothing, so `identity` is present only if an archived match was
  // found.
  const archived = same.find((item) => item.archived);
  return { workflowId, ...(archived && { identity: { archivedMatch: archived.workflowId } }) };
}

/** Whoever sees an item sees its template. For those who get their first item of it, the template is news. */
function announceTemplate({ store: { database } }: Context, workflowId: string, branchId: string): void {
  // Finds a member of this workflow who belongs to no other workflow with a card of the same
  // branch. If A already has an item of it and B does not, B's row is found and the template is
  // announced. The new workflow is left out of the comparison, or its own card could make each
  // member look acquainted.
  const isNews = database.get(
    `SELECT 1 FROM records member WHERE member.collection = 'workflow_members' AND member.workflow_id = :workflowId
     AND NOT EXISTS (SELECT 1 FROM records earlier
       JOIN records card ON card.collection = 'workflow_cards' AND card.workflow_id = earlier.workflow_id
       WHERE earlier.collection = 'workflow_members' AND earlier.user_id = member.user_id
       AND earlier.workflow_id <> :workflowId AND card.payload ->> '$.branch_id' = :branchId)`,
    { workflowId, branchId },
  );
  if (!isNews) return;
  // Takes in the branch itself and those that name it as their container.
  const branches = `SELECT id FROM records WHERE collection = 'library_branches'
    AND (id = :branchId OR payload ->> '$.container_branch_id' = :branchId)`;
  // Setting the payload to itself leaves the content alone but still counts as an update of the
  // rows. That is the whole effect wanted here, so the statement must not be dropped as idle.
  database.run(
    `UPDATE records SET payload = payload WHERE (collection = 'library_branches' AND id IN (${branches}))
     OR (collection IN ('workflow_templates', 'task_templates') AND payload ->> '$.library_branch_id' IN (${branches}))`,
    { branchId },
  );
}

const originOf = (request: Launch | Create): Origin | undefined =>
  request.action === 'launch' ? request.origin : undefined;

function templateFor(
  context: Context,
  organizationId: string,
  { templateId, expectedRevision, expectedContentHash }: Launch | Create,
): { readonly template: TemplateRow; readonly definition: WorkflowBoardDefinition } {
  const template = findTemplate(context, organizationId, 'id', templateId);
  if (!template) throw refuse.notFound('workflow_template_not_found');
  const definition = boardOf(template);
  if (!definition) throw refuse.state('This template has no board yet.');
  // Revision and hash must both be those that the caller looked at; otherwise an item could start
  // from steps they have not seen.
  if (template.revision !== expectedRevision || template.content_hash !== expectedContentHash) {
    throw refuse.stale('The template changed. Look at it again before you start an item.');
  }
  return { template, definition };
}

/** Editors give work to everybody who works in the project, collaborators only to themselves. */
function assertMayOwn(context: Context, projectId: string, ownerId: string): void {
  // Callers who take the work themselves need neither the right to assign others nor a working
  // role at this point.
  if (ownerId === context.caller.id) return;
  assertMay(context, findProject(context, projectId), 'assign_others');
  // The right of the caller and the role of the chosen person are separate conditions: somebody
  // outside the project is refused even if the caller may assign others.
  const role = context.store.find('project_members', `${projectId}:${ownerId}`)?.role;
  if (!role || !WORKING_ROLES.has(role))
    throw refuse.argument('The chosen owner does not work in this project.');
}

function assignments({ store, caller }: Context, organizationId: string, request: Launch | Create) {
  // Keyed by node, so if a request names a node twice, the later entry counts. For `launch` the
  // map stays empty and the defaults below decide.
  const given = new Map<string, Assignment>(
    request.action === 'create' ? request.assignments.map((entry) => [entry.node_id, entry]) : [],
  );
  const ownerId = request.action === 'launch' ? request.ownerId : undefined;
  for (const id of [
    ownerId,
    ...[...given.values()].flatMap((entry) => [entry.owner_id, entry.reviewer_id]),
  ]) {
    // Missing owners and reviewers are skipped. Anyone named must be an active member; a
    // membership in another state is refused like none at all.
    if (id && store.find('organization_members', `${organizationId}:${id}`)?.status !== 'active') {
      throw refuse.argument('A chosen person is no member of the organization.');
    }
  }
  return (task: TemplateTask): Assignment => {
    // The template's own default owner goes before the owner in the request, and the caller comes
    // last. An owner chosen at launch therefore gets only the steps for which the template names
    // nobody.
    const owner = task.default_owner_id ?? ownerId ?? caller.id;
    const reviewer = task.execution_type === 'agent_review' ? owner : null;
    const { owner_id: chosen, reviewer_id: chosenReviewer } = given.get(task.node_id) ?? {
      owner_id: owner,
      reviewer_id: reviewer,
    };
    // A given entry without a reviewer falls back to the default. For an `agent_review` step with
    // default owner A and a given owner B, B owns the task and A reviews it; for other steps the
    // reviewer stays null.
    return { owner_id: chosen, reviewer_id: chosenReviewer ?? reviewer };
  };
}

/** A variable may be written with spaces or with underscores. */
export function fillIn(text: string | null, variables: Readonly<Record<string, string>>): string | null {
  // Null and empty text come back as they are, without a search for variables.
  return (
    text &&
    text.replace(/\{\{\s*([^{}]+?)\s*\}\}/g, (_whole, name: string) => {
      // `{{ client name }}` and `{{client_name}}` both look up `client_name`: outer spaces are
      // dropped by the pattern, inner ones become underscores.
      const id = name.replaceAll(' ', '_');
      // The check for an own property keeps a name such as `constructor` from finding something
      // that each object inherits.
      const value = Object.hasOwn(variables, id) ? variables[id] : undefined;
      // One variable without a value refuses the request, so no task is saved with a placeholder
      // in it. An empty string does count as a value.
      if (value === undefined) throw refuse.argument(`${name} has no value.`);
      return value;
    })
  );
}

function itemsWithSameIdentity(
  { store }: Context,
  branchId: string,
  { entity }: WorkflowBoardDefinition,
  data: WorkflowEntityData,
) {
  // Without identity fields nothing can match, so the cards need not be read.
  if (!entity.fields.some(({ identity }) => identity === true)) return [];
  // Looks through the cards of the branch without regard to what the caller may see. The result
  // may thus name a hidden item, and `match` decides what is told about it.
  return store.list('workflow_cards', { branch_id: branchId }).flatMap((card) =>
    hasSameIdentity(entity.fields, card.entity_data as WorkflowEntityData, data)
      ? [
          {
            workflowId: card.workflow_id,
            archived: card.archived_at !== null,
            completed: card.completed_at !== null,
          },
        ]
      : [],
  );
}

/** No second item of the same thing: the one on the board gets the values that it lacked. */
function match(
  context: Context,
  workflowId: string,
  definition: WorkflowBoardDefinition,
  yours: WorkflowEntityData,
) {
  const { store } = context;
  const board = store.find('workflow_board_instances', workflowId);
  const workflow = store.find('workflows', workflowId);
  if (!board || !workflow) throw refuse.notFound('workflow_not_found');
  // The merge is computed in any case, since the answer reports what would have been filled even
  // if nothing may be saved.
  const { data, filled, differing } = mergeValues(
    definition.entity.fields,
    board.entity_data as WorkflowEntityData,
    yours,
  );
  const isSeen = findWorkflow(context, workflow.organization_id, workflowId) !== undefined;
  // Both are needed: a viewer who sees the item may not change it by launching the same thing
  // again.
  const mayFill = isSeen && leads(roleIn(context, workflow));
  if (filled.length > 0 && mayFill) {
    // Only the key and the values are passed here, as the rest of the instance does not change.
    store.save('workflow_board_instances', { workflow_id: workflowId, entity_data: data });
    recordEvent(context, workflowId, { kind: 'fields_changed', fields: filled });
    // The search for matches reads the values from the card, so the card must follow the instance;
    // otherwise later launches would be compared with the old values.
    rewriteCard(store, workflowId);
  }
  // The same list is called `filled` if it was saved and `notFilled` if the caller may not change
  // the item. It holds field names, not values, so it can be given in both cases.
  return {
    workflowId,
    identity: {
      matchedExisting: workflowId,
      [mayFill ? 'filled' : 'notFilled']: filled,
      // Its values are for those who see the item.
      differing: isSeen ? differing : [],
    },
  };
}
