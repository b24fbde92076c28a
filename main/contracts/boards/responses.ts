/*
 * Checks what the workflow board backend sends back and gives it its types. One strict envelope
 * serves the board requests, its parts optional or defaulted, so a reader takes the part that
 * belongs to the action it sent. The run search and the list of project members have schemas of
 * their own. The strict objects refuse unknown keys, so a key newly sent in one of them fails the
 * whole answer until it is added here. Parsing also changes data: defaults fill in missing keys,
 * and a card's attention status of needs_input or needs_review becomes needs_attention.
 */
import { z } from 'zod';
import { UuidSchema } from '../values/identifiers.ts';
import {
  CappedCountSchema,
  CardAttentionSchema,
  PersonSchema,
  RevisionNumberSchema,
  WorkflowBoardAccessRoleSchema,
  WorkflowCatalogueItemSchema,
  WorkflowPipelineCardSchema,
  WorkflowPipelineMetadataSchema,
  WorkflowPipelinePageCardSchema,
} from './cards.ts';
import {
  WorkflowBoardCompatibilitySchema,
  WorkflowBoardDefinitionSchema,
  WorkflowEntityDataSchema,
  WorkflowEntityValueSchema,
} from './definition.ts';
import { WorkflowEntityIconSchema } from './elements.ts';

/**
 * Has the same limit of 256 characters as the text position that the catalogue and page requests
 * take as "after", so a cursor from an answer can be sent back unchanged.
 */
const cursor = z.string().max(256).nullable();
/**
 * May be left out, but a key that is present with the value undefined is refused.
 */
const fieldNames = z.array(z.string()).max(50).exactOptional();

/** The state of one item, for its detail view and for finishing its tasks. */
export const WorkflowBoardContextSchema = z.strictObject({
  workflowId: UuidSchema,
  branchId: UuidSchema,
  revision: RevisionNumberSchema,
  stateId: UuidSchema,
  definition: WorkflowBoardDefinitionSchema,
  data: WorkflowEntityDataSchema,
  /** The item's values when it was launched. */
  snapshot: WorkflowEntityDataSchema,
  selectedTasks: z.record(UuidSchema, UuidSchema).default({}),
  /** By flow node. "ready" and "done" lie on the item's path; "inactive" and "skipped" count as closed. */
  nodeStates: z.record(UuidSchema, z.enum(['pending', 'ready', 'done', 'inactive', 'skipped'])),
  taskIds: z.record(UuidSchema, UuidSchema),
  taskTitles: z.record(UuidSchema, z.string()).default({}),
  editable: z.boolean(),
  manage: z.boolean(),
  currentUserId: UuidSchema.nullable().default(null),
  /** By column: who owns or reviews the item's tasks there, sorted. */
  stateOwnerIds: z.record(UuidSchema, z.array(UuidSchema)).default({}),
});
/**
 * The type after parsing: selectedTasks, taskTitles, currentUserId and stateOwnerIds have their
 * defaults by then, so readers need not test them for undefined.
 */
export type WorkflowBoardContext = z.infer<typeof WorkflowBoardContextSchema>;

/** What the backend reports when a launched item's identity meets an existing item. */
export const WorkflowIdentityMatchSchema = z.strictObject({
  matchedExisting: UuidSchema.exactOptional(),
  archivedMatch: UuidSchema.exactOptional(),
  /** Fields filled in from the existing item. */
  filled: fieldNames,
  notFilled: fieldNames,
  differing: z
    .array(
      z.strictObject({
        field: z.string(),
        existing: WorkflowEntityValueSchema,
        yours: WorkflowEntityValueSchema,
      }),
    )
    .max(50)
    .exactOptional(),
});
export type WorkflowIdentityMatch = z.infer<typeof WorkflowIdentityMatchSchema>;

/**
 * One entry of "items". It carries its whole board definition along with the values, so it can be
 * shown without a second lookup. A missing branchTitle, owners or attention becomes '', [] or
 * null.
 */
const BoardItemSchema = z.strictObject({
  workflowId: UuidSchema,
  branchId: UuidSchema,
  title: z.string(),
  branchTitle: z.string().default(''),
  owners: z.array(PersonSchema).default([]),
  attention: CardAttentionSchema.nullable().default(null),
  entityName: z.string(),
  entityIcon: WorkflowEntityIconSchema,
  stateId: UuidSchema,
  stateName: z.string(),
  stateCount: z.int(),
  activeCount: z.int(),
  data: WorkflowEntityDataSchema,
  definition: WorkflowBoardDefinitionSchema,
  completed: z.boolean(),
  archived: z.boolean(),
});

/** An answer fills the fields that its request asks for. */
export const WorkflowBoardResponseSchema = z.strictObject({
  catalogue: z.array(WorkflowCatalogueItemSchema).max(50).exactOptional(),
  catalogueCount: CappedCountSchema.exactOptional(),
  catalogueCursor: cursor.exactOptional(),
  pipeline: WorkflowPipelineMetadataSchema.exactOptional(),
  cards: z.array(WorkflowPipelineCardSchema).max(50).exactOptional(),
  page: z
    .strictObject({ cards: z.array(WorkflowPipelinePageCardSchema).max(50), nextCursor: cursor })
    .exactOptional(),
  definitionLocked: z.boolean().exactOptional(),
  boardCompatibility: WorkflowBoardCompatibilitySchema.exactOptional(),
  replacementBranchId: UuidSchema.exactOptional(),
  migrationPreview: z
    .strictObject({
      definition: WorkflowBoardDefinitionSchema,
      tasks: z.array(z.strictObject({ id: UuidSchema, title: z.string() })),
      optionalCount: z.int().min(0),
      keptRetryTaskId: UuidSchema.nullable(),
      removedRetryTaskIds: z.array(UuidSchema),
    })
    .exactOptional(),
  access: z
    .strictObject({
      branchId: UuidSchema,
      revision: RevisionNumberSchema,
      role: WorkflowBoardAccessRoleSchema,
      members: z.array(
        z.strictObject({ id: UuidSchema, name: z.string(), role: WorkflowBoardAccessRoleSchema }),
      ),
    })
    .nullable()
    .exactOptional(),
  /** Of a change, under the idempotency key it was sent with. */
  receipt: z
    .strictObject({ key: UuidSchema, revision: RevisionNumberSchema, replayed: z.boolean() })
    .exactOptional(),
  identity: WorkflowIdentityMatchSchema.exactOptional(),
  context: WorkflowBoardContextSchema.nullable().default(null),
  items: z.array(BoardItemSchema).default([]),
  nextCursor: UuidSchema.nullable().default(null),
});
/**
 * Even {} parses, giving context null, items [] and nextCursor null, while the optional keys stay
 * absent. The outer nextCursor is a UUID, as the "after" of the list, board and cards requests is;
 * page.nextCursor and catalogueCursor are plain text, so the two kinds must not be mixed.
 */
export type WorkflowBoardResponse = z.infer<typeof WorkflowBoardResponseSchema>;

/**
 * Nothing here has a default: a run without a template or stage must say null. Its attention
 * object is loose, so extra keys pass through, and its status keeps the backend's own word, unlike
 * the attention of a card. The cursor may have 512 characters, as many as the search request
 * accepts.
 */
export const WorkflowRunSearchResponseSchema = z.strictObject({
  runs: z
    .array(
      z.strictObject({
        workflowRunId: UuidSchema,
        title: z.string(),
        templateId: UuidSchema.nullable(),
        templateTitle: z.string().nullable(),
        stageId: UuidSchema.nullable(),
        stageName: z.string().nullable(),
        status: z.enum(['active', 'completed', 'archived']),
        createdAt: z.string(),
        completedAt: z.string().nullable(),
        archivedAt: z.string().nullable(),
        revision: RevisionNumberSchema,
        owners: z.array(PersonSchema),
        attention: z.looseObject({ taskId: UuidSchema, title: z.string(), status: z.string() }).nullable(),
      }),
    )
    .max(50),
  nextCursor: z.string().max(512).nullable(),
});
export type WorkflowRunSearchResponse = z.infer<typeof WorkflowRunSearchResponseSchema>;

/**
 * The limit of 2000 applies to the whole list, as this answer has no cursor to continue from.
 */
export const ProjectWorkOwnersSchema = z.strictObject({
  projectId: UuidSchema,
  members: z
    .array(
      z.strictObject({
        userId: UuidSchema,
        name: z.string().max(240),
        role: z.enum(['manager', 'editor', 'collaborator']),
        /** The record of whoever asks. */
        you: z.boolean(),
      }),
    )
    .max(2000),
});
export type ProjectWorkOwners = z.infer<typeof ProjectWorkOwnersSchema>;
