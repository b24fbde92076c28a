/*
 * Maps each failure code to fixed texts and flags, so that whoever reports a failure needs to pass
 * on only the code. From one entry the agent gets the message and the next step, the member's chat
 * gets a reason and sometimes a plainer summary, and diagnostics get a cause. The table is the
 * single source: its keys form the type of valid codes, and the lookup function takes such a code
 * and returns its entry in the general shape. The compiler checks the shape of an entry but not
 * its wording, so the rule that no message begins with another must be kept by hand.
 */
import type { CapabilityDiagnosticCause } from './operation-diagnostics.ts';
import type { ToolOutcomeReason } from './tool-issue-reason.ts';

/**
 * The two flags answer different questions and are set independently. With invalid_arguments
 * nothing was done, yet the same request would fail again, so it is refusedBeforeActing but not
 * retryable. With browser_taken_over a later try may work, but the last step may have been carried
 * out in part, so it is retryable and lacks the mark. A missing mark means "not known", which is
 * why its type allows true and not false. On the message rule: a new text that read just "The
 * page" would begin both "The page could not be loaded." and "The page took too long to answer.",
 * and neither could be told from it.
 */
type CapabilityFailureEntry = {
  /** What happened, for the agent. No message may begin with another one: texts are traced back to their code by it. */
  readonly message: string;
  /** What the agent should do next. */
  readonly recovery: string;
  /** The same request may succeed later. */
  readonly retryable: boolean;
  /** Why, in the words of a chat's tool call; without it the code itself is read. */
  readonly reason?: ToolOutcomeReason;
  /** For the member, where the message speaks of what only the agent knows. */
  readonly summary?: string;
  /** Only checks that come before anything acts raise this code. In doubt it is left out. */
  readonly refusedBeforeActing?: true;
  /**
   * A coarser class than the code, set separately from the reason because the two can differ. For
   * authentication_cancelled the reason is connector_connect, which points to what the member can
   * do, while the cause is cancelled, which says what happened. For limit_exceeded the reason is
   * temporary and the cause is limit_exceeded. It is fixed for each code and can't vary from one
   * occurrence to the next, so it is left out where a code doesn't settle it, as with
   * connector_execution_failed.
   */
  readonly cause?: CapabilityDiagnosticCause;
};

/** Every failure of an agent-facing capability. The texts are all that ever leaves the process: a cause adds none. */
export const CAPABILITY_FAILURES = {
  unavailable: {
    message: 'This capability is temporarily unavailable.',
    recovery: 'Wait a moment and try once more. If it fails again, tell the user.',
    retryable: true,
    reason: 'temporary',
  },
  cancelled: {
    message: 'The operation was cancelled.',
    recovery: 'Do not repeat it unless the user asks for it.',
    retryable: false,
    reason: 'cancelled',
    cause: 'cancelled',
  },
  invalid_arguments: {
    message: 'The request was refused because its arguments are invalid. Nothing was done.',
    recovery: "Correct the arguments to match the tool's schema, then call it again.",
    retryable: false,
    reason: 'invalid',
    summary: 'The agent sent invalid details, so nothing was done.',
    refusedBeforeActing: true,
  },
  capability_arguments_invalid: {
    message: 'The capability request has invalid arguments. Nothing was loaded.',
    recovery: 'Use search_capabilities and call load_capabilities with the exact IDs that it returns.',
    retryable: false,
    reason: 'invalid',
    summary: 'The agent asked for a tool in a way that is not valid.',
    refusedBeforeActing: true,
  },
  permission_denied: {
    message: 'This operation is not permitted.',
    recovery: 'Do not try to work around it. Tell the user what is not permitted.',
    retryable: false,
    reason: 'access',
    cause: 'access_denied',
  },
  resource_not_found: {
    message: 'The requested item was not found or is not available to this chat.',
    recovery: 'Search again and use an identifier from the new results.',
    retryable: false,
    reason: 'missing',
    cause: 'missing',
  },
  limit_exceeded: {
    message: 'The request went over a size or rate limit.',
    recovery: 'Ask for less at once, or wait before you continue.',
    retryable: false,
    reason: 'temporary',
    cause: 'limit_exceeded',
  },
  session_expired: {
    message: "This chat's session changed while the request was made.",
    recovery: 'Check whether the operation took effect. If it did not, try it again with your next message.',
    retryable: true,
    reason: 'temporary',
    summary: 'Settings of this chat changed at that moment. Please try again.',
  },
  result_unavailable: {
    message: 'The operation ran, but its result could not be saved.',
    recovery: 'Do not run it again. Read the current state instead, or tell the user.',
    retryable: false,
    reason: 'temporary',
    cause: 'storage_failure',
  },
  capability_not_loaded: {
    message: 'This capability is not loaded in this chat. Nothing was done.',
    recovery: 'Use search_capabilities, load it with load_capabilities, then call the tool on the next step.',
    retryable: false,
    reason: 'tool_unavailable',
    summary: 'The agent had not loaded this tool yet.',
    refusedBeforeActing: true,
  },
  gateway_authorization_invalid: {
    message: 'The authorization of this chat is no longer valid. Nothing was done.',
    recovery: 'Stop using this capability and ask the user to send a new message.',
    retryable: false,
    reason: 'connector_session',
    refusedBeforeActing: true,
    cause: 'access_denied',
  },

  authentication_required: {
    message: 'The user needs to sign in to this connector first.',
    recovery: 'Ask the user to sign in to the connector, then try again.',
    retryable: false,
    reason: 'connector_connect',
    summary: 'Sign in to this connector to use it.',
    cause: 'access_denied',
  },
  authentication_cancelled: {
    message: 'The sign-in to this connector was cancelled.',
    recovery: 'Continue without the connector. Load it again only when the user asks for it.',
    retryable: false,
    reason: 'connector_connect',
    cause: 'cancelled',
  },
  reauthentication_required: {
    message: 'The saved sign-in of this connector is no longer accepted.',
    recovery: 'Ask the user to sign in to the connector again, then try again.',
    retryable: false,
    reason: 'connector_reconnect',
    summary: 'Sign in to this connector again to use it.',
    cause: 'access_denied',
  },
  connection_required: {
    message: 'The user has not connected this connector yet. Nothing was done.',
    recovery: 'Ask the user to connect it in Settings, then try again.',
    retryable: false,
    reason: 'connector_connect',
    summary: 'Connect this connector in Settings to use it.',
    refusedBeforeActing: true,
    cause: 'access_denied',
  },
  connection_ambiguous: {
    message: 'More than one connection matches this connector. Nothing was done.',
    recovery: 'Ask the user to keep only the connection to be used.',
    retryable: false,
    reason: 'connector_configuration',
    refusedBeforeActing: true,
  },
  credential_configuration_failed: {
    message: "This connector's sign-in is not set up correctly. Nothing was done.",
    recovery: "Tell the user that an administrator needs to check the connector's sign-in settings.",
    retryable: false,
    reason: 'connector_configuration',
    refusedBeforeActing: true,
  },
  organization_access_denied: {
    message: 'The user has no access to this organization. Nothing was done.',
    recovery: 'Stop, and tell the user that their access to the organization needs to be checked.',
    retryable: false,
    reason: 'organization_access',
    refusedBeforeActing: true,
    cause: 'access_denied',
  },
  catalog_connection_unavailable: {
    message: "The connector's shared connection is unavailable.",
    recovery: 'Try again later. If it stays unavailable, tell the user to ask an administrator.',
    retryable: true,
    reason: 'connector_unavailable',
  },

  connector_not_configured: {
    message: 'This connector is not set up for this chat. Nothing was done.',
    recovery: 'Use search_capabilities to find the connectors of this chat, or ask the user to set it up.',
    retryable: false,
    reason: 'connector_configuration',
    summary: 'This connector is not set up.',
    refusedBeforeActing: true,
  },
  connector_unavailable: {
    message: 'The connector or toolset could not be started.',
    recovery: 'Try once more in a moment. If it fails again, continue without it and tell the user.',
    retryable: true,
    reason: 'connector_unavailable',
  },
  connector_manifest_unavailable: {
    message: "The connector's list of tools is unavailable. Nothing was done.",
    recovery: 'Try again later. If it stays unavailable, tell the user.',
    retryable: true,
    reason: 'connector_unavailable',
    refusedBeforeActing: true,
  },
  connector_execution_failed: {
    message: 'The connector call failed. It is not certain whether it took effect.',
    recovery: 'Read the current state before you decide whether to repeat it.',
    retryable: false,
    reason: 'connector_execution',
  },
  connector_authorization_failed: {
    message: 'The connector refused to authorize this call.',
    recovery: 'Do not repeat it. Ask the user to check their access to the connected service.',
    retryable: false,
    reason: 'connector_unknown',
    cause: 'access_denied',
  },
  connector_configuration_failed: {
    message: "The connector's configuration does not work.",
    recovery: 'Do not repeat the call. Tell the user that an administrator needs to check the connector.',
    retryable: false,
    reason: 'connector_configuration',
  },
  connector_initialization_failed: {
    message: 'The connector did not answer when the connection was opened.',
    recovery: 'Try again in a moment. If it fails again, tell the user.',
    retryable: true,
    reason: 'connector_unavailable',
    cause: 'network',
  },
  connector_verification_failed: {
    message: 'The connector still refused the call after the user had signed in.',
    recovery: 'Do not ask for another sign-in. Tell the user that the account may lack access.',
    retryable: false,
    reason: 'connector_reconnect',
    cause: 'access_denied',
  },
  connector_policy_denied: {
    message: "The organization's policy does not allow this connector. Nothing was done.",
    recovery: 'Do not look for a way around it. Tell the user that an administrator decides on connectors.',
    retryable: false,
    reason: 'connector_policy',
    refusedBeforeActing: true,
    cause: 'access_denied',
  },
  connector_tool_denied: {
    message: 'This connector tool is not available to this chat. Nothing was done.',
    recovery: "Use only the connector's tools that are offered in this chat.",
    retryable: false,
    reason: 'connector_policy',
    refusedBeforeActing: true,
    cause: 'access_denied',
  },
  connector_tool_disabled: {
    message: 'The user has turned this connector tool off. Nothing was done.',
    recovery: 'Do it another way, or ask the user to turn the tool on in Settings.',
    retryable: false,
    reason: 'connector_personal_tool',
    summary: 'You turned this tool off in Settings.',
    refusedBeforeActing: true,
    cause: 'access_denied',
  },
  connector_tool_policy_denied: {
    message: "The organization's policy does not allow this connector tool. Nothing was done.",
    recovery: 'Do not look for a way around it. Tell the user that an administrator decides on this tool.',
    retryable: false,
    reason: 'connector_policy',
    refusedBeforeActing: true,
    cause: 'access_denied',
  },
  connector_tools_not_permitted: {
    message: 'This chat may use none of the tools of this connector. Nothing was loaded.',
    recovery: 'Continue without it, or tell the user that its tools need to be allowed first.',
    retryable: false,
    reason: 'connector_policy',
    refusedBeforeActing: true,
    cause: 'access_denied',
  },

  browser_tab_unavailable: {
    message: 'This browser tab is no longer available in this chat.',
    recovery: 'List the tabs, then use one of them or open the page again.',
    retryable: false,
    reason: 'missing',
    summary: 'The browser tab was closed.',
    cause: 'missing',
  },
  browser_reference_stale: {
    message: 'The page changed, so this element reference is no longer valid. Nothing was done.',
    recovery: 'Take a new snapshot of the tab and use a reference from it.',
    retryable: false,
    reason: 'conflict',
    summary: 'The page changed before the agent could act on it.',
    refusedBeforeActing: true,
  },
  browser_element_unavailable: {
    message: 'This element of the page cannot be used at the moment.',
    recovery:
      'Take a new snapshot. The element may be hidden, disabled, read-only or covered by another one. A field may take another form: dates are 2027-01-31, times 14:30.',
    retryable: false,
    reason: 'missing',
  },
  browser_address_not_permitted: {
    message: 'The browser may not open this address.',
    recovery: 'Use a public web address. Do not try to reach this one another way.',
    retryable: false,
    reason: 'access',
    cause: 'access_denied',
  },
  browser_permission_denied: {
    message: 'The user did not allow the use of the browser. Nothing was done.',
    recovery: 'Continue without the browser. Do not ask again unless the user brings it up.',
    retryable: false,
    reason: 'access',
    summary: 'You did not allow the use of the browser.',
    refusedBeforeActing: true,
    cause: 'access_denied',
  },
  browser_taken_over: {
    message: 'The user has taken over the browser.',
    recovery:
      'Your last step may have been carried out in part. Your next call waits until the user hands the browser back; then take a new snapshot.',
    retryable: true,
    reason: 'cancelled',
    summary: 'You took over the browser.',
    cause: 'cancelled',
  },
  browser_page_load_failed: {
    message: 'The page could not be loaded.',
    recovery: 'Check the address, then try once more.',
    retryable: true,
    reason: 'temporary',
    cause: 'network',
  },
  browser_page_timeout: {
    message: 'The page took too long to answer.',
    recovery: 'Take a snapshot to see how far the page came before you repeat anything.',
    retryable: true,
    reason: 'timeout',
    cause: 'timeout',
  },

  skill_not_found: {
    message: 'The requested skill ID is unavailable in this chat.',
    recovery: 'Use search_capabilities and take the exact skill ID from its results.',
    retryable: false,
    reason: 'skill_selection',
    summary: 'The agent asked for a skill that this chat does not have.',
    refusedBeforeActing: true,
    cause: 'missing',
  },
  skill_arguments_invalid: {
    message: 'The skill request uses an invalid ID, incompatible arguments or an unsupported resource.',
    recovery: 'Send only the exact skill ID from search_capabilities.',
    retryable: false,
    reason: 'skill_arguments',
    summary: 'The agent asked for a skill in a way that is not valid.',
    refusedBeforeActing: true,
  },
  skill_package_unavailable: {
    message: "The skill's files are not available on this computer.",
    recovery: 'Continue without the skill and tell the user that it could not be opened.',
    retryable: false,
    reason: 'missing',
    refusedBeforeActing: true,
    cause: 'missing',
  },

  chat_message_rate_limited: {
    message: 'Too many messages were sent to other chats. This one was not sent.',
    recovery: 'Wait at least ten minutes, and put what you have to say into one message.',
    retryable: true,
    reason: 'temporary',
    refusedBeforeActing: true,
    cause: 'limit_exceeded',
  },
  chat_message_target_unavailable: {
    message: 'This chat cannot receive the message. It was not sent.',
    recovery: 'List the chats and choose an active one of the same project.',
    retryable: false,
    reason: 'missing',
    refusedBeforeActing: true,
    cause: 'missing',
  },
  advisor_unavailable: {
    message: 'The advisor is unavailable.',
    recovery: 'Continue with your own judgement.',
    retryable: false,
    reason: 'temporary',
  },
  advisor_limit_reached: {
    message: 'The advisor was asked as often as this chat allows for now.',
    recovery: 'Continue with your own judgement.',
    retryable: false,
    reason: 'temporary',
    refusedBeforeActing: true,
    cause: 'limit_exceeded',
  },
  automations_not_loaded: {
    message: 'The automation tools are not loaded in this chat. Nothing was done.',
    recovery:
      'Call load_capabilities({ids:["toolset:ostrel.automations"]}), then use the tool on the next step.',
    retryable: false,
    reason: 'tool_unavailable',
    summary: 'The agent had not loaded the automation tools yet.',
    refusedBeforeActing: true,
  },

  completion_unavailable: {
    message: 'The task cannot be finished at the moment. It is unchanged.',
    recovery:
      'Try to finish it once more. If that fails, tell the user that the work is done but not recorded.',
    retryable: true,
    reason: 'temporary',
    refusedBeforeActing: true,
  },
  task_execution_inactive: {
    message: "The task's run is no longer active. Nothing was done.",
    recovery: 'Stop working on the task.',
    retryable: false,
    reason: 'conflict',
    refusedBeforeActing: true,
  },
  task_continuation_pending: {
    message: 'Messages for this task are still waiting to be read. The task was not finished.',
    recovery: 'End your turn. You will receive the messages, and can finish the task after them.',
    retryable: true,
    reason: 'conflict',
    refusedBeforeActing: true,
  },
  task_subagent_results_pending: {
    message: 'Subagents of this task are still working. The task was not finished.',
    recovery: 'Wait for their results, take them into account, then finish the task.',
    retryable: true,
    reason: 'conflict',
    refusedBeforeActing: true,
  },
  task_wrong_chat: {
    message: 'Only the chat that runs the task can finish it. The task was not finished.',
    recovery: "Leave it to the task's own chat.",
    retryable: false,
    reason: 'conflict',
    refusedBeforeActing: true,
  },
  task_execution_superseded: {
    message: 'A newer run of this task has taken over. The task was not finished.',
    recovery: 'Stop working on the task. The newer run finishes it.',
    retryable: false,
    reason: 'conflict',
    refusedBeforeActing: true,
  },
  task_execution_stopped: {
    message: 'The run of this task was stopped. The task was not finished.',
    recovery: 'Stop working on the task unless the user starts it again.',
    retryable: false,
    reason: 'cancelled',
    refusedBeforeActing: true,
  },
  task_execution_missing: {
    message: 'This chat has no run of the task. The task was not finished.',
    recovery: 'Tell the user that the task needs to be started first.',
    retryable: false,
    reason: 'missing',
    refusedBeforeActing: true,
  },
} as const satisfies Readonly<Record<string, CapabilityFailureEntry>>;

/**
 * This is a union of the exact keys because the table uses "satisfies" instead of a type
 * annotation. Annotated as a Record with string keys, keyof would give string, and a misspelt code
 * would compile. Adding an entry adds its code here, and renaming one breaks its typed users at
 * compile time. The type is gone at run time, so a string that comes from outside has to be
 * checked against the table's own keys before it is treated as a code; the "in" operator would
 * also accept inherited names such as "toString".
 */
export type CapabilityFailureCode = keyof typeof CAPABILITY_FAILURES;

/** The table without its literal types, for those who look codes up. */
export function capabilityFailureEntry(code: CapabilityFailureCode): CapabilityFailureEntry {
  // The declared return type does the work here, without a cast. Indexed directly, the table gives
  // a union of literal entries, and TypeScript refuses to read summary or cause from it because
  // some entries lack them. Through the general type they are optional: for "unavailable" cause
  // reads as undefined, for "cancelled" it is 'cancelled'. The result is the table's own object
  // and not a copy. Since "as const" and readonly bind only the compiler and freeze nothing, a
  // write forced through a cast would change that entry for every later lookup.
  return CAPABILITY_FAILURES[code];
}
