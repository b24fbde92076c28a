// The backend's refusals of task commands, as reasons and hints that an agent can act on.
import { z } from 'zod';
import type { CloudSupabaseError } from '../../cloud/errors.ts';
import { redactDiagnosticErrorText } from '../../contracts/diagnostics/error-text.ts';
import { containsCredentialLikeValue } from '../../contracts/safety/credentials.ts';
import {
  LiveTaskFieldConflictsSchema,
  LiveTaskFieldsSchema,
  liveTaskTemplateFieldIssue,
} from '../../contracts/templates/live-task.ts';
import { parseJson } from '../../contracts/values/json.ts';
import { isWholeNumberWithin } from '../../contracts/values/records.ts';
import { ProductMcpApplicationError, refusal, type FailureDetails } from '../../product-tools/errors.ts';
import type { ProductTaskCommand } from '../../product-tools/ports.ts';
import { fieldConflict } from './task-checks.ts';

/**
 * Keyed by the backend's exact message and used for both create and update, through
 * authoringRefusal.
 */
const AUTHORING_HINTS = new Map([
  [
    'task_schedule_must_be_future',
    'Use a future scheduled_for timestamp including Z or a UTC offset. No changes were saved.',
  ],
  [
    'invalid_task_schedule',
    'Only agent/agent_review tasks support scheduled_for; include a date, time and UTC offset.',
  ],
  ['instructions_required', 'Supply nonempty instructions for agent/agent_review work.'],
  [
    'guide_not_available',
    'Select an existing readable task template with a guide, or omit guide_source_template_id.',
  ],
]);

/**
 * Keyed by the backend's exact message. One that is not listed gets no explanation here and takes
 * the general translation in TaskCommands.
 */
const TASK_SKIP_REFUSALS = new Map([
  ['task_not_in_workflow', 'Only tasks of a workflow item can be skipped. Nothing was skipped.'],
  ['task_is_terminal', 'The task is already completed or cancelled. Nothing was skipped.'],
  ['task_archived', 'Archived tasks cannot be skipped. Nothing was skipped.'],
  [
    'task_superseded',
    "This is an earlier run of the step. Read workflow_runs.get for the step's current task.",
  ],
  [
    'task_agent_running',
    'An agent is working on this task or waiting for an answer. Ask its owner to stop it or answer it first. Nothing was skipped.',
  ],
  [
    'task_run_superseded',
    'Your run of this task is no longer current. Read tasks.get again. Nothing was skipped.',
  ],
  [
    'workflow_task_not_on_active_path',
    "The item's path does not go through this step, or it is already done. Nothing was skipped.",
  ],
  [
    'task_skip_choice_needs_active_step',
    'A step with several ways forward can be skipped only once the item reaches it. Nothing was skipped.',
  ],
  [
    'output_required',
    "This step has several ways forward: supply output_id from the task's node outputs in workflow_runs.get workflow_board.",
  ],
  ['task_has_no_switch', 'This step has one way forward: omit output_id.'],
  ['cancel_task_share_before_execution', 'The task is being handed over to someone. Nothing was skipped.'],
  ['task_skip_reason_required', 'Give a short reason (up to 500 characters).'],
]);

/**
 * Must appear twice in a refusal, as its message and as the code within its details, before the
 * path in those details is used.
 */
const FORBIDDEN_FIELD = 'forbidden_or_unknown_field';
/**
 * The field names follow, separated by commas, as in task_field_conflict:title,priority.
 */
const FIELD_CONFLICT_PREFIX = 'task_field_conflict:';

/** Undefined for a failure that has no words of its own. */
export function explainTaskRefusal(
  kind: ProductTaskCommand['kind'],
  error: CloudSupabaseError,
): ProductMcpApplicationError | undefined {
  const { message } = error;
  // Hints depend on the command as well as on the message. Kinds without a case of their own yield
  // undefined, and TaskCommands then translates the error in the general way.
  switch (kind) {
    case 'task.create':
      return authoringRefusal(error, 'definition', taskCreateErrorDetails(error));
    case 'task.update':
      // The two look for different messages, so updateRefusal gets its turn only when the
      // authoring hints have nothing to say.
      return authoringRefusal(error, 'patch', {}) ?? updateRefusal(error);
    case 'task.cancel': {
      const hint =
        'The agent task is no longer Not started. Read tasks.get again; use desktop task actions to stop active execution.';
      // checkCancellation refuses the same thing beforehand, but an agent can start the task
      // between that check and the write.
      const started = message === 'agent_task_not_cancellable_before_start';
      return started ? refusal('failed_precondition', message, hint) : undefined;
    }
    case 'task.skip': {
      const hint = TASK_SKIP_REFUSALS.get(message);
      // Both concern output_id, which the caller can correct in the call itself, so they are told
      // as a wrong argument and not as a state of the task.
      const isArgument = message === 'output_required' || message === 'task_has_no_switch';
      return hint
        ? refusal(isArgument ? 'invalid_argument' : 'failed_precondition', message, hint)
        : undefined;
    }
    default:
      return undefined;
  }
}

/**
 * root is the argument that the backend's path has to start with: /definition/ for a create,
 * /patch/ for an update. Undefined means that the error is no authoring refusal and the caller
 * should look further.
 */
function authoringRefusal(error: CloudSupabaseError, root: string, backend: FailureDetails) {
  const { message: reason, providerCode } = error;
  if (providerCode === 'PT400' && reason === FORBIDDEN_FIELD) {
    const place = z.object({ code: z.literal(FORBIDDEN_FIELD), path: z.string().startsWith(`/${root}/`) });
    const issue = liveTaskTemplateFieldIssue(parsedDetails(error, 4096, place)?.path ?? '');
    // When no field can be named, the refusal still goes out, with a general hint and no issues.
    const hint =
      issue?.message ?? 'Remove fields not present in the live-task schema. No changes were saved.';
    return new ProductMcpApplicationError('invalid_argument', {
      details: { ...backend, reason, hint },
      issues: issue ? [issue] : [],
    });
  }
  const hint = AUTHORING_HINTS.get(reason);
  if (hint === undefined) return undefined;
  // hint and reason come after the spread, so the backend's details cannot replace them.
  return new ProductMcpApplicationError('invalid_argument', { details: { ...backend, hint, reason } });
}

/**
 * Covers what checkUpdate did not catch, because no fresh copy was at hand or the task changed
 * before the write arrived.
 */
function updateRefusal(error: CloudSupabaseError) {
  const { message } = error;
  if (message === 'task_not_editable_before_start') {
    const hint =
      'Only owned, unarchived standalone tasks in Not started without pending transfers can be edited.';
    return refusal('failed_precondition', message, hint);
  }
  if (!message.startsWith(FIELD_CONFLICT_PREFIX)) return undefined;
  const fields = message.slice(FIELD_CONFLICT_PREFIX.length).split(',');
  // One unknown name makes the whole message unusable, so title,toString is left to the general
  // translation and not reported in part. hasOwn matters here: the in operator would find toString
  // on the prototype.
  if (!fields.every((field) => Object.hasOwn(LiveTaskFieldsSchema.shape, field))) return undefined;
  // Details that cannot be used cost only the values; the names from the message are still
  // reported.
  const conflicts = parsedDetails(error, 32_768, LiveTaskFieldConflictsSchema) ?? [];
  return fieldConflict(fields, conflicts, 'No changes were saved.');
}

/**
 * Undefined when the details are no string, are too long or do not fit the schema. The length is
 * checked first, so an oversized text is not parsed at all. Callers choose the limit: 4096 for a
 * single path, 32768 for conflicts that carry whole texts.
 */
function parsedDetails<Value>({ details }: CloudSupabaseError, maxLength: number, schema: z.ZodType<Value>) {
  if (typeof details !== 'string' || details.length > maxLength) return undefined;
  return schema.safeParse(parseJson(details)).data;
}

/**
 * Gathers diagnostic facts about a failed create, for explained refusals and for the general
 * translation alike. The message is redacted, and the provider code and constraint name pass only
 * in a narrow form.
 */
export function taskCreateErrorDetails(error: CloudSupabaseError): FailureDetails {
  const { message, providerCode, status, correlationId } = error;
  // Null for a text that is missing, empty or looks like a credential; the filter at the end then
  // drops the entry.
  const harmless = (text: string | undefined) => (text && !containsCredentialLikeValue(text) ? text : null);
  // Captures the constraint's name alone, up to 63 characters: a message with violates unique
  // constraint "tasks_key" gives tasks_key.
  const constraint = /violates (?:check|foreign key|unique|exclusion) constraint "([a-z][a-z0-9_]{0,62})"/;
  // The pattern for the provider code is anchored at both ends, so PT400 passes and a code with a
  // space in it is left out whole, not shortened. A status counts only as a whole number within
  // 100 to 599.
  const details = {
    backend_message: redactDiagnosticErrorText(message),
    backend_code: harmless(/^[\w.:-]{1,80}$/.exec(providerCode ?? '')?.[0]),
    backend_http_status: isWholeNumberWithin(status, 100, 599) ? status : null,
    backend_request_id: correlationId,
    backend_constraint: harmless(constraint.exec(message)?.[1]),
  };
  // Removes entries without a value, so the details hold only what is known.
  return Object.fromEntries(Object.entries(details).filter(([, value]) => value));
}
