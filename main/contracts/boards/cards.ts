import { z } from 'zod';
import { UuidSchema } from '../values/identifiers.ts';
import { JsonValueSchema } from '../values/json.ts';
import { TASK_RUN_STATUSES, type TaskRunStatus } from '../work-items/task-constants.ts';
import { OffsetDateTimeSchema } from '../values/times.ts';
import { ACCESS_ROLES, DATABASE_EXECUTION_TYPES } from '../work-items/records.ts';
import {
  WorkflowBoardDefinitionSchema,
  WorkflowEntityDataSchema,
  WorkflowEntityDefinitionSchema,
} from './definition.ts';
import { WorkflowEntityIconSchema } from './elements.ts';

export const WorkflowBoardAccessRoleSchema = z.enum(ACCESS_ROLES);

/** Boards call a person's task "human"; the task itself says "user". */
export const BoardExecutionSchema = z.enum(DATABASE_EXECUTION_TYPES);

/** The backend counts no further than 50; 51 says that there are more. */
export const CappedCountSchema = z.int().min(0).max(51);
export const RevisionNumberSchema = z.int().positive();
export const PersonSchema = z.strictObject({ id: UuidSchema, name: z.string() });
const count = z.int().min(0);

/** Whoever looks at a card only needs to know that somebody must act. */
const taskStatus = z
  .string()
  .overwrite((status) =>
    status === 'needs_input' || status === 'needs_review' ? 'needs_attention' : status,
  );

/** The task that needs a person. */
export const CardAttentionSchema = z.strictObject({
  taskId: UuidSchema,
  title: z.string(),
  status: taskStatus,
});

const pipelineFields = {
  branchId: UuidSchema,
  workflowId: UuidSchema,
  branchTitle: z.string(),
  entityName: z.string(),
  entityIcon: WorkflowEntityIconSchema,
  activeCount: CappedCountSchema,
};
export const WorkflowPipelineSummarySchema = z.strictObject(pipelineFields);

export const WorkflowPipelineMetadataSchema = z.strictObject({
  ...pipelineFields,
  definition: WorkflowBoardDefinitionSchema,
  /** Items per column. */
  counts: z.record(UuidSchema, CappedCountSchema),
});

export const WorkflowTemplateVariantSchema = z.strictObject({
  branchId: UuidSchema,
  title: z.string(),
  branchKind: z.enum(['built_in', 'personal', 'standard']),
  ownerName: z.string(),
  revision: RevisionNumberSchema,
  createdAt: z.string(),
  canEdit: z.boolean(),
  canDelete: z.boolean(),
  canShare: z.boolean(),
  pipeline: WorkflowPipelineSummarySchema.nullable().exactOptional(),
});

export const WorkflowTemplateFamilySchema = z.strictObject({
  defaultBranchId: UuidSchema,
  activeCount: CappedCountSchema.exactOptional(),
  variants: z.array(WorkflowTemplateVariantSchema).min(1),
});

export const WorkflowCatalogueItemSchema = z.strictObject({
  id: UuidSchema,
  title: z.string(),
  description: z.string(),
  revision: RevisionNumberSchema,
  completedAt: z.string().nullable(),
  archivedAt: z.string().nullable(),
  totalTaskCount: count,
  finalTaskCount: count,
  canComplete: z.boolean(),
  collaborators: z.array(PersonSchema).max(2),
  collaboratorCount: count,
  /** The workflow's shared folder as stored; its readers check it. */
  unifiedWorkspace: JsonValueSchema.exactOptional(),
  pipeline: WorkflowPipelineSummarySchema.nullable(),
  templateBranchId: UuidSchema.nullable().exactOptional(),
  emptyTemplate: z.boolean().exactOptional(),
  templateFamily: WorkflowTemplateFamilySchema.nullable().exactOptional(),
});

/** The item's current task. */
const FooterTaskSchema = z.strictObject({
  taskId: UuidSchema,
  title: z.string(),
  status: taskStatus,
  execution: BoardExecutionSchema,
  /** A status that only a newer backend knows reads as none. */
  runStatus: z.string().nullable().transform(knownRunStatus).exactOptional(),
  executionError: z.string().max(200).nullable().exactOptional(),
  /** Whom the task waits on: its reviewer while in review, else its owner. */
  owner: PersonSchema.exactOptional(),
});

const cardFields = {
  workflowId: UuidSchema,
  title: z.string(),
  entity: WorkflowEntityDefinitionSchema.exactOptional(),
  createdAt: OffsetDateTimeSchema.exactOptional(),
  revision: RevisionNumberSchema,
  data: WorkflowEntityDataSchema,
  completed: z.boolean(),
  owners: z.array(PersonSchema).max(600),
  attention: CardAttentionSchema.nullable(),
  footerTask: FooterTaskSchema.nullable().exactOptional(),
  /** The open tasks that wait on a person, oldest first. */
  attentionTaskIds: z.array(UuidSchema).max(600).exactOptional(),
  canArchive: z.boolean().exactOptional(),
};

/** One item on a board. */
export const WorkflowPipelineCardSchema = z.strictObject(cardFields);

export const WorkflowPipelinePageCardSchema = z.strictObject({ ...cardFields, stateId: UuidSchema });
export type WorkflowPipelinePageCard = z.infer<typeof WorkflowPipelinePageCardSchema>;

function knownRunStatus(status: string | null): TaskRunStatus | null {
  return TASK_RUN_STATUSES.find((known) => known === status) ?? null;
}
