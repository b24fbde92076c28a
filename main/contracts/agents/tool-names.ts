import { z } from 'zod';
import type { LEARNING_GUIDE_TOOL } from './engine-names.ts';
import { COMPUTER_TOOL_NAMES, EXCEL_RUNTIME_TOOL_NAMES, TEMPLATE_RUNTIME_TOOL_NAMES } from './toolsets.ts';

/** The tools that run inside the agent engine. */
export const NativeToolNameSchema = z.enum([
  'invalid',
  'question',
  'bash',
  'read',
  'glob',
  'grep',
  'edit',
  'write',
  'task',
  'task_status',
  'subagent',
  'webfetch',
  'todowrite',
  'websearch',
  'repo_clone',
  'repo_overview',
  'create_new_skill',
  'ostrel_skills_get',
  'ostrel_skills_validate',
  'ostrel_skills_create',
  'ostrel_skills_update',
  'skill',
  'apply_patch',
  'lsp',
  'plan_exit',
]);

/** The plugin's tools over the member's chats and project, which need the main process and no approval. */
export const CHAT_TOOL_NAMES = [
  'chat_search',
  'chat_read',
  'chat_message',
  'show_ui',
  'advisor',
  'decide',
  'project_files',
] as const;
export type ChatToolName = (typeof CHAT_TOOL_NAMES)[number];

/** The tools that the app gives to chats. */
export const AppToolNameSchema = z.enum([
  ...CHAT_TOOL_NAMES,
  'browser',
  'check_office_environment',
  'read_media',
  'read_skill_resource',
  'run_script',
  'execute_code',
  'search_capabilities',
  'load_connectors',
  'load_capabilities',
  ...TEMPLATE_RUNTIME_TOOL_NAMES,
  ...EXCEL_RUNTIME_TOOL_NAMES,
  ...COMPUTER_TOOL_NAMES,
]);

export const LocalToolNameSchema = z.enum([...NativeToolNameSchema.options, ...AppToolNameSchema.options]);
export type LocalToolName = z.infer<typeof LocalToolNameSchema>;

/** The tools of the product's own servers. */
export type ServerToolName =
  | (typeof TEMPLATE_RUNTIME_TOOL_NAMES)[number]
  | (typeof EXCEL_RUNTIME_TOOL_NAMES)[number]
  | (typeof COMPUTER_TOOL_NAMES)[number];

/** Agents have no tool of another name from the plugin, so that each has its words in the window. */
export type PluginToolName = LocalToolName | typeof LEARNING_GUIDE_TOOL;
