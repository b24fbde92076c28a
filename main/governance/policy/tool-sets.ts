import { PRODUCT_TOOLS_BY_RUNTIME_NAME } from '../../contracts/agents/product-tools.ts';
import { toolsOfKind } from '../../contracts/agents/tool-kinds.ts';
import {
  EXCEL_READ_TOOLS,
  EXCEL_RUNTIME_TOOL_NAMES,
  EXCEL_SERVER_NAME,
  excelRuntimeToolName,
} from '../../contracts/agents/toolsets.ts';
import { TEMPLATE_TOOL_NAMES } from '../../contracts/templates/tools.ts';

// An engine may also call its own tools by the names that are written out in these sets.
export const SHELL_TOOLS: ReadonlySet<string> = new Set(['shell', ...toolsOfKind('command')]);
export const FILE_READING_TOOLS = toolsOfKind('reads files');
export const FILE_WRITING_TOOLS: ReadonlySet<string> = new Set(['patch', ...toolsOfKind('changes files')]);

export const EXCEL_TOOLS: ReadonlySet<string> = new Set(EXCEL_RUNTIME_TOOL_NAMES);
export const EXCEL_READING_TOOLS: ReadonlySet<string> = new Set(EXCEL_READ_TOOLS.map(excelRuntimeToolName));
export const EXCEL_PATH_FIELDS = ['path', 'image_path'] as const;

/** Never asked about. */
export const ORDINARY_TOOLS: ReadonlySet<string> = new Set([
  'todoread',
  'subagent_status',
  ...toolsOfKind('free'),
  ...TEMPLATE_TOOL_NAMES,
]);

export function hasExcelPrefix(tool: string): boolean {
  return tool.startsWith(`${EXCEL_SERVER_NAME}_`);
}

/** The product tools that ask at every call, whatever the rules say. */
export function isAlwaysAskProductTool(tool: string): boolean {
  return PRODUCT_TOOLS_BY_RUNTIME_NAME.get(tool)?.asks ?? false;
}

/** Such a call must be judged with the chat's temporary folder. */
export function namesFiles(tool: string): boolean {
  return SHELL_TOOLS.has(tool) || tool === 'decide' || toolPermission(tool).startsWith('file:');
}

/** What an "Always allow" of this tool covers. */
export function toolPermission(tool: string): string {
  if (FILE_READING_TOOLS.has(tool) || EXCEL_READING_TOOLS.has(tool)) return 'file:read';
  return FILE_WRITING_TOOLS.has(tool) || EXCEL_TOOLS.has(tool) ? 'file:change' : `tool:${tool}`;
}
