/*
 * Turns the backend's refusals about projects into sentences a member can read. `explained` wraps
 * a call and hands a failure to `translateProjectError`, which looks up the issue by the error's
 * code and the sentence by its message. Callers can pass another table where the same refusal
 * needs other words. Errors that no table covers pass through unchanged.
 */
import { CloudSupabaseError, type CloudErrorCode } from '../../cloud/errors.ts';
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import type { ProductIssue } from '../../contracts/product/result.ts';
import { projectRoleRefusal } from '../../repositories/projects.ts';

/** The sentences for the backend's refusals, by the backend's own word. */
type RuleMessages = Readonly<Record<string, string>>;

const NOT_ADDED = "This person can't be added to the project.";
const NOT_SHARED = "The project folder couldn't be shared. Try again.";

const PROJECT_RULE_MESSAGES: RuleMessages = {
  project_requires_manager: 'A project needs at least one manager.',
  project_handover_incomplete: "Choose who takes over this member's tasks, reviews and automations first.",
  project_handover_recipient_invalid:
    "Tasks, reviews and automations can go only to the project's managers, editors or collaborators.",
  private_project_fixed: "The Private project can't be changed.",
  project_member_not_found: 'This person is no longer a member of the project.',
  project_workspace_required: NOT_SHARED,
  project_folder_owner_required: "Only the folder's owner can share it.",
  workspace_not_registered: NOT_SHARED,
  project_manager_required: 'Only project managers can do this.',
  project_templates_choice_required:
    'This project has new workflow templates. Close this window and try again.',
  recipient_not_visible: NOT_ADDED,
  active_member_required: NOT_ADDED,
  project_not_found: 'This project is no longer available.',
  project_contributor_required: 'A template can move only when its owner is a member of the new project.',
  automation_owner_requires_project_editor:
    'An automation can move only when its owner is an editor or manager of the new project.',
  invalid_build_list: 'A workflow in this list is no longer available. Try again.',
};

const ONLY_MANAGERS_MAP = "Only the project's managers can change the Process map.";
/**
 * The spread comes first so that the entries below it win. `project_contributor_required`, for
 * example, speaks of moving a template in the general table and of the Process map here.
 */
export const BUILD_LIST_MESSAGES: RuleMessages = {
  ...PROJECT_RULE_MESSAGES,
  project_contributor_required: ONLY_MANAGERS_MAP,
  project_manager_required: ONLY_MANAGERS_MAP,
};

export const AUTOMATION_RUNNER_MESSAGES: RuleMessages = {
  ...PROJECT_RULE_MESSAGES,
  project_manager_required: "Only the project's managers can choose who runs an automation.",
  automation_runner_requires_project_member:
    'Choose a manager, editor or collaborator of this project to run it.',
  automation_access_denied: 'This automation is no longer available.',
};

/**
 * A code that is absent here has no issue, and its error stays untranslated even if a sentence
 * exists for its message.
 */
const ISSUES: Partial<Record<CloudErrorCode, ProductIssue>> = {
  failed_precondition: 'failed_precondition',
  invalid_argument: 'invalid_argument',
  permission_denied: 'forbidden',
};

/** Throws the refusal as the member reads it, and everything else as it came. */
export function translateProjectError(error: unknown, messages: RuleMessages = PROJECT_RULE_MESSAGES): never {
  // A refusal by role names the role and whom to ask, which every product result tells.
  if (!(error instanceof CloudSupabaseError) || projectRoleRefusal(error)) throw error;
  const issue = ISSUES[error.code];
  // The message comes from outside, so only the table's own keys count. A plain lookup of a word
  // like `toString` would find an inherited function.
  const sentence = Object.hasOwn(messages, error.message) ? messages[error.message] : undefined;
  // Both halves are needed: `failed_precondition` with `project_requires_manager` becomes a
  // product error, while the same code with an unlisted message is thrown as it came.
  throw issue && sentence !== undefined ? new ProductBoundaryError(issue, sentence) : error;
}

/** Waits for a call to the backend and translates its refusal. */
export async function explained<Answer>(call: Promise<Answer>, messages?: RuleMessages): Promise<Answer> {
  try {
    // The `await` matters: returning the bare promise would let its rejection slip past the catch
    // below.
    return await call;
  } catch (error) {
    return translateProjectError(error, messages);
  }
}

/**
 * Builds the error and leaves throwing it to the caller. The sentence matches the one for
 * `project_not_found`, so a member reads the same words wherever the project turns out to be gone.
 */
export function projectGone(retryable = false): ProductBoundaryError {
  return new ProductBoundaryError('not_found', 'This project is no longer available.', retryable);
}
