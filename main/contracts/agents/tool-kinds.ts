import { LEARNING_GUIDE_TOOL } from './engine-names.ts';
import type { PluginToolName, ServerToolName } from './tool-names.ts';

/**
 * - `free`: never asked about; the files that it reads and the tools that it calls are judged where that happens.
 * - `ruled`: asks unless a rule allows it.
 */
type ToolKind = 'command' | 'reads files' | 'changes files' | 'free' | 'ruled';

/** A new tool needs a row. The tools of a server are known by its name. */
const TOOL_KINDS: Readonly<Record<Exclude<PluginToolName, ServerToolName>, ToolKind>> = {
  bash: 'command',

  read: 'reads files',
  read_media: 'reads files',
  glob: 'reads files',
  grep: 'reads files',

  edit: 'changes files',
  write: 'changes files',
  apply_patch: 'changes files',

  invalid: 'free',
  question: 'free',
  todowrite: 'free',
  skill: 'free',
  subagent: 'free',
  websearch: 'free',
  webfetch: 'free',
  execute_code: 'free',
  search_capabilities: 'free',
  load_capabilities: 'free',
  load_connectors: 'free',
  chat_search: 'free',
  chat_read: 'free',
  chat_message: 'free',
  show_ui: 'free',
  advisor: 'free',
  decide: 'free',
  project_files: 'free',
  ostrel_skills_get: 'free',
  ostrel_skills_create: 'free',
  ostrel_skills_update: 'free',
  [LEARNING_GUIDE_TOOL]: 'free',

  browser: 'ruled',
  task: 'ruled',
  task_status: 'ruled',
  create_new_skill: 'ruled',
  // Only known from old chats:
  read_skill_resource: 'ruled',
  run_script: 'ruled',
  check_office_environment: 'ruled',
  ostrel_skills_validate: 'ruled',
  repo_clone: 'ruled',
  repo_overview: 'ruled',
  lsp: 'ruled',
  plan_exit: 'ruled',
};

export function toolsOfKind(kind: ToolKind): ReadonlySet<string> {
  return new Set(Object.entries(TOOL_KINDS).flatMap(([name, its]) => (its === kind ? [name] : [])));
}
