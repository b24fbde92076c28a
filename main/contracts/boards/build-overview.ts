import { z } from 'zod';
import { AutomationCheckOutcomeSchema } from '../automations/check.ts';
import { UuidSchema } from '../values/identifiers.ts';
import { JsonValueSchema } from '../values/json.ts';
import { MAX_TASK_RETRY_LIMIT } from '../work-items/task-constants.ts';
import { BoardExecutionSchema, RevisionNumberSchema } from './cards.ts';
import type { WorkflowBoardDefinition } from './definition.ts';
import { WorkflowEntityIconSchema, WorkflowStageColorSchema, WorkflowStageIconSchema } from './elements.ts';

/** The longest saved list of workflows in a project's Build view. */
export const BUILD_LIST_MAX = 10;
export const BUILD_COUNT_CAP = 1000;
/** Finished items of a final stage are counted only so far. */
export const BUILD_FINAL_COUNT_CAP = 10;

const title = z.string().max(240);
const count = z.int().min(0);
const stageCount = count.max(BUILD_COUNT_CAP);
const toolNames = z.array(z.string().max(200)).max(50);

export const BuildRouteSchema = z.strictObject({
  from: UuidSchema,
  to: UuidSchema,
  /** The decision output that leads there; null for an unconditional exit. */
  label: title.nullable(),
});
export type BuildRoute = z.infer<typeof BuildRouteSchema>;

export const BuildStageSchema = z.strictObject({
  id: UuidSchema,
  name: title,
  final: z.boolean(),
  icon: WorkflowStageIconSchema,
  color: WorkflowStageColorSchema,
  /** Open items across the project and every version of the template; in a final stage the finished ones. */
  count: stageCount,
  /** Of those, the items that wait for somebody's input or review. */
  needsSomeone: stageCount.default(0),
  failed: stageCount.default(0),
  /** The same counts for the viewer's own items. */
  mine: z.strictObject({ count: stageCount, needsSomeone: stageCount, failed: stageCount }).exactOptional(),
});
export type BuildStage = z.infer<typeof BuildStageSchema>;

export const BuildWorkflowSchema = z.strictObject({
  /** All versions of one workflow template. */
  familyId: UuidSchema,
  /** The version shown: the project's newest, else the newest readable one. */
  templateId: UuidSchema,
  branchId: UuidSchema,
  revision: RevisionNumberSchema,
  title,
  entity: z.strictObject({ name: z.string().max(60), icon: WorkflowEntityIconSchema }),
  stages: z.array(BuildStageSchema).max(30),
  routes: z.array(BuildRouteSchema).max(600),
  /** Older versions that still have open items, and their branches. */
  olderTemplateIds: z.array(UuidSchema).max(50),
  olderBranchIds: z.array(UuidSchema).max(50).default([]),
  /** False when it is shown only because a linked automation feeds it. */
  saved: z.boolean(),
});
export type BuildWorkflow = z.infer<typeof BuildWorkflowSchema>;

export const BuildTaskSchema = z.strictObject({
  familyId: UuidSchema,
  branchId: UuidSchema,
  title,
  execution: BoardExecutionSchema,
  retryLimit: z.int().min(1).max(MAX_TASK_RETRY_LIMIT).nullable(),
  connectorIds: toolNames,
});
export type BuildTask = z.infer<typeof BuildTaskSchema>;

export const BuildAutomationSchema = z.strictObject({
  id: UuidSchema,
  revision: RevisionNumberSchema,
  title: z.string().max(512),
  /** Whom it runs for when one person runs it. */
  ownerName: title,
  runMode: z.enum(['one_person', 'each_member']),
  /** Whether the viewer runs it. */
  mine: z.boolean().exactOptional(),
  editable: z.boolean(),
  active: z.boolean(),
  schedule: JsonValueSchema,
  timeZone: z.string().max(100),
  nextRunAt: z.string().nullable(),
  /** Null when the template is unreadable or the automation starts a workflow. */
  task: BuildTaskSchema.nullable(),
  /** Only for the viewer's own automations. */
  check: z
    .strictObject({
      mode: z.enum(['per_item', 'batch']),
      tools: toolNames,
      startFrom: z.string(),
      consecutiveFailures: count,
    })
    .nullable(),
  /** Why the automation does not run yet; null once every runner approved it. */
  runnerApproval: z
    .strictObject({
      state: z.enum(['waiting', 'declined']),
      you: z.boolean(),
      names: z.array(z.string().max(512)).max(1000),
      /** The automation that the viewer decides on: their own copy. */
      reviewId: UuidSchema.exactOptional(),
    })
    .nullable()
    .exactOptional(),
});
export type BuildAutomation = z.infer<typeof BuildAutomationSchema>;

export const BuildLinkSchema = z.strictObject({
  workflowFamilyId: UuidSchema,
  taskFamilyId: UuidSchema,
  /** Whether the task creates the workflow's items or moves them. */
  role: z.enum(['create', 'move']),
  stateIds: z.array(UuidSchema).max(30),
});
export type BuildLink = z.infer<typeof BuildLinkSchema>;

/** The process map of one project. */
export const BuildOverviewSchema = z.strictObject({
  projectId: UuidSchema,
  /** At which the saved list was read, for edits of the list. */
  projectRevision: RevisionNumberSchema,
  /** The saved ones, and those that a linked automation feeds. */
  workflows: z.array(BuildWorkflowSchema).max(2 * BUILD_LIST_MAX),
  automations: z.array(BuildAutomationSchema).max(500),
  /** Linked task templates that no automation starts. */
  manualTasks: z.array(BuildTaskSchema).max(200),
  links: z.array(BuildLinkSchema).max(5000),
  /** Saved workflows that this viewer cannot read. */
  unavailable: count,
  /** The whole saved list in order, unreadable ones included, so that an edit keeps them. */
  savedFamilyIds: z.array(UuidSchema).max(BUILD_LIST_MAX).default([]),
});
export type BuildOverview = z.infer<typeof BuildOverviewSchema>;

/** What happened to one item, newest first. */
export const WorkflowRunHistorySchema = z.strictObject({
  workflowId: UuidSchema,
  title: z.string(),
  events: z
    .array(
      z.strictObject({
        at: z.string(),
        kind: z.enum(['created', 'moved', 'fields_changed', 'moved_automatically', 'tasks_finished']),
        actor: z.string().nullable(),
        /** The task whose agent or person made the change. */
        originTask: z.strictObject({ id: UuidSchema, title: z.string() }).nullable(),
        originChat: z.string().nullable(),
        fromStage: z.string().nullable(),
        toStage: z.string().nullable(),
        fields: z.array(z.string()).exactOptional(),
        tasks: z.array(z.string()).exactOptional(),
      }),
    )
    .max(100),
});
export type WorkflowRunHistory = z.infer<typeof WorkflowRunHistorySchema>;

export const AutomationRunsSchema = z.strictObject({
  automationId: UuidSchema,
  runs: z
    .array(
      z.strictObject({
        /** When the run was due. */
        nominalAt: z.string(),
        /** "started" when the run had no check. */
        outcome: z.enum([...AutomationCheckOutcomeSchema.options, 'started']),
        itemCount: count,
        beforeStartCount: count,
        error: JsonValueSchema,
        created: z
          .array(
            z.strictObject({
              id: UuidSchema,
              kind: z.enum(['task', 'workflow']),
              title: z.string(),
              status: z.string().max(60),
            }),
          )
          .max(200),
      }),
    )
    .max(50),
});
export type AutomationRuns = z.infer<typeof AutomationRunsSchema>;

/** One route for each pair of stages, labelled by the first move point between them that a named output leads to. */
export function buildRoutes({ nodes, edges }: WorkflowBoardDefinition): BuildRoute[] {
  const outputNames = new Map(
    nodes
      .flatMap((node) => (node.kind === 'task' ? (node.outputs ?? []) : []))
      .map(({ id, name }) => [id, name]),
  );
  const labels = new Map<string, string>();
  for (const { to, outputId } of edges) {
    const name = outputId === undefined ? undefined : outputNames.get(outputId);
    if (name !== undefined && !labels.has(to)) labels.set(to, name);
  }
  const routes = new Map<string, BuildRoute>();
  for (const node of nodes) {
    if (node.kind !== 'change_state' || node.targetStateId === node.stateId) continue;
    const key = `${node.stateId}>${node.targetStateId}`;
    const label = labels.get(node.id) ?? null;
    const stored = routes.get(key);
    if (stored === undefined || (stored.label === null && label !== null)) {
      routes.set(key, { from: node.stateId, to: node.targetStateId, label });
    }
  }
  return [...routes.values()];
}
