import { z } from 'zod';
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

/** The tools that the app gives to chats. */
export const AppToolNameSchema = z.enum([
  'advisor',
  'browser',
  'chat_message',
  'chat_read',
  'chat_search',
  'check_office_environment',
  'project_files',
  'read_media',
  'read_skill_resource',
  'run_script',
  'execute_code',
  'decide',
  'search_capabilities',
  'show_ui',
  'load_connectors',
  'load_capabilities',
  ...TEMPLATE_RUNTIME_TOOL_NAMES,
  ...EXCEL_RUNTIME_TOOL_NAMES,
  ...COMPUTER_TOOL_NAMES,
]);

export const LocalToolNameSchema = z.enum([...NativeToolNameSchema.options, ...AppToolNameSchema.options]);
export type LocalToolName = z.infer<typeof LocalToolNameSchema>;
