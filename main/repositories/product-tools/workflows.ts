/*
 * Reads workflows, run histories, possible owners and automation runs through remote procedures,
 * and hands board requests on to the board repository. Apart from the aggregate and the board
 * call, the functions parse a given id or request before the call and the reply after it, so a
 * schema error can come from either side. The aggregate has its own mapping, which also compares
 * every row with the organization and the workflow.
 */
import { z } from 'zod';
import { WorkflowBoardsRepository } from '../../cloud/edge.ts';
import type { CloudTransport } from '../../cloud/transport.ts';
import { AutomationRunsSchema, WorkflowRunHistorySchema } from '../../contracts/boards/build-overview.ts';
import {
  WorkflowRunSearchRequestSchema,
  type WorkflowBoardRequest,
} from '../../contracts/boards/requests.ts';
import {
  ProjectWorkOwnersSchema,
  WorkflowRunSearchResponseSchema,
} from '../../contracts/boards/responses.ts';
import { UuidSchema } from '../../contracts/values/identifiers.ts';
import { mapTask, type TaskRecord } from '../mappers/task.ts';
import {
  mapWorkflow,
  mapWorkflowMembership,
  type WorkflowMembership,
  type WorkflowRecord,
} from '../mappers/workflow.ts';
import { checkedReply } from '../shared/replies.ts';
import { taskRowSchema, workflowMembershipRowSchema, workflowRowSchema } from '../shared/row-schemas.ts';
import { asJsonObject, invalidRow } from '../shared/row-values.ts';

/**
 * Both limits refuse rather than cut: a reply with 501 tasks fails as a whole.
 */
const MAXIMUM_WORKFLOW_TASKS = 500;
const MAXIMUM_WORKFLOW_MEMBERSHIPS = 2000;

/**
 * The object is strict and its three keys are required, so an empty workflow must still bring
 * empty lists.
 */
const WorkflowAggregateSchema = z.strictObject({
  memberships: z.array(workflowMembershipRowSchema).max(MAXIMUM_WORKFLOW_MEMBERSHIPS),
  tasks: z.array(taskRowSchema).max(MAXIMUM_WORKFLOW_TASKS),
  workflow: workflowRowSchema,
});

/** A workflow with everything in it. */
export interface WorkflowAggregate {
  readonly memberships: readonly WorkflowMembership[];
  readonly tasks: readonly TaskRecord[];
  readonly workflow: WorkflowRecord;
}

export async function loadWorkflowAggregate(
  transport: CloudTransport,
  organizationId: string,
  workflowId: string,
  signal?: AbortSignal,
): Promise<WorkflowAggregate | null> {
  const input = { p_organization_id: organizationId, p_workflow_id: workflowId };
  // Undefined is folded into null, so both mean that there is no such workflow and neither reaches
  // the mapping.
  const reply = (await transport.rpc('load_workflow_aggregate', input, signal)) ?? null;
  return reply === null ? null : mapWorkflowAggregate(reply, organizationId);
}

/**
 * Checks the shape first and the ownership second, and converts rows to records only after both
 * have passed.
 */
export function mapWorkflowAggregate(reply: unknown, organizationId: string): WorkflowAggregate {
  const aggregate = asJsonObject(reply, 'Workflow aggregate');
  const rows = checkedReply(WorkflowAggregateSchema, aggregate, 'Workflow aggregate is malformed.');
  // The id comes from the workflow row of the reply. Each membership and task has to carry that
  // id, so a row whose `workflow_id` is null does not belong.
  const { id } = rows.workflow;
  const belongs = (row: { readonly organization_id: string; readonly workflow_id: string | null }) =>
    row.organization_id === organizationId && row.workflow_id === id;
  // A single foreign row refuses the whole aggregate instead of being filtered out. Empty lists
  // pass, because `every` is true for them.
  if (
    rows.workflow.organization_id !== organizationId ||
    !rows.memberships.every(belongs) ||
    !rows.tasks.every(belongs)
  ) {
    return invalidRow('Workflow aggregate crossed its tenant boundary.');
  }
  return {
    workflow: mapWorkflow(rows.workflow),
    tasks: rows.tasks.map(mapTask),
    memberships: rows.memberships.map(mapWorkflowMembership),
  };
}

/** An item's creation, moves and changed fields, the newest first. */
export async function workflowRunHistory(
  transport: CloudTransport,
  organizationId: string,
  workflowRunId: string,
  limit: number,
  signal?: AbortSignal,
) {
  // The id of the run goes out as `target_workflow_id`. A malformed one throws here, before the
  // call, while the limit is passed on unchecked.
  const input = {
    target_organization_id: organizationId,
    target_workflow_id: UuidSchema.parse(workflowRunId),
    max_events: limit,
  };
  return WorkflowRunHistorySchema.parse(await transport.rpc('workflow_run_history', input, signal));
}

export async function searchWorkflowRuns(
  transport: CloudTransport,
  organizationId: string,
  request: unknown,
  signal?: AbortSignal,
) {
  // What is sent is the parsed request, not the object that the caller gave.
  const input = {
    target_organization_id: organizationId,
    request: WorkflowRunSearchRequestSchema.parse(request),
  };
  return WorkflowRunSearchResponseSchema.parse(await transport.rpc('search_workflow_runs', input, signal));
}

/** Who can own work in a project. Null asks for the member's Private project. */
export async function projectWorkOwners(
  transport: CloudTransport,
  organizationId: string,
  projectId: string | null,
  signal?: AbortSignal,
) {
  // Null leaves the key out instead of sending a null project.
  const input = {
    target_organization_id: organizationId,
    ...(projectId !== null && { target_project_id: UuidSchema.parse(projectId) }),
  };
  return ProjectWorkOwnersSchema.parse(await transport.rpc('list_project_work_owners', input, signal));
}

export async function automationRuns(
  transport: CloudTransport,
  organizationId: string,
  automationId: string,
  limit: number,
  signal?: AbortSignal,
) {
  // Only the automation id is parsed here; the limit goes out as it was given.
  const input = {
    target_organization_id: organizationId,
    target_automation_id: UuidSchema.parse(automationId),
    max_runs: limit,
  };
  return AutomationRunsSchema.parse(await transport.rpc('list_template_automation_runs', input, signal));
}

/** Asks for or changes a board in the name of one member. Only changes carry a key. */
export async function workflowBoard(
  transport: CloudTransport,
  organizationId: string,
  expectedActorUserId: string,
  request: WorkflowBoardRequest,
  key?: string | null,
  signal?: AbortSignal,
) {
  // A null key becomes undefined, so the board repository has one form to deal with for a request
  // that carries none.
  const call = { organizationId, expectedActorUserId, request, commandKey: key || undefined };
  return new WorkflowBoardsRepository(transport).request(call, signal);
}
