// Tells a refusal of the cloud that will not go away by itself from a passing failure.
import { CloudSupabaseError } from '../cloud/errors.ts';
import {
  isAutomationFieldName,
  type AutomationAdmissionFailure,
  type AutomationAdmissionIssue,
} from '../contracts/automations/admission-failures.ts';
import type { TaskRecurrence } from '../contracts/automations/recurrence.ts';
import { fieldsOf, itemsOf } from '../contracts/values/records.ts';

type Snapshot = TaskRecurrence['templateSnapshot'];

const NOT_DUE = 'automation_occurrence_not_due';

/**
 * Each row starts with the issue to report, followed by the backend messages that stand for it.
 * The search skips the first entry, which is why `invalid_entity_data` appears twice: once as the
 * issue and once as a message.
 */
const ISSUE_MESSAGES: readonly (readonly [AutomationAdmissionIssue, ...string[]])[] = [
  [
    'invalid_entity_data',
    'invalid_entity_data',
    'unknown_entity_field',
    'invalid_entity_list',
    'entity_field_too_long',
    'invalid_entity_date',
    'invalid_entity_email',
    'invalid_entity_url',
  ],
  ['empty_workflow', 'workflow_template_requires_at_least_one_task'],
  [
    'inactive_assignee',
    'task_template_assignment_requires_active_same_organization_members',
    'workflow_template_assignment_requires_active_same_organization_members',
  ],
  [
    'invalid_assignment',
    'invalid_workflow_template_assignments',
    'invalid_workflow_template_assignment',
    'duplicate_workflow_template_assignment',
  ],
  ['independent_owner', 'independent_template_task_must_be_owned_by_actor'],
  ['invalid_reviewer', 'reviewer_only_applies_to_agent_review_tasks'],
  [
    'invalid_dependencies',
    'workflow_graph_has_dangling_or_self_connection',
    'invalid_flow_connection',
    'disconnected_state_flow',
  ],
  [
    'dependency_cycle',
    'workflow_graph_must_be_acyclic',
    'workflow_template_graph_must_be_acyclic',
    'flow_cycle',
  ],
  [
    'invalid_workflow',
    'invalid_workflow_template_definition',
    'workflow_template_task_count_out_of_bounds',
    'workflow_board_definition_mismatch',
    'workflow_settings_must_be_object',
  ],
  ['invalid_task', 'invalid_task_canvas_position'],
];

/** By the cloud's own clock. */
export function isNotDueYet(error: unknown): boolean {
  return error instanceof CloudSupabaseError && error.message === NOT_DUE;
}

/** Null when the run should simply be offered again later. */
export function automationAdmissionFailure(
  error: unknown,
  snapshot: Snapshot,
): AutomationAdmissionFailure | null {
  if (!(error instanceof CloudSupabaseError)) return null;
  const { status, message } = error;
  const { name, code } = fieldsOf(error.cause);
  // A missing status, 5xx, 401 and 429 count as passing, as does an error whose cause is not a
  // `PostgrestError`. A 503 thus gives null, while a 400 from the database goes on to the checks
  // below.
  if (status === null || status >= 500 || status === 401 || status === 429 || name !== 'PostgrestError')
    return null;
  // These must leave before the codes are read: with code `22023`, either message would otherwise
  // end as a configuration failure.
  if (message === 'invalid_automation_occurrence' || message === NOT_DUE) return null;
  const choices = { canRetry: true, canDismiss: true };
  if (code === '22023' && message === 'automation_occurrence_rejected') {
    // `canRetry` stands after the spread so that false replaces the true in `choices`. The refusal
    // can then be dismissed but not retried.
    return { reason: 'invalid', ...choices, canRetry: false };
  }
  if (code === '42501' && message === 'automation_template_unavailable')
    return { reason: 'template', ...choices };
  if (code === '23514' && message === 'automation_snapshot_unavailable')
    return { reason: 'snapshot', ...choices };
  const explained = { ...choices, ...validationIssue(message, snapshot) };
  // `42501` with the template message has already returned above, so what is left of that code is
  // reported as an access failure. An `issue` may be absent when the message is not recognised.
  if (code === '42501' || code === 'PT403') return { reason: 'access', ...explained };
  // A code outside these three gives null, so an unfamiliar refusal leaves the run to be offered
  // again.
  return code === '22023' || code === '23503' || code === '23514'
    ? { reason: 'configuration', ...explained }
    : null;
}

/**
 * `entity_required_field: email` gives `missing_entity_field`, plus the field name `email` if the
 * snapshot lists such a field. Messages without that prefix are looked up whole in
 * `ISSUE_MESSAGES`, and an unknown one gives an empty object.
 */
function validationIssue(
  message: string,
  snapshot: Snapshot,
): Pick<AutomationAdmissionFailure, 'issue' | 'fieldName'> {
  // The `s` flag lets the name run over line breaks, so the whole rest of the message is compared
  // with the template's names and not just its first line.
  const [, kind, fieldName] = /^entity_(required_field|field_type):\s*(.*)$/s.exec(message) ?? [];
  if (kind === undefined) {
    const issue = ISSUE_MESSAGES.find(([, ...messages]) => messages.includes(message))?.[0];
    return issue ? { issue } : {};
  }
  const issue = kind === 'required_field' ? 'missing_entity_field' : 'invalid_entity_field';
  // Follows the keys one level at a time from the snapshot's content down to the list of entity
  // fields.
  const fields = ['definition', 'settings', 'workflow_board', 'entity', 'fields'].reduce<unknown>(
    (value, key) => fieldsOf(value)[key],
    snapshot?.content,
  );
  // The backend's text is shown only where the template itself has a field of that name.
  const isListed = itemsOf(fields).some((field) => fieldsOf(field)['name'] === fieldName);
  return isListed && isAutomationFieldName(fieldName) ? { issue, fieldName } : { issue };
}
