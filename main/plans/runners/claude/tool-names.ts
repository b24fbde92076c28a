// Between the agent's names for tools and their arguments, and the engine's, in which policy and cards speak.
import type { PlainRecord } from '../../../contracts/values/records.ts';

/**
 * Contains the key `ostrel` under which the runner registers its MCP server, so the two must
 * change together.
 */
export const PRODUCT_TOOL_PREFIX = 'mcp__ostrel__';
export const QUESTION_TOOL = 'AskUserQuestion';

/**
 * Several agent names share one engine name, so the map cannot simply be reversed.
 */
const ENGINE_NAMES = new Map([
  ['Bash', 'bash'],
  ['Read', 'read'],
  ['Write', 'write'],
  ['Edit', 'edit'],
  ['MultiEdit', 'edit'],
  ['NotebookEdit', 'edit'],
  ['Glob', 'glob'],
  ['Grep', 'grep'],
  ['WebFetch', 'webfetch'],
  ['WebSearch', 'websearch'],
  ['TodoWrite', 'todowrite'],
  ['Task', 'task'],
  ['Agent', 'task'],
]);
const FILE_TOOLS = new Set(['read', 'write', 'edit']);

export function openCodeToolName(name: string): string {
  // `mcp__ostrel__bash` gives `bash`. The bare prefix leaves an empty string, which is falsy, so
  // the name is then looked up like any other and returned unchanged.
  const productTool = name.startsWith(PRODUCT_TOOL_PREFIX) && name.slice(PRODUCT_TOOL_PREFIX.length);
  return productTool || (ENGINE_NAMES.get(name) ?? name);
}

export function engineInput(tool: string, input: PlainRecord): PlainRecord {
  const filePath = input['file_path'];
  // Adds `filePath` beside `file_path` and does not replace it.
  return FILE_TOOLS.has(tool) && typeof filePath === 'string' ? { ...input, filePath } : input;
}

/** The policy may have redirected the path. */
export function claudeInput(tool: string, approved: PlainRecord): PlainRecord {
  // With `file_path` '/a' and an approved `filePath` '/b', the result has only `file_path` '/b'.
  const { filePath, ...others } = approved;
  return FILE_TOOLS.has(tool) && filePath !== undefined ? { ...others, file_path: filePath } : approved;
}
