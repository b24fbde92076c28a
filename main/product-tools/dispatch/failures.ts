/*
 * Turns a failed product tool call into the envelope that the agent reads. `failureEnvelope`
 * starts from the operation's commit state, which settles the outcome, helps decide whether a
 * retry is offered, and picks the family of advice: one for writes that may have been saved, one
 * for writes that were refused. Advice for a particular tool comes first, and the general
 * `recovery` for the code is the fallback. Details and issues are bounded on the way out. No state
 * is kept between calls.
 */
import { randomUUID } from 'node:crypto';
import { redactDiagnosticErrorText } from '../../contracts/diagnostics/error-text.ts';
import { cutWhole } from '../../contracts/values/text.ts';
import {
  MAX_ISSUE_FIELD_LENGTH,
  MAX_ISSUE_MESSAGE_LENGTH,
  MAX_ISSUES,
  nextAction,
  type FailureEnvelope,
  type NextAction,
  type Operation,
} from '../envelope.ts';
import {
  PRODUCT_MCP_SAFE_MESSAGES,
  type FailureDetails,
  type FieldIssue,
  type ProductMcpErrorCode,
} from '../errors.ts';
import { recovery } from '../remedies.ts';

/**
 * A `ProductMcpApplicationError` has these three fields, so it can be passed as it stands, and a
 * plain object with just a code also fits.
 */
export interface Failure {
  readonly code: ProductMcpErrorCode;
  readonly details?: FailureDetails;
  readonly issues?: readonly FieldIssue[] | undefined;
}

/** For calls that were refused before their arguments were accepted. */
const NO_OPERATION: Operation = {
  operation_id: null,
  commit_state: 'not_committed',
  replayed: false,
  snapshot: 'none',
};

/**
 * Without an `operation` the call counts as not committed, so the outcome is `rejected`.
 */
export function failureEnvelope(
  toolName: string,
  { code, details = {}, issues = [] }: Failure,
  operation = NO_OPERATION,
  currentTask: FailureEnvelope['current_task'] = null,
): FailureEnvelope {
  const state = operation.commit_state;
  // In both states a write may already exist, so a retry is never offered: `unavailable` with
  // `not_committed` is retryable, but `unavailable` with `unknown` is not.
  const uncertain = state === 'unknown' || state === 'committed';
  const { reason, backend_message: said } = details;
  // This is `false` unless the tool is `tasks.create` and the backend sent a text. The redacted
  // text is added to the message and also takes the place of the original in the details.
  const backendMessage =
    toolName === 'tasks.create' && typeof said === 'string' && redactDiagnosticErrorText(said);
  // A reply that broke its contract gets its own sentence, which wins over both the code's text
  // and the backend's.
  const message =
    reason === 'response_validation_failed'
      ? 'The product tool returned data that did not match its response contract.'
      : PRODUCT_MCP_SAFE_MESSAGES[code] + (backendMessage ? ` Backend: ${backendMessage}` : '');
  // The `issues` key is absent when there are none, since spreading `false` adds nothing. The
  // envelope schema accepts a missing key there but not an undefined value.
  return {
    schemaVersion: 1,
    ok: false,
    toolName,
    outcome: uncertain
      ? state === 'unknown'
        ? 'outcome_unknown'
        : 'committed_response_unavailable'
      : 'rejected',
    error: {
      code,
      message,
      requestId: randomUUID(),
      retryable: !uncertain && (code === 'rate_limited' || code === 'unavailable'),
      details: safeDetails(
        backendMessage === false ? details : { ...details, backend_message: backendMessage },
      ),
    },
    current_task: currentTask,
    operation,
    next_action:
      (uncertain ? afterUncertainWrite(toolName) : afterRefusedWrite(toolName, code)) ??
      recovery(code, typeof reason === 'string' ? reason : undefined, toolName),
    ...(issues.length > 0 && {
      issues: issues.slice(0, MAX_ISSUES).map((issue) => ({
        ...issue,
        field: cutWhole(issue.field, MAX_ISSUE_FIELD_LENGTH),
        message: cutWhole(issue.message, MAX_ISSUE_MESSAGE_LENGTH),
      })),
    }),
  };
}

/**
 * An entry that breaks a limit is dropped whole, not shortened: a string of 512 characters stays,
 * one of 513 disappears. Filtering runs before the cut to 16, so dropped entries use up no places.
 */
function safeDetails(details: FailureDetails): FailureEnvelope['error']['details'] {
  const isSafe = (entry: [string, unknown]): entry is [string, string | number | boolean | null] => {
    const [key, value] = entry;
    if (key.length > 64) return false;
    if (typeof value === 'string') return value.length <= 512;
    // `Number.isFinite` converts nothing, so NaN, infinities, undefined, arrays and objects are
    // all dropped here.
    return value === null || typeof value === 'boolean' || Number.isFinite(value);
  };
  return Object.fromEntries(Object.entries(details).filter(isSafe).slice(0, 16));
}

/**
 * Every path returns an action, so the general `recovery`, which knows only the code, is not
 * consulted for an uncertain write.
 */
function afterUncertainWrite(toolName: string): NextAction {
  if (toolName === 'workflow_runs.update_fields' || toolName === 'workflow_runs.move') {
    return nextAction(
      'agent',
      'workflow_runs.get',
      'The result is uncertain (for example a timeout); it does not mean a before value was wrong. Read workflow_runs.get with the original workflow_run_id. A current read does not prove an uncertain write outcome; do not repeat or recreate the write. The runtime retains its original retry identity.',
    );
  }
  if (toolName === 'workflow_runs.launch') {
    return nextAction(
      'agent',
      'workflow_runs.search',
      "Inspect the template's newest runs. A search does not establish an uncertain launch outcome; do not repeat or recreate an uncertain launch. The runtime retains the original call identity for redelivery.",
    );
  }
  if (toolName.startsWith('automations.')) {
    return nextAction(
      'agent',
      'automations.search',
      'Inspect automations.search, but searching does not establish an uncertain save outcome. Do not repeat or recreate the write, change its arguments, or work around it through create. The runtime retains original retry identity.',
    );
  }
  return nextAction(
    'none',
    'none',
    'Report the saved or unconfirmed outcome. A lost response does not mean the write was not saved, or that a before value was wrong.',
  );
}

/**
 * Returning `undefined` hands the choice to `recovery`, as for `not_found` on
 * `workflow_runs.move`.
 */
function afterRefusedWrite(toolName: string, code: ProductMcpErrorCode): NextAction | undefined {
  // This has to stand before the `stale_revision` guard below, which would otherwise swallow
  // `invalid_argument` for a launch.
  if (toolName === 'workflow_runs.launch' && (code === 'invalid_argument' || code === 'stale_revision')) {
    return nextAction(
      'agent',
      'ostrel_templates_get',
      'Read the current template revision, content hash and entity field definitions. Supply every required field with the correct type and all referenced variables; ask through the question tool for missing values before a corrected launch.',
    );
  }
  if (code !== 'stale_revision') return undefined;
  if (toolName === 'workflow_runs.move') {
    return nextAction(
      'agent',
      'workflow_runs.get',
      'Read workflow_runs.get again and reassess whether the move still applies to the current stage. Never copy the newer revision merely to force the move.',
    );
  }
  if (toolName === 'workflow_runs.update_fields') {
    return nextAction(
      'agent',
      'workflow_runs.get',
      "Read workflow_runs.get again and reassess the requested field change. Copy the current stage_id and each changed field's current value into before. Never replace before merely to force an overwrite.",
    );
  }
  if (toolName.startsWith('automations.')) {
    return nextAction(
      'agent',
      'automations.search',
      'Read automations.search again and reassess the intended change. Copy current revision as expected_revision and expected_template_revision; preserve every unchanged schedule, active, time_zone and deadline setting. Do not substitute revisions merely to overwrite.',
    );
  }
  return undefined;
}
