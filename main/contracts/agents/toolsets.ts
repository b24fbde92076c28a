/*
 * Holds the names of the product's tools and decides which of them a chat can see. Bare Excel and
 * computer names get the prefix of their server, and the resulting names are tied to the
 * capabilities that bring them in. `toolsetsShowTool` then compares those capabilities with the
 * ones that the chat has loaded. The two lookup maps are filled once while the module loads, so
 * the name lists must be built before them.
 */
import { z } from 'zod';

export const TEMPLATE_CAPABILITY_ID = 'ostrel.templates';
export const AUTOMATIONS_CAPABILITY_ID = 'ostrel.automations';
export const EXCEL_CAPABILITY_ID = 'ostrel.excel';
export const EXCEL_ADVANCED_CAPABILITY_ID = 'ostrel.excel-advanced';
export const COMPUTER_CAPABILITY_ID = 'ostrel.computer';
export const PROJECTS_CAPABILITY_ID = 'ostrel.projects';

/** The toolsets that a chat can load. */
export const ProductCapabilityIdSchema = z.enum([
  TEMPLATE_CAPABILITY_ID,
  AUTOMATIONS_CAPABILITY_ID,
  EXCEL_CAPABILITY_ID,
  EXCEL_ADVANCED_CAPABILITY_ID,
  COMPUTER_CAPABILITY_ID,
  PROJECTS_CAPABILITY_ID,
]);
export type ProductCapabilityId = z.infer<typeof ProductCapabilityIdSchema>;

/** Raise a toolset's version whenever its tools or their guide change, so that chats learn of it. */
export const TEMPLATE_CAPABILITY_VERSION = 1;
export const AUTOMATIONS_CAPABILITY_VERSION = 1;
export const EXCEL_CAPABILITY_VERSION = 1;
export const COMPUTER_CAPABILITY_VERSION = 1;
export const PROJECTS_CAPABILITY_VERSION = 1;

/**
 * Spreads over the union, so each product id yields its own literal, such as
 * `toolset:ostrel.excel`.
 */
type ToolsetCapabilityId = `toolset:${ProductCapabilityId}`;

/** The name by which agents know a toolset. */
export function toolsetCapabilityId(id: ProductCapabilityId): ToolsetCapabilityId {
  return `toolset:${id}`;
}

/** The first of these tools is no longer offered; its name stays so that past chats still show its label. */
export const TEMPLATE_RUNTIME_TOOL_NAMES = [
  'ostrel_templates_workspaces_list',
  'ostrel_templates_search',
  'ostrel_templates_get',
  'ostrel_templates_task_create',
  'ostrel_templates_task_update',
  'ostrel_templates_workflow_create',
  'ostrel_templates_workflow_update',
  'ostrel_templates_workflow_validate',
  'ostrel_templates_fork',
  'ostrel_templates_archive',
] as const;

/**
 * `AppToolNameSchema` takes in the template, Excel and computer names, but not these or the
 * project names; here they serve the toolset lookup.
 */
export const AUTOMATIONS_TOOL_NAMES = [
  'ostrel_automations_search',
  'ostrel_automations_get',
  'ostrel_automations_runs',
  'ostrel_automations_create',
  'ostrel_automations_update',
] as const;

export const PROJECTS_TOOL_NAMES = [
  'ostrel_projects_create',
  'ostrel_projects_add_member',
  'ostrel_people_search',
] as const;

/**
 * The literal type matters: `excelRuntimeToolName` promises a name that starts with `xlsx_`, and
 * `toolsetsShowTool` recognizes the tools by the same prefix.
 */
export const EXCEL_SERVER_NAME = 'xlsx';

/**
 * Bare names without the prefix. Either Excel capability shows these tools, so a name moved to the
 * advanced list disappears from chats that loaded only the core one.
 */
export const EXCEL_CORE_TOOLS = [
  'describe_workbook',
  'describe_sheet',
  'read_range',
  'find_cells',
  'write_range',
  'clear_range',
  'copy_range',
  'sort_range',
  'transform_range',
  'replace_cells',
  'insert_rows_or_columns',
  'delete_rows_or_columns',
  'create_workbook',
  'create_sheet',
  'rename_sheet',
  'copy_sheet',
  'delete_sheet',
  'format_range',
  'merge_cells',
  'set_table',
  'set_defined_name',
  'create_pivot_table',
] as const;

/**
 * Shown only when the advanced capability is loaded. A name should stand in just one of the two
 * lists, because the later `set` on `SERVER_TOOLS` would replace the entry of the core list.
 */
export const EXCEL_ADVANCED_TOOLS = [
  'set_workbook_settings',
  'set_sheet_layout',
  'add_conditional_format',
  'add_data_validation',
  'create_chart',
  'delete_chart',
  'add_sparklines',
  'delete_sparklines',
  'delete_pivot_table',
  'add_slicer',
  'delete_slicer',
  'delete_defined_name',
  'set_note',
  'delete_note',
  'insert_image',
  'delete_image',
  'read_vba',
] as const;
export type ExcelTool = (typeof EXCEL_CORE_TOOLS)[number] | (typeof EXCEL_ADVANCED_TOOLS)[number];

/** Every other spreadsheet tool changes the workbook. */
export const EXCEL_READ_TOOLS: readonly ExcelTool[] = [
  'describe_workbook',
  'describe_sheet',
  'read_range',
  'find_cells',
  'read_vba',
];

/**
 * Generic so that the literal survives: `read_range` gives the type `xlsx_read_range`, not just a
 * string, and `ServerToolName` can be built from it.
 */
export function excelRuntimeToolName<Tool extends ExcelTool>(tool: Tool): `xlsx_${Tool}` {
  return `${EXCEL_SERVER_NAME}_${tool}`;
}

export const EXCEL_CORE_TOOL_NAMES = EXCEL_CORE_TOOLS.map(excelRuntimeToolName);
export const EXCEL_ADVANCED_TOOL_NAMES = EXCEL_ADVANCED_TOOLS.map(excelRuntimeToolName);
export const EXCEL_RUNTIME_TOOL_NAMES = [...EXCEL_CORE_TOOL_NAMES, ...EXCEL_ADVANCED_TOOL_NAMES];

export const COMPUTER_SERVER_NAME = 'computer';

/**
 * The prefix keeps these apart from other tools: `run_script` here becomes `computer_run_script`,
 * while the plain `run_script` is a separate name in `AppToolNameSchema`.
 */
export const COMPUTER_TOOLS = [
  'list_apps',
  'list_windows',
  'get_window_state',
  'get_desktop_state',
  'get_accessibility_tree',
  'get_screen_size',
  'get_cursor_position',
  'zoom',
  'verify_state',
  'launch_app',
  'kill_app',
  'bring_to_front',
  'set_window_frame',
  'invoke_menu',
  'click',
  'double_click',
  'right_click',
  'drag',
  'scroll',
  'move_cursor',
  'type_text',
  'press_key',
  'hotkey',
  'set_value',
  'clipboard_read',
  'clipboard_write',
  'run_steps',
  'run_script',
  'start_session',
  'get_session',
  'list_sessions',
  'end_session',
  'check_permissions',
  'health_report',
  'get_guide',
] as const;
export type ComputerTool = (typeof COMPUTER_TOOLS)[number];

/**
 * The generic arrow keeps the literal names in the type, as `excelRuntimeToolName` does for Excel.
 */
export const COMPUTER_TOOL_NAMES = COMPUTER_TOOLS.map(
  <Tool extends ComputerTool>(tool: Tool): `computer_${Tool}` => `${COMPUTER_SERVER_NAME}_${tool}`,
);

/**
 * One toolset for each tool. The Excel and computer tools are left out, as a core Excel tool has
 * two capabilities and would not fit a single value.
 */
const PRODUCT_TOOLSETS: ReadonlyMap<string, ProductCapabilityId> = new Map([
  ...TEMPLATE_RUNTIME_TOOL_NAMES.map((name) => [name, TEMPLATE_CAPABILITY_ID] as const),
  ...AUTOMATIONS_TOOL_NAMES.map((name) => [name, AUTOMATIONS_CAPABILITY_ID] as const),
  ...PROJECTS_TOOL_NAMES.map((name) => [name, PROJECTS_CAPABILITY_ID] as const),
]);

/** Any of these capabilities brings the tool into a chat. */
const SERVER_TOOLS = new Map<string, readonly ProductCapabilityId[]>();
for (const name of EXCEL_CORE_TOOL_NAMES) {
  // Two ids, because the advanced capability alone also brings the core tools.
  SERVER_TOOLS.set(name, [EXCEL_CAPABILITY_ID, EXCEL_ADVANCED_CAPABILITY_ID]);
}
for (const name of EXCEL_ADVANCED_TOOL_NAMES) SERVER_TOOLS.set(name, [EXCEL_ADVANCED_CAPABILITY_ID]);
for (const name of COMPUTER_TOOL_NAMES) SERVER_TOOLS.set(name, [COMPUTER_CAPABILITY_ID]);

/** The toolset of a product tool; none for every other tool. */
export function toolsetOfTool(name: string): ProductCapabilityId | undefined {
  // Also undefined for Excel and computer tools, so undefined alone does not mean that a tool is
  // free of capabilities.
  return PRODUCT_TOOLSETS.get(name);
}

/** Whether the chat's loaded toolsets let a tool be seen; a tool that belongs to no toolset always is. */
export function toolsetsShowTool(name: string, loaded: ReadonlySet<ProductCapabilityId>): boolean {
  // Must come before the toolset lookup, which knows none of these names and would let them all be
  // seen.
  if (name.startsWith(`${EXCEL_SERVER_NAME}_`) || name.startsWith(`${COMPUTER_SERVER_NAME}_`)) {
    // With only `ostrel.excel` loaded, `xlsx_read_range` is shown and `xlsx_create_chart` is not.
    // A prefixed name that is in neither list stays hidden.
    return SERVER_TOOLS.get(name)?.some((id) => loaded.has(id)) ?? false;
  }
  const toolset = toolsetOfTool(name);
  // `bash` has no toolset and is shown even when nothing is loaded; `ostrel_templates_get` needs
  // `ostrel.templates`.
  return toolset === undefined || loaded.has(toolset);
}
