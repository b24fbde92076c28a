import { z } from 'zod';
import type { ToolIconName } from '../chat/tool-display.ts';
import {
  IdempotencyKeySchema,
  McpServerIdSchema,
  McpToolIdSchema,
  TaskIdSchema,
} from '../values/identifiers.ts';
import { JsonValueSchema } from '../values/json.ts';
import { TaskHandoffInputSchema } from '../work-items/handoff.ts';

/** The product tool server in the organization's MCP catalogue. */
export const PRODUCT_MCP_SERVER_ID = McpServerIdSchema.parse('05e1a000-0000-4000-8000-000000000000');
export const PRODUCT_MCP_SERVER_KEY = 'ostrel-product';

/** The server's name in the engine, and so the prefix of every tool's engine name. */
export const OSTREL_PRODUCT_RUNTIME_SERVER_NAME = 'ostrel';

/** Hidden arguments, written by the engine plugin and never advertised to a model. */
export const PRODUCT_CALL_CONTEXT_FIELD = '__ostrel_call_context';
export const TASK_COMPLETION_CONTEXT_FIELD = '__ostrel_completion_context';

/** "ask" is a write that the member approves first. */
type Access = 'read' | 'write' | 'ask';

// Listings follow this order. The number ends the tool's catalogue id: never change or reuse one.
const TABLE = [
  ['workflow_runs.search', 1, 'read', 'workflow', 'Search workflows'],
  ['workflow_runs.history', 2, 'read', 'workflow', 'Read workflow history'],
  ['projects.members', 3, 'read', 'users', 'List project members'],
  ['workflow_runs.get', 4, 'read', 'workflow', 'Read workflow'],
  ['workflow_runs.update_fields', 5, 'write', 'workflow', 'Update workflow fields'],
  ['workflow_runs.launch', 6, 'write', 'workflow', 'Start workflow'],
  ['workflow_runs.move', 7, 'write', 'workflow', 'Move workflow'],
  ['tasks.get', 8, 'read', 'circle-check', 'Read task'],
  ['tasks.start', 9, 'write', 'circle-check', 'Start task'],
  ['tasks.finish', 10, 'write', 'circle-check', 'Finish task'],
  ['tasks.skip', 11, 'ask', 'circle-check', 'Skip task'],
  ['tasks.retry_later', 12, 'write', 'clock', 'Wake up later'],
  ['tasks.cancel', 13, 'write', 'circle-check', 'Cancel task'],
  ['tasks.comments.add', 14, 'write', 'circle-check', 'Comment on task'],
  ['tasks.create', 15, 'write', 'circle-check', 'Create task'],
  ['tasks.update', 16, 'write', 'circle-check', 'Update task'],
  ['automations.search', 17, 'read', 'clock', 'Search automations'],
  ['automations.get', 18, 'read', 'clock', 'Read automation'],
  ['automations.runs', 19, 'read', 'clock', 'List automation runs'],
  ['automations.create', 20, 'write', 'clock', 'Create automation'],
  ['automations.update', 21, 'ask', 'clock', 'Update automation'],
  ['tasks.search', 22, 'read', 'circle-check', 'Search tasks'],
  ['meetings.find', 23, 'read', undefined, 'Find meetings'],
  ['meetings.read_transcript', 24, 'read', undefined, 'Read meeting transcript'],
  ['projects.list', 25, 'read', 'folder', 'List projects'],
  ['projects.create', 26, 'ask', 'folder', 'Create project'],
  ['projects.add_member', 27, 'ask', 'users', 'Add project member'],
  ['people.search', 28, 'read', 'users', 'Search people'],
] as const satisfies readonly (readonly [string, number, Access, ToolIconName | undefined, string])[];

export type ProductMcpToolName = (typeof TABLE)[number][0];
export const PRODUCT_MCP_TOOL_NAMES: readonly ProductMcpToolName[] = TABLE.map(([name]) => name);
export const ProductMcpToolNameSchema = z.enum(PRODUCT_MCP_TOOL_NAMES);

/** Ids of earlier product tools that a catalogue may still list. None has been retired yet. */
export const SUPERSEDED_PRODUCT_MCP_TOOL_IDS: ReadonlySet<string> = new Set();

/** Every product tool, for the server, the catalogue, the engine's rules, the plugin and the chat alike. */
export const OSTREL_PRODUCT_TOOL_PRESENTATIONS = TABLE.map(([name, number, access, icon, displayName]) => {
  const suffix = name.replaceAll('.', '_');
  return {
    name,
    runtimeName: `${OSTREL_PRODUCT_RUNTIME_SERVER_NAME}_${suffix}`,
    /** From when the server was named by its id, like any connector. Old chats still hold it. */
    legacyRuntimeName: `ostrel_${PRODUCT_MCP_SERVER_ID.replaceAll('-', '')}_${suffix}`,
    mcpServerId: PRODUCT_MCP_SERVER_ID,
    mcpToolId: McpToolIdSchema.parse(`05e1a000-0000-4000-8000-${String(number).padStart(12, '0')}`),
    displayName,
    icon,
    /** A call needs an `idempotency_key`. */
    mutates: access !== 'read',
    asks: access === 'ask',
    risk: access === 'read' ? 'read' : 'write',
  } as const;
});
export type ProductToolPresentation = (typeof OSTREL_PRODUCT_TOOL_PRESENTATIONS)[number];

const indexBy = (key: 'name' | 'runtimeName' | 'mcpToolId'): ReadonlyMap<string, ProductToolPresentation> =>
  new Map(OSTREL_PRODUCT_TOOL_PRESENTATIONS.map((tool) => [tool[key], tool]));

export const PRODUCT_TOOLS = Object.fromEntries(indexBy('name')) as Readonly<
  Record<ProductMcpToolName, ProductToolPresentation>
>;
export const PRODUCT_TOOLS_BY_RUNTIME_NAME = indexBy('runtimeName');
export const PRODUCT_TOOLS_BY_ID = indexBy('mcpToolId');

/** The arguments of "tasks.finish". The plugin and the server both parse them, and must get the same JSON. */
export const TaskCompletionArgumentsSchema = z.strictObject({
  task_id: TaskIdSchema,
  output_id: JsonValueSchema.describe(
    "For a switch task only, provide the output ID from the task's node outputs in workflow_runs.get workflow_board. Omit for all other tasks; any supplied value is ignored for non-switch tasks.",
  ).exactOptional(),
  handoff: TaskHandoffInputSchema.describe(
    "Optional note for later tasks on the same workflow item, shown to them and to people: summary and files, both optional. The summary is saved as the task's result.",
  ).exactOptional(),
  idempotency_key: IdempotencyKeySchema,
});
export type TaskCompletionArguments = z.infer<typeof TaskCompletionArgumentsSchema>;
