/*
 * Lets agents change the field values of a workflow run, launch a run or move one to another
 * stage. Each tool translates its snake_case input into a board request and hands it to changeRun,
 * which sends it through the workflowBoard port with the idempotency key and turns the answer into
 * the shared output and a mutation receipt. The tools differ in what guards the write: old field
 * values and the stage for an update, template revision and content hash for a launch, run
 * revision and stage for a move.
 */
import { z } from 'zod';
import { WorkflowEntityDataSchema, WorkflowEntityValueSchema } from '../../../contracts/boards/definition.ts';
import { LabelSchema } from '../../../contracts/boards/elements.ts';
import { RevisionSchema, UuidSchema, WorkflowIdSchema } from '../../../contracts/values/identifiers.ts';
import { isWholeNumberWithin } from '../../../contracts/values/records.ts';
import { ContentHashSchema } from '../../../contracts/values/text-forms.ts';
import { nextAction } from '../../envelope.ts';
import { ProductMcpApplicationError, refusal } from '../../errors.ts';
import type { AgentBoardRequest } from '../../ports.ts';
import { ProjectChoiceSchema } from '../input-fields.ts';
import { example, EXAMPLE_RECORD_ID, found, writeTool, type ToolCall } from '../tool.ts';
import { workflowIdentityWarnings } from './identity-warnings.ts';
import { stageName } from './view.ts';

const EXAMPLE_STAGE_ID = '70000000-0000-4000-8000-000000000002';

/**
 * Shared by update and move. A launch has its own text, since its follow-up is watching progress
 * and not another change.
 */
const WORKFLOW_RUN_CHANGED_NEXT = nextAction(
  'agent',
  'workflow_runs.get',
  'Saved. Read workflow_runs.get again before another move or field change; a replayed receipt may describe an older state.',
);

/**
 * changeRun builds this shape for all three tools. The objects are strict, so a key added there
 * must be declared here too.
 */
const ProductMcpWorkflowRunChangeSchema = z.strictObject({
  workflow_run: z.strictObject({
    workflow_run_id: UuidSchema,
    revision: z.int().positive(),
    stage_id: z.string(),
    stage_name: z.string().nullable(),
  }),
  stages: z.array(z.strictObject({ stage_id: z.string(), name: z.string(), final: z.boolean() })).max(30),
});

const runId = WorkflowIdSchema.describe('Copy workflow_run_id from workflow_runs.get.');

/**
 * Sends one board command and checks that the answer belongs to it. The identity part is passed on
 * untouched; the launch tool reads it, while update and move leave it aside.
 */
async function changeRun(request: AgentBoardRequest, key: string, { ports, signal, scope, write }: ToolCall) {
  // Only the port call sits inside write. The checks and mapping below stay outside, so that an
  // error in them counts as coming after a committed write and not as a write with an unknown
  // result.
  const { receipt, context, identity } = await write(() => ports.workflowBoard(request, key, signal, scope));
  // The receipt must carry this call's key in lower case: a key sent as "AB-1" needs a receipt for
  // "ab-1". A missing receipt fails the same comparison, and a missing context fails too, because
  // the run's new state is read from it.
  if (receipt?.key !== key.toLowerCase() || !context) throw new ProductMcpApplicationError('internal');
  const { workflowId, revision, stateId, definition } = context;
  const data = {
    workflow_run: {
      workflow_run_id: workflowId,
      revision,
      stage_id: stateId,
      stage_name: stageName(context),
    },
    stages: definition.states.map(({ id, name, final }) => ({ stage_id: id, name, final })),
  };
  // The revision here is the receipt's, while the one in data comes from the context. The audit id
  // is derived from the key alone, so a replay under the same key names the same event.
  const mutation = {
    idempotency_key: receipt.key,
    authoritative_revision: receipt.revision,
    audit_event_id: `workflow-board-command:${receipt.key}`,
    replayed: receipt.replayed,
  };
  return { data, mutation, identity };
}

/**
 * The limit of 1 to 50 counts every pair, changed or not: the example below uses two of the 50,
 * although its second pair only guards a value. An empty fields object is refused before execute
 * runs.
 */
const updateFields = writeTool({
  description: [
    "Change a workflow run's live field values. Read workflow_runs.get first and copy workflow_run_id and the current stage_id.",
    'fields is keyed by field_id from workflow_runs.get fields, never display names. Send only changed fields as {before:<value you read>,after:<new value>}; omitted fields stay unchanged. Use before:null for an empty value; after:null clears an optional one. Add a related field your decision depends on as an equal before/after pair to guard it. Lists are compared and replaced whole. Independent edits merge; a changed dependency, an overlapping edit or a stage change rejects the whole batch, and already-applied values succeed. Required fields and types still apply; 0 and false are valid.',
    'Change the stage with workflow_runs.move and start new runs with workflow_runs.launch. Ask for missing values through the question tool. Timeouts and unavailable errors are connection problems, not wrong before values.',
    example({
      workflow_run_id: EXAMPLE_RECORD_ID,
      stage_id: EXAMPLE_STAGE_ID,
      fields: {
        '70000000-0000-4000-8000-000000000010': { before: 10, after: 12 },
        '70000000-0000-4000-8000-000000000011': { before: false, after: false },
      },
    }),
  ],
  input: z.strictObject({
    workflow_run_id: runId,
    stage_id: UuidSchema.describe("The run's current stage, from the same read."),
    fields: z
      .record(
        UuidSchema,
        z.strictObject({ before: WorkflowEntityValueSchema, after: WorkflowEntityValueSchema }),
      )
      .refine(
        (fields) => isWholeNumberWithin(Object.keys(fields).length, 1, 50),
        'Supply 1 to 50 fields, including unchanged related fields used as read dependencies.',
      ),
  }),
  output: ProductMcpWorkflowRunChangeSchema,
  async execute({ workflow_run_id: workflowId, stage_id: stateId, fields, idempotency_key: key }, call) {
    // No run revision is sent. The stage and each field's before value are the guard, so an edit
    // to some other field need not block this one.
    const request = { action: 'entity.patch', workflowId, before: { stateId }, patch: fields } as const;
    const { data, mutation } = await changeRun(request, key, call);
    return { outcome: 'updated', data, mutation, next_action: WORKFLOW_RUN_CHANGED_NEXT };
  },
});

/**
 * The input names no run, because the run id first appears in the answer. The revision and the
 * content hash together pin the template that the agent read.
 */
const launchRun = writeTool({
  description: [
    "Start a new run of a workflow template. Discover the template and read its revision, content hash and entity fields first; supply template_id (not branch_id), expected_revision, expected_content_hash and entity_data keyed by field UUID. Every required field must be explicit even if a saved default exists; missing, null and empty text fail, while 0 and false are valid typed values. Omitted optional values inherit saved defaults; optional null clears them. Referenced {{variables}} go separately in variable_values. title defaults to template title. Tasks with no saved owner go to owner_id (copied from projects.members: managers, editors and collaborators, never viewers; a collaborator you work for may name only themselves), else to the user you work for; an unspecified agent-with-review reviewer is that task's owner. An item matched by its identity keeps its owners. Success creates a run and schedules eligible work, not completed execution. The project (project_id, else this chat's) and its folder are applied automatically. Never create a replacement after an uncertain response; the runtime owns retry identity.",
  ],
  input: z.strictObject({
    project_id: ProjectChoiceSchema,
    template_id: UuidSchema.describe(
      'The workflow template id from ostrel_templates_get, not its branch_id.',
    ),
    expected_revision: RevisionSchema,
    expected_content_hash: ContentHashSchema,
    entity_data: WorkflowEntityDataSchema.describe('Field values keyed by field id.'),
    title: LabelSchema.exactOptional(),
    variable_values: z
      .record(z.string().max(128), z.string().max(32_768))
      .default({})
      .describe('One value for each variable that the template references.'),
    owner_id: UuidSchema.describe(
      "Who owns the new run's tasks that have no saved owner: a user_id from projects.members. Omit for the user you work for.",
    ).exactOptional(),
  }),
  output: ProductMcpWorkflowRunChangeSchema,
  async execute({ title, owner_id: ownerId, ...input }, call) {
    // title and ownerId are left out as keys when absent, not sent as undefined. variables is
    // present in each request, because the schema fills in an empty object.
    const request: AgentBoardRequest = {
      action: 'launch',
      templateId: input.template_id,
      expectedRevision: input.expected_revision,
      expectedContentHash: input.expected_content_hash,
      data: input.entity_data,
      variables: input.variable_values,
      ...(title && { title }),
      ...(ownerId && { ownerId }),
    };
    const { data, mutation, identity } = await changeRun(request, input.idempotency_key, call);
    // identity can be absent; the outcome is then "launched" and the warnings list is empty. A
    // match with an existing item is still a success, told apart by the outcome and explained in
    // the warnings.
    return {
      outcome: identity?.matchedExisting ? 'matched_existing' : 'launched',
      data,
      mutation,
      warnings: workflowIdentityWarnings(identity),
      next_action: nextAction(
        'agent',
        'workflow_runs.get',
        'Read the returned workflow_run_id with workflow_runs.get to follow progress. Task execution and human review follow the saved template settings; do not launch again to check progress.',
      ),
    };
  },
});

const moveRun = writeTool({
  description: [
    'Move a workflow run to another stage. Runs normally change stage on their own as their tasks complete, so a manual move is non-standard.',
    'Move without asking only when the user asked for this move, in the chat or in the saved task, template or automation instructions you follow. Otherwise first ask through the question tool, naming the run and both stages.',
    'A completed or archived run cannot move: check status first. Entering a stage, forward or back, runs its finished and failed tasks again; running tasks keep running and eligible destination tasks start. Moving forward skips unstarted work in the stages left behind; moving back returns later stages to not yet reached. A run that reached its end cannot move back.',
    'On a conflict, read workflow_runs.get again and reassess; never just copy the newer revision to force the move.',
    example({
      workflow_run_id: EXAMPLE_RECORD_ID,
      expected_revision: 3,
      from_stage_id: EXAMPLE_STAGE_ID,
      to_stage_id: '70000000-0000-4000-8000-000000000003',
    }),
  ],
  input: z.strictObject({
    workflow_run_id: runId,
    expected_revision: RevisionSchema,
    from_stage_id: UuidSchema.describe('The current stage, as you read it.'),
    to_stage_id: UuidSchema.describe("A stage id from the board's states, never a name."),
    takeover: z
      .boolean()
      .default(false)
      .describe('Workflow managers only: also assign unstarted destination tasks to the user you work for.'),
  }),
  output: ProductMcpWorkflowRunChangeSchema,
  async execute({ workflow_run_id: workflowId, from_stage_id: from, to_stage_id: to, ...input }, call) {
    // Refused before the first port call, so a move to the same stage neither reads nor writes
    // anything.
    if (from === to) throw refusal('invalid_argument', 'workflow_state_unchanged');
    const read = { action: 'context', workflowId, taskId: null } as const;
    // This preparatory read has no key and stays outside write, so a failure here is not taken for
    // an uncertain move. If there is no context, found throws not_found and no move is sent.
    const { context } = await call.ports.workflowBoard(read, null, call.signal, call.scope);
    // Revision and stage guard the move; the field values are always the current ones.
    const before = { revision: input.expected_revision, stateId: from, data: found(context).data };
    // The revision in the context just read is deliberately not used: an agent that read revision
    // 3 still sends 3 when the run has since reached 4. Taking the fresh number would hide that
    // the agent decided on an older state.
    const request = { action: 'move', workflowId, before, stateId: to, takeover: input.takeover } as const;
    const { data, mutation } = await changeRun(request, input.idempotency_key, call);
    return { outcome: 'moved', data, mutation, next_action: WORKFLOW_RUN_CHANGED_NEXT };
  },
});

/**
 * The texts and next actions above refer to tools by these names, so a renamed key must be changed
 * there as well.
 */
export const workflowRunChangeTools = {
  'workflow_runs.update_fields': updateFields,
  'workflow_runs.launch': launchRun,
  'workflow_runs.move': moveRun,
};
