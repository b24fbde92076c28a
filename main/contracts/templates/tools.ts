/*
 * Composes the request schemas of the template tools for each boundary from shared field objects.
 * A call starts in the agent form, gains an idempotency key in the command form, and reaches the
 * merge form with text edits resolved and other names for some arguments; the plain update forms
 * take whole values and an expected version. Fields are shared by spreading, so a change to a
 * shared object reaches each form that spreads it. `withTemplateArgumentAliases` has to run before
 * the parse, because the strict objects refuse the names it translates.
 */
import { z } from 'zod';
import { TEMPLATE_RUNTIME_TOOL_NAMES } from '../agents/toolsets.ts';
import { WorkflowBoardDefinitionSchema } from '../boards/definition.ts';
import { UuidSchema } from '../values/identifiers.ts';
import { isPlainRecord, type PlainRecord } from '../values/records.ts';
import { ChatIdSchema } from '../values/text-forms.ts';
import { buildViewFields, WorkflowBoardAuthoringSchema } from './board-authoring.ts';
import { TemplateBoardAgentOperationSchema, TemplateBoardOperationSchema } from './board-operations.ts';
import { changePair, samePair } from './changes.ts';
import {
  ContentHashTextSchema,
  CreateTargetSchema,
  expectedVersion,
  LibraryTargetSchema,
  ProjectChoiceSchema,
  ReferenceSchema,
  TaskTargetSchema,
  TemplateTargetSchema,
  VersionedCreateTargetSchema,
} from './targets.ts';
import {
  savedText,
  savedTitle,
  TemplateTaskAgentChangesSchema,
  TemplateTaskChangesSchema,
} from './task-changes.ts';
import {
  taskFieldValues,
  TemplateTaskFieldsSchema,
  TemplateTaskPatchSchema,
  TemplateTaskServerFieldsSchema,
} from './task-fields.ts';
import {
  TemplateEdgeSchema,
  TemplateTaskAgentOperationSchema,
  TemplateTaskOperationSchema,
  TemplateTaskVersionedOperationSchema,
} from './task-operations.ts';

/**
 * Drops the first name and keeps the rest in order, so the result depends on what stands first in
 * TEMPLATE_RUNTIME_TOOL_NAMES: a name put in front of it would vanish here and the former first
 * one would appear.
 */
const [, ...currentToolNames] = TEMPLATE_RUNTIME_TOOL_NAMES;
export const TEMPLATE_TOOL_NAMES = currentToolNames;
/**
 * The `satisfies` clauses below are checked against this type, so a tool added to the list fails
 * to compile until each of those forms has a schema for it.
 */
export type TemplateToolName = (typeof TEMPLATE_TOOL_NAMES)[number];

/** The largest request of one template command. */
export const TEMPLATE_COMMAND_MAX_BYTES = 8 * 1024 * 1024;
/** A larger result leaves no card in the chat. */
export const TEMPLATE_RESULT_MAX_BYTES = 262_144;

const BOARD_OPERATIONS_GUIDANCE =
  'Compact structured edits, made in one commit with the task operations; they cannot be combined with workflow_board in one call. They apply in order: write each before as the element is after the earlier operations of the call. New states and fields are appended with local ids; copy existing ids. Adding or removing a task needs the matching flow node edits. A template already in use needs a fork for state changes. Entity edits apply to future workflows only.';
const VALIDATE_DESCRIPTION =
  'Read-only validation of the same proposal you would save. Checks current permissions, before values, graph and used-template restrictions. Creates no templates, receipts or audit events; success is not a reservation.';
const ARCHIVE_DESCRIPTION =
  'Archive or restore one editable template version with an explicit before/after archived value. Reversible Library cleanup; does not archive live workflows or retarget automations.';

const idempotencyKey = { idempotency_key: UuidSchema };
const project = { project_id: ProjectChoiceSchema.exactOptional() };
/**
 * Already optional, so shapes include it by shorthand; `workflowUpdateFields` needs a before/after
 * pair and wraps the bare `taskFieldValues.description` instead.
 */
const description = taskFieldValues.description.exactOptional();

/**
 * Defaults fill in what the caller omits: a search without limit is parsed to 20, while 0 and 51
 * are refused instead of being clamped.
 */
const searchFields = {
  ...project,
  query: z.string().max(256).default(''),
  type: z.enum(['task_template', 'workflow_template']).exactOptional(),
  after_id: UuidSchema.exactOptional(),
  limit: z.int().min(1).max(50).default(20),
};
const getFields = { target: TemplateTargetSchema };

/**
 * A new task can name up to 200 tasks it depends on, by existing node ids. The merge and plain
 * forms spread this object and then give `definition` or `target` again; the later key wins, so
 * the spread must come first.
 */
const taskCreateFields = {
  ...project,
  target: CreateTargetSchema,
  definition: TemplateTaskFieldsSchema,
  dependencies: z
    .array(
      z.strictObject({
        from_node_id: UuidSchema.describe('Copy a node_id returned by this workflow; never generate an ID.'),
        required: z.literal(true).exactOptional(),
      }),
    )
    .max(200)
    .exactOptional(),
};

/**
 * Generic over the definition, because agents send the plain task fields and the merge form the
 * server ones; the limit and the description stay the same for both.
 */
const taskNodes = <Definition extends z.ZodType>(definition: Definition) =>
  z
    .array(
      z
        .strictObject({ ref: ReferenceSchema, definition })
        .describe('A task definition addressed by its local ref. Ostrel lays out the flow automatically.'),
    )
    .max(200)
    .exactOptional();

/** What a proposal to create carries; saving it also names a project. */
const workflowProposalFields = {
  title: taskFieldValues.title,
  description,
  nodes: taskNodes(TemplateTaskFieldsSchema),
  workflow_board: WorkflowBoardAuthoringSchema.describe(
    'Required for every new workflow, drafts included. Use a single state where several are not needed. The workflow and its task definitions are created in one step. The ref of each entry of nodes names a task; unique local refs name new entity fields, states, control nodes, outputs and edges, whose UUIDs the backend generates. Execution connections belong in its edges, not in the legacy dependencies.',
  ),
  dependencies: z
    .array(TemplateEdgeSchema)
    .max(400)
    .describe(
      'Legacy field retained for compatibility; omit it for new workflows. Node order creates no sequence.',
    )
    .exactOptional(),
  ...buildViewFields,
};

/**
 * Before values are checked by `savedTitle` and `savedText`, after values by the rules for new
 * input, so a saved value can be quoted even where it would not be accepted as a new one. The
 * board's before may be null, which lets an update give a board to a template without one.
 */
const workflowUpdateFields = {
  workflow_template_id: UuidSchema,
  title: changePair(savedTitle, taskFieldValues.title).exactOptional(),
  description: changePair(savedText, taskFieldValues.description).exactOptional(),
  workflow_board: changePair(WorkflowBoardDefinitionSchema.nullable(), WorkflowBoardAuthoringSchema)
    .describe(
      'Copy the exact before and after definitions from the last read and keep existing ids. Give outputs names and let edges name their outputId. Use node.add refs for new tasks and unique local refs for new entity fields, states, control nodes, output ports and edges; the backend generates their ids in the same commit. Put execution connections in its edges, not in dependency operations. Disconnect all but one occupied output before deleting a decision.',
    )
    .exactOptional(),
  ...buildViewFields,
};
/**
 * A list that is sent must hold 1 to 1000 operations; an update without board edits leaves the key
 * out.
 */
const boardOperations = <Operation extends z.ZodType>(operation: Operation) =>
  z.array(operation).min(1).max(1000).describe(BOARD_OPERATIONS_GUIDANCE).exactOptional();
/**
 * An empty list is accepted here, unlike for board operations. Making the key optional is left to
 * the callers, as the agent form adds its own description first.
 */
const taskOperations = <Operation extends z.ZodType>(operation: Operation) => z.array(operation).max(1000);

const agentWorkflowUpdateFields = {
  ...workflowUpdateFields,
  board_operations: boardOperations(TemplateBoardAgentOperationSchema),
  task_operations: taskOperations(TemplateTaskAgentOperationSchema)
    .describe(
      "Add, edit or remove the workflow's tasks and legacy dependencies, atomic with board_operations. Operations apply in order.",
    )
    .exactOptional(),
};
/**
 * The task list is called `operations` here and `task_operations` in the agent form, so a command
 * has to be rewritten for this form, not just passed on.
 */
const mergeWorkflowUpdateFields = {
  ...workflowUpdateFields,
  board_operations: boardOperations(TemplateBoardOperationSchema),
  operations: taskOperations(TemplateTaskOperationSchema).exactOptional(),
};

const agentTaskUpdateFields = { target: TaskTargetSchema, patch: TemplateTaskAgentChangesSchema };
const forkFields = { ...project, target: LibraryTargetSchema };
/**
 * One object serves as source_version for agents and as before in the merge form, so revision and
 * hash travel together. The lowest revision is 1.
 */
const sourceVersion = z.strictObject({
  revision: z.int().positive(),
  content_hash: ContentHashTextSchema,
});
const agentForkFields = {
  ...forkFields,
  source_version: sourceVersion.describe(
    'Copy source_version exactly from get. The copy fails if the template changed since you read it.',
  ),
};
const AGENT_FORK_DESCRIPTION =
  'Duplicate this exact readable template version into an editable copy the user owns. Does not copy running workflows, automations or shares.';
const archiveFields = { target: LibraryTargetSchema, archived: samePair(z.boolean()) };

/**
 * Takes raw shapes rather than finished schemas, so the arguments are made strict here for each
 * caller. `action` picks the branch: an 'update' proposal is checked against the update fields
 * alone, and its faults come from that branch only.
 */
function validation<Create extends z.ZodRawShape, Update extends z.ZodRawShape>(
  create: Create,
  update: Update,
) {
  return z
    .strictObject({
      proposal: z.discriminatedUnion('action', [
        z.strictObject({ action: z.literal('create'), arguments: z.strictObject(create) }),
        z.strictObject({ action: z.literal('update'), arguments: z.strictObject(update) }),
      ]),
    })
    .describe(VALIDATE_DESCRIPTION);
}

/**
 * These tools save nothing, so the agent and command forms share them as they are, without a key.
 * The merge form takes over search and get but builds its own validation, since its proposals have
 * other fields.
 */
const reads = {
  ostrel_templates_search: z.strictObject(searchFields),
  ostrel_templates_get: z.strictObject(getFields),
  ostrel_templates_workflow_validate: validation(workflowProposalFields, agentWorkflowUpdateFields),
};

/** What an agent writes. The plugin adds the idempotency key of each changing call. */
export const TEMPLATE_AGENT_TOOL_SCHEMAS = {
  ...reads,
  ostrel_templates_task_create: z.strictObject(taskCreateFields),
  ostrel_templates_task_update: z.strictObject(agentTaskUpdateFields),
  ostrel_templates_workflow_create: z.strictObject({ ...project, ...workflowProposalFields }),
  ostrel_templates_workflow_update: z.strictObject(agentWorkflowUpdateFields),
  ostrel_templates_fork: z.strictObject(agentForkFields).describe(AGENT_FORK_DESCRIPTION),
  ostrel_templates_archive: z.strictObject(archiveFields).describe(ARCHIVE_DESCRIPTION),
} satisfies Record<TemplateToolName, z.ZodType>;

/** What the main process accepts from the plugin. */
export const TEMPLATE_COMMAND_TOOL_SCHEMAS = {
  ...reads,
  ostrel_templates_task_create: z.strictObject({ ...taskCreateFields, ...idempotencyKey }),
  ostrel_templates_task_update: z.strictObject({ ...agentTaskUpdateFields, ...idempotencyKey }),
  ostrel_templates_workflow_create: z.strictObject({
    ...project,
    ...workflowProposalFields,
    ...idempotencyKey,
  }),
  ostrel_templates_workflow_update: z.strictObject({ ...agentWorkflowUpdateFields, ...idempotencyKey }),
  ostrel_templates_fork: z
    .strictObject({ ...agentForkFields, ...idempotencyKey })
    .describe(AGENT_FORK_DESCRIPTION),
  ostrel_templates_archive: z
    .strictObject({ ...archiveFields, ...idempotencyKey })
    .describe(ARCHIVE_DESCRIPTION),
} satisfies Record<TemplateToolName, z.ZodType>;

const mergeProposalFields = {
  ...workflowProposalFields,
  nodes: taskNodes(TemplateTaskServerFieldsSchema),
};

/** What the backend takes: text edits resolved, dependency mentions added, every change with its earlier value. */
export const TEMPLATE_MERGE_TOOL_SCHEMAS = {
  ostrel_templates_search: reads.ostrel_templates_search,
  ostrel_templates_get: reads.ostrel_templates_get,
  ostrel_templates_task_create: z.strictObject({
    ...taskCreateFields,
    definition: TemplateTaskServerFieldsSchema,
    ...idempotencyKey,
  }),
  ostrel_templates_task_update: z.strictObject({
    target: TaskTargetSchema,
    patch: TemplateTaskChangesSchema,
    ...idempotencyKey,
  }),
  ostrel_templates_workflow_create: z.strictObject({ ...project, ...mergeProposalFields, ...idempotencyKey }),
  ostrel_templates_workflow_update: z.strictObject({ ...mergeWorkflowUpdateFields, ...idempotencyKey }),
  ostrel_templates_workflow_validate: validation(mergeProposalFields, mergeWorkflowUpdateFields),
  ostrel_templates_fork: z
    .strictObject({ ...forkFields, before: sourceVersion, ...idempotencyKey })
    .describe(
      'Duplicate this exact readable template version into an owned editable branch. Copy before from source_version in get.',
    ),
  ostrel_templates_archive: TEMPLATE_COMMAND_TOOL_SCHEMAS.ostrel_templates_archive,
} satisfies Record<TemplateToolName, z.ZodType>;

/** The plain forms behind these: whole values, guarded by the version that was read. */
export const TEMPLATE_TOOL_SCHEMAS = {
  ostrel_templates_search: reads.ostrel_templates_search,
  ostrel_templates_get: reads.ostrel_templates_get,
  ostrel_templates_task_create: z.strictObject({
    ...taskCreateFields,
    target: VersionedCreateTargetSchema,
    ...idempotencyKey,
  }),
  ostrel_templates_task_update: z.strictObject({
    target: TaskTargetSchema,
    ...expectedVersion,
    patch: TemplateTaskPatchSchema,
    ...idempotencyKey,
  }),
  ostrel_templates_workflow_create: TEMPLATE_COMMAND_TOOL_SCHEMAS.ostrel_templates_workflow_create,
  ostrel_templates_workflow_update: z.strictObject({
    workflow_template_id: UuidSchema,
    ...expectedVersion,
    title: taskFieldValues.title.exactOptional(),
    description,
    workflow_board: WorkflowBoardDefinitionSchema.exactOptional(),
    operations: taskOperations(TemplateTaskVersionedOperationSchema).exactOptional(),
    ...buildViewFields,
    ...idempotencyKey,
  }),
};

/** The one request from the plugin to the main process; the arguments are checked against the tool's own form. */
export const TemplateInvocationSchema = z.strictObject({
  sessionId: ChatIdSchema,
  callId: z.string().min(1).max(256),
  tool: z.enum(TEMPLATE_TOOL_NAMES),
  arguments: z.unknown(),
});
/**
 * `arguments` has type unknown here, so it must be parsed with the schema of `tool` before use.
 */
export type TemplateInvocation = z.infer<typeof TemplateInvocationSchema>;

/** The backend's names for arguments that agents know under another one; they read them in older guides and errors. */
const ARGUMENT_ALIASES: Partial<Record<TemplateToolName, readonly [alias: string, name: string]>> = {
  ostrel_templates_workflow_update: ['operations', 'task_operations'],
  ostrel_templates_fork: ['before', 'source_version'],
};

/**
 * Works on input of any shape, since it runs before validation: what is not a plain record, or
 * needs no renaming, comes back with its content unchanged, and the schema can then report what is
 * wrong with it.
 */
export function withTemplateArgumentAliases(tool: TemplateToolName, input: unknown): unknown {
  if (!isPlainRecord(input)) return input;
  if (tool === 'ostrel_templates_workflow_validate') {
    const { proposal } = input;
    // Only an update proposal has an argument with an alias, so create proposals and malformed
    // ones are returned as they came.
    if (!isPlainRecord(proposal) || proposal['action'] !== 'update') return input;
    // An update proposal has the arguments of the update tool, so that tool's alias applies:
    // {operations: []} becomes {task_operations: []}. The recursion goes one level, as the tool
    // passed on is no longer validate.
    const update = withTemplateArgumentAliases('ostrel_templates_workflow_update', proposal['arguments']);
    return { ...input, proposal: { ...proposal, arguments: update } };
  }
  const alias = ARGUMENT_ALIASES[tool];
  return alias === undefined ? input : renamed(input, ...alias);
}

function renamed(input: PlainRecord, alias: string, name: string): PlainRecord {
  // If both names are there, renaming would overwrite one value with the other, so both are left
  // in place and the strict schema refuses the alias.
  if (!Object.hasOwn(input, alias) || Object.hasOwn(input, name)) return input;
  // Takes the alias out and adds its value under the known name: {target: t, before: v} becomes
  // {target: t, source_version: v}. The input object itself is left as it was.
  const { [alias]: value, ...rest } = input;
  return { ...rest, [name]: value };
}
