import { z } from 'zod';
import { UuidSchema } from '../values/identifiers.ts';
import { ChatIdSchema, SHA256_HEX_PATTERN } from '../values/text-forms.ts';
import { RevisionNumberSchema, WorkflowBoardAccessRoleSchema } from './cards.ts';
import { WorkflowEntityDataSchema, WorkflowEntityValueSchema } from './definition.ts';
import { LabelSchema } from './elements.ts';

const FIELD_PAIRS = 'Supply 1–50 field pairs, including unchanged related fields used as read dependencies.';

const flag = z.boolean().exactOptional();
const projectId = UuidSchema.exactOptional();
const query = z.string().max(240).default('');
const limit = z.int().min(1).max(50).default(20);
const archived = z.boolean().default(false);
const lifecycle = z.enum(['active', 'completed', 'archived']).exactOptional();
const afterText = z.string().max(256).nullable().default(null);
const afterId = UuidSchema.nullable().default(null);
const contentHash = z.string().length(64);
const variables = z.record(z.string().max(128), z.string().max(32_768)).default({});

/** The task and the chat on whose behalf a request is made. */
export const WorkflowRequestOriginSchema = z.strictObject({
  taskId: UuidSchema.exactOptional(),
  chatId: ChatIdSchema.exactOptional(),
});

/** What a writer read of an item, so that the backend can refuse a change to an older version. */
const WorkflowItemVersionSchema = z.strictObject({
  revision: RevisionNumberSchema,
  stateId: UuidSchema,
  data: WorkflowEntityDataSchema,
});

const migration = {
  branchId: UuidSchema,
  expectedRevision: RevisionNumberSchema,
  expectedContentHash: contentHash,
};

/** Every read and change of a workflow board. Defaults are filled in before a request leaves the process. */
export const WorkflowBoardRequestSchema = z.discriminatedUnion('action', [
  z.strictObject({
    action: z.literal('catalogue'),
    projectId,
    lifecycle: z.enum(['active', 'viewer', 'completed', 'archived']),
    includeUnassigned: flag,
    includeTemplates: flag,
    catalogueSection: z.enum(['in_use', 'empty']).exactOptional(),
    includeTemplateFamilies: flag,
    query,
    after: afterText,
    limit,
  }),
  z.strictObject({
    action: z.literal('pipeline'),
    projectId,
    branchId: UuidSchema,
    includeCompleted: flag,
    includeEntityDefinition: flag,
    query,
    archived,
    lifecycle,
    /** Counts only the items that this member created. */
    ownerId: UuidSchema.exactOptional(),
  }),
  z.strictObject({
    action: z.literal('pipeline.page'),
    projectId,
    branchId: UuidSchema,
    includeTaskRunState: flag,
    omitFooterTask: flag,
    stateId: UuidSchema.exactOptional(),
    ownerId: UuidSchema.exactOptional(),
    /** The viewer's own items; answered from local data only, in place of `ownerId`. */
    mine: flag,
    lifecycle: z.enum(['active', 'archived']).default('active'),
    query,
    after: afterText,
    limit,
  }),
  z.strictObject({
    action: z.literal('cards'),
    projectId,
    includeCardActions: flag,
    includeTaskRunState: flag,
    branchId: UuidSchema,
    stateId: UuidSchema,
    includeCreatedAt: flag,
    includeEntityDefinition: flag,
    query,
    archived,
    lifecycle,
    after: afterId,
    limit,
  }),
  z.strictObject({ action: z.literal('template.status'), branchId: UuidSchema }),
  z.strictObject({ action: z.literal('template.migration.preview'), ...migration }),
  z.strictObject({ action: z.literal('template.migrate'), ...migration }),
  z.strictObject({ action: z.literal('access'), branchId: UuidSchema }),
  z.strictObject({
    action: z.literal('launch'),
    projectId,
    templateId: UuidSchema,
    expectedRevision: RevisionNumberSchema,
    expectedContentHash: z.string().regex(SHA256_HEX_PATTERN),
    title: LabelSchema.exactOptional(),
    data: WorkflowEntityDataSchema,
    variables,
    origin: WorkflowRequestOriginSchema.exactOptional(),
    /** Owns the tasks that have no saved owner; must be a project editor or manager. */
    ownerId: UuidSchema.exactOptional(),
  }),
  z.strictObject({
    action: z.literal('member.update'),
    branchId: UuidSchema,
    expectedRevision: RevisionNumberSchema,
    userId: UuidSchema,
    beforeRole: WorkflowBoardAccessRoleSchema.nullable(),
    role: WorkflowBoardAccessRoleSchema.nullable(),
  }),
  z.strictObject({
    action: z.literal('create'),
    projectId,
    templateId: UuidSchema,
    expectedRevision: RevisionNumberSchema,
    expectedContentHash: contentHash,
    title: LabelSchema,
    data: WorkflowEntityDataSchema,
    assignments: z
      .array(
        z.strictObject({ node_id: UuidSchema, owner_id: UuidSchema, reviewer_id: UuidSchema.nullable() }),
      )
      .max(300),
    variables,
  }),
  z.strictObject({ action: z.literal('summaries'), workflowIds: z.array(UuidSchema).min(1).max(100) }),
  z.strictObject({ action: z.literal('list'), projectId, archived, query, after: afterId }),
  z.strictObject({
    action: z.literal('board'),
    projectId,
    branchId: UuidSchema,
    stateId: UuidSchema.nullable().default(null),
    query,
    after: afterId,
    archived,
  }),
  z.strictObject({
    action: z.literal('context'),
    workflowId: UuidSchema.nullable().default(null),
    taskId: UuidSchema.nullable().default(null),
  }),
  z.strictObject({
    action: z.literal('entity.patch'),
    workflowId: UuidSchema,
    before: z.strictObject({ stateId: UuidSchema }),
    patch: z
      .record(
        UuidSchema,
        z.strictObject({ before: WorkflowEntityValueSchema, after: WorkflowEntityValueSchema }),
      )
      .refine((patch) => {
        const pairs = Object.keys(patch).length;
        return pairs >= 1 && pairs <= 50;
      }, FIELD_PAIRS),
  }),
  z.strictObject({
    action: z.literal('entity.update'),
    workflowId: UuidSchema,
    before: WorkflowItemVersionSchema,
    after: WorkflowEntityDataSchema,
  }),
  z.strictObject({
    action: z.literal('move'),
    workflowId: UuidSchema,
    before: WorkflowItemVersionSchema,
    stateId: UuidSchema,
    takeover: z.boolean().default(false),
    /** Sent only for a move made by a person: every route back has its full limit again. */
    resetRouteBacks: flag,
    origin: WorkflowRequestOriginSchema.exactOptional(),
  }),
  z.strictObject({
    action: z.literal('task.complete'),
    workflowId: UuidSchema,
    taskId: UuidSchema,
    expectedRevision: RevisionNumberSchema,
    nextTaskId: UuidSchema.exactOptional(),
    outputId: UuidSchema.exactOptional(),
    score: z.int().min(1).max(5).exactOptional(),
    comment: z.string().max(10_000).exactOptional(),
    outputHash: contentHash.exactOptional(),
  }),
]);
export type WorkflowBoardRequest = z.infer<typeof WorkflowBoardRequestSchema>;
/** A request as its author writes it, before the defaults are filled in. */
export type WorkflowBoardRequestInput = z.input<typeof WorkflowBoardRequestSchema>;

const MUTATIONS: ReadonlySet<WorkflowBoardRequest['action']> = new Set([
  'template.migrate',
  'launch',
  'member.update',
  'create',
  'entity.patch',
  'entity.update',
  'move',
  'task.complete',
]);

/** A request that changes data goes out with an idempotency key and is followed by a refresh. */
export function isWorkflowBoardMutation(request: Pick<WorkflowBoardRequest, 'action'>): boolean {
  return MUTATIONS.has(request.action);
}

export const WorkflowRunSearchRequestSchema = z.strictObject({
  /** The chat's project: set by the host, never chosen by the agent. */
  projectId,
  templateId: UuidSchema.exactOptional(),
  stageId: UuidSchema.exactOptional(),
  query,
  includeCompleted: z.boolean().default(false),
  includeArchived: z.boolean().default(false),
  limit,
  cursor: z.string().min(1).max(512).exactOptional(),
});
export type WorkflowRunSearchRequest = z.infer<typeof WorkflowRunSearchRequestSchema>;
