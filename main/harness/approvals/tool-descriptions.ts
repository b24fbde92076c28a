/*
 * Holds the wording of approval cards: a kind, a title and a reason for each known action. The
 * rows are built once when the module loads, and several action names can point to one shared row.
 * An action without an entry yields undefined, so the caller has to supply other wording. Because
 * the table is a Map, a name such as "constructor" finds nothing, where a plain object would
 * return an inherited member.
 */
import type { HarnessApprovalRequest } from '../../contracts/harness/approvals.ts';

/**
 * Taken from the request contract, so a change to these fields there shows up here as a type error
 * and not as a card with missing text.
 */
export type ToolDescription = Pick<HarnessApprovalRequest, 'capabilityLabel' | 'kind' | 'rationale'>;

/**
 * The title comes before the reason. Both are plain strings, so swapping them compiles and would
 * show the sentence as the title.
 */
const row = (kind: ToolDescription['kind'], capabilityLabel: string, rationale: string): ToolDescription => ({
  kind,
  capabilityLabel,
  rationale,
});

/**
 * One row for both patch and apply_patch, so the two names cannot drift apart in wording.
 */
const patch = row('filesystem_write', 'Change files', 'Allow Ostrel to make the file changes below.');
const subagent = row('tool', 'Start a subagent', 'This tool needs to delegate work to a subagent.');

/**
 * Exported on its own as well as listed under bash, shell and terminal. Those entries are this
 * same object, so a change to it reaches each of them.
 */
export const SHELL_DESCRIPTION = row(
  'terminal',
  'Allow an action on your computer',
  'Review the action and affected locations before continuing.',
);

/** By the action in lower case. */
export const TOOL_DESCRIPTIONS: ReadonlyMap<string, ToolDescription> = new Map(
  Object.entries({
    bash: SHELL_DESCRIPTION,
    shell: SHELL_DESCRIPTION,
    terminal: SHELL_DESCRIPTION,
    privacy_unredacted_file: row(
      'external_network',
      'Send an unredacted file',
      'Privacy processing cannot redact this file type. Review the file before allowing it to be sent unredacted.',
    ),
    read: row('filesystem_access', 'Read a file', 'Allow Ostrel to read this file for your task.'),
    read_media: row(
      'filesystem_access',
      'Read a media file',
      'This tool needs to inspect the requested media file.',
    ),
    edit: row('filesystem_write', 'Edit files', 'Allow Ostrel to update these files.'),
    write: row(
      'filesystem_write',
      'Create or replace a file',
      'Allow Ostrel to save to this location, replacing the file if it already exists.',
    ),
    patch,
    apply_patch: patch,
    glob: row(
      'filesystem_access',
      'Explore a folder',
      'Allow Ostrel to find files in this folder and its subfolders.',
    ),
    grep: row(
      'filesystem_access',
      'Search file contents',
      'Allow Ostrel to read and search files in this location.',
    ),
    list: row(
      'filesystem_access',
      'List folder contents',
      'This tool needs to list files in the requested folder.',
    ),
    external_directory: row(
      'filesystem_access',
      'Access files outside the workspace',
      'This tool needs access to files outside the selected workspace.',
    ),
    skill: row('tool', 'Load a skill', "This tool needs to load the requested skill's instructions."),
    task: subagent,
    subagent,
    task_status: row(
      'tool',
      'Check subagent progress',
      "This tool needs to check the requested subagent's progress.",
    ),
    lsp: row(
      'tool',
      'Inspect code with a language server',
      'This tool needs to query code symbols and diagnostics.',
    ),
    todowrite: row('tool', 'Update the plan', 'This tool needs to update the current work plan.'),
    webfetch: row(
      'external_network',
      'Fetch a web page',
      'This tool needs to retrieve content from the requested address.',
    ),
    websearch: row(
      'external_network',
      'Search the web',
      'This tool needs to search the web using the requested query.',
    ),
    doom_loop: row(
      'tool',
      'Continue a repeated action',
      'The same tool has been called repeatedly with identical input. Review the request before continuing.',
    ),
  }),
);
