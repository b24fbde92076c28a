/*
 * Turns a failed tool call into advice on who should act next and how. `recovery` looks for the
 * specific reason first and falls back to the error code, for which there is always an entry. The
 * remedies are written as groups of reasons that share one answer and are flattened into a map
 * when the module loads. The exported set of known reasons is built from the same map, so a reason
 * given a remedy here is also recognized there.
 */
import { nextAction, type NextAction } from './envelope.ts';
import type { ProductMcpErrorCode } from './errors.ts';

/**
 * For failures where no further call helps: neither an owner nor an action is named, and only the
 * message guides the agent.
 */
const stop = (message: string) => nextAction('none', 'none', message);
/**
 * For failures the agent can act on itself. The action is either a general step such as "retry" or
 * the name of a tool to call, such as "tasks.get".
 */
const agent = (action: string, message: string) => nextAction('agent', action, message);

/**
 * A reason should appear in one group only, because the map built from this table keeps the last
 * entry for a key and would silently drop an earlier remedy. The strings must match the reported
 * reasons exactly, including case, since the lookup does no normalizing.
 */
const REMEDIES: readonly (readonly [reasons: readonly string[], remedy: NextAction])[] = [
  [
    ['unknown_tool', 'tool_not_allowlisted', 'tool_contract_incompatible'],
    stop(
      'This tool is not available here. Continue with the listed tools, or tell the user what is missing.',
    ),
  ],
  [
    ['native_call_context_unavailable'],
    stop('The runtime could not tie this call to a chat, and nothing ran. Report it if it happens again.'),
  ],
  [
    ['project_role_refused', 'project_manager_required'],
    nextAction(
      'user',
      'request_access',
      "The user's role in this project does not allow it. Tell them whom to ask; do not work around it.",
    ),
  ],
  [
    ['automations_capability_not_loaded'],
    agent('load_capabilities', 'Load toolset:ostrel.automations, then call this tool again.'),
  ],
  [
    ['projects_capability_not_loaded'],
    agent('load_capabilities', 'Load toolset:ostrel.projects, then call this tool again.'),
  ],
  [
    ['agent_run_required', 'current_agent_run_required', 'missing', 'unknown'],
    stop("Only the chat of an agent task's current run can do this. People complete their tasks in the app."),
  ],
  [
    ['superseded'],
    agent(
      'tasks.get',
      'This run of the task is over: it was finished already, or a newer run has taken its place. Read the task to see which, and do not repeat this call.',
    ),
  ],
  [
    ['wrong_chat', 'task_superseded'],
    agent(
      'tasks.get',
      'This is not the current run of the task. Read the task and leave it to its current run.',
    ),
  ],
  [
    ['stopped'],
    nextAction('user', 'continue_task_chat', 'The run was stopped. It goes on when the user continues it.'),
  ],
  [
    ['continuation_pending', 'subagent_results_pending'],
    nextAction(
      'runtime',
      'stop',
      'More input is on its way to this chat. Finish this turn and handle it first.',
    ),
  ],
  [
    ['field_conflict', 'edit_text_missing', 'edit_text_repeated'],
    agent('tasks.get', 'Read the task again and reassess the edit. Never replace before only to force it.'),
  ],
  [
    ['forbidden_or_unknown_field'],
    agent('correct_arguments', 'Remove the fields that a live task does not have, then call again.'),
  ],
  [
    [
      'task_archived',
      'task_is_terminal',
      'task_already_started',
      'standalone_task_required',
      'agent_task_not_cancellable_before_start',
      'task_not_in_workflow',
      'task_agent_running',
    ],
    nextAction(
      'user',
      'inspect_task',
      "The task's state does not allow this. Tell the user; never create a replacement task to get around it.",
    ),
  ],
  [
    ['assignment_pending', 'cancel_task_share_before_execution'],
    nextAction(
      'user',
      'resolve_assignment',
      'The task is being handed over. That is settled in the app first.',
    ),
  ],
  [
    [
      'output_required',
      'task_has_no_switch',
      'workflow_task_not_on_active_path',
      'task_skip_choice_needs_active_step',
      'stage_requires_workflow_run',
      'workflow_state_not_found',
      'workflow_state_unchanged',
    ],
    agent('workflow_runs.get', 'Read the run and copy its id, stage ids and node outputs from the answer.'),
  ],
  [
    ['standalone_task_has_no_workflow_run'],
    agent('tasks.get', 'This task belongs to no workflow run. Read it with tasks.get.'),
  ],
  [
    ['aggregate_out_of_bounds', 'too_many_projects'],
    stop('The result is too large for this tool. Narrow the request, or send the user to the app.'),
  ],
  [
    ['meeting_transcript_not_found', 'meeting_transcript_not_ready'],
    agent(
      'meetings.find',
      'Only a meeting whose transcript is "ready" can be read. Check it with meetings.find.',
    ),
  ],
  [
    ['offset_past_end'],
    agent('meetings.read_transcript', 'Pass the nextOffset of the previous page, or start again at 0.'),
  ],
];

/**
 * Each reason becomes its own key, and reasons of one group point to the same remedy object. The
 * group with `field_conflict`, for instance, yields three keys and one shared value, so a remedy
 * must not be changed in place.
 */
const BY_REASON: ReadonlyMap<string, NextAction> = new Map(
  REMEDIES.flatMap(([reasons, remedy]) => reasons.map((reason) => [reason, remedy] as const)),
);

/**
 * Shared by `conflict` and `stale_revision`. The warning matters because a copied revision would
 * pass the check while overwriting a change the agent never looked at.
 */
const REREAD = 'Read the current state and reassess. Never copy a newer revision only to force the change.';
/**
 * Both temporary failures, `rate_limited` and `unavailable`, use this one object. It limits the
 * agent to a single further attempt, which prevents endless loops.
 */
const RETRY_LATER = agent(
  'retry',
  'Nothing was changed. Try once more shortly; if it fails again, tell the user.',
);

/**
 * The `Record` type demands an entry for every error code, so adding a code without advice fails
 * to compile. That is what lets `recovery` use the result without a check for undefined.
 */
const BY_CODE: Readonly<Record<ProductMcpErrorCode, NextAction>> = {
  conflict: agent('read_again', REREAD),
  stale_revision: agent('read_again', REREAD),
  failed_precondition: agent('read_again', 'Read the current state; the same call would be refused again.'),
  invalid_argument: agent(
    'correct_arguments',
    'Nothing was changed. Correct the named fields and call again.',
  ),
  not_found: agent('search', 'Copy the id from a search or an earlier result; never guess one.'),
  permission_denied: nextAction('user', 'request_access', 'Tell the user; do not work around the refusal.'),
  unauthenticated: nextAction('user', 'sign_in', 'The session has ended or changed. Tell the user.'),
  unsupported_schema_version: nextAction('user', 'update_app', 'This tool needs a newer desktop app.'),
  internal: stop('Report the failure to the user instead of repeating the call.'),
  rate_limited: RETRY_LATER,
  unavailable: RETRY_LATER,
};

/** What an agent should do after a failure that changed nothing. */
export function recovery(code: ProductMcpErrorCode, reason?: string, toolName?: string | null): NextAction {
  // A reason beats the code because it is more precise. With "conflict" and "field_conflict" the
  // agent is told to reassess its edit; with "permission_denied" and "task_owner_required", which
  // is a known reason without a remedy, it gets the general advice for the code. An absent reason
  // takes the same path.
  const remedy = BY_REASON.get(reason ?? '') ?? BY_CODE[code];
  // Only the general advice uses "read_again", and for task tools it can name the tool to read
  // with: `stale_revision` from "tasks.update" gives the action "tasks.get" with an unchanged
  // message. For "workflow_runs.launch", or without a tool name, the action stays "read_again".
  // The spread makes a copy, as the remedy is shared between calls.
  return remedy.action === 'read_again' && toolName?.startsWith('tasks.')
    ? { ...remedy, action: 'tasks.get' }
    : remedy;
}

/** The backend's refusal messages that are safe to hand to an agent as a reason. */
export const knownTaskReasons: ReadonlySet<string> = new Set([
  ...BY_REASON.keys(),
  'task_owner_required',
  'task_status_authority_required',
  'task_visibility_required',
  'task_read_authority_required',
  'task_edit_authority_required',
  'active_organization_membership_required',
  'task_not_editable_before_start',
  'task_run_superseded',
  'task_run_not_resumable',
  'workspace_unavailable',
  'invalid_workspace',
  'task_schedule_must_be_future',
  'invalid_task_schedule',
  'invalid_task_due_date',
  'instructions_required',
  'guide_not_available',
  'invalid_comment_body',
  'invalid_comment_attachment_reservations',
  'task_command_result_unavailable',
  'workflow_not_a_board_instance',
]);
