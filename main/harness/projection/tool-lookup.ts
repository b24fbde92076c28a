/*
 * Maps the tool names that the engine reports to the descriptors used for display. Two maps are
 * built once when the module loads, one for local tools and one for product tools, and the
 * exported functions only read them. A name found in neither map yields null, or undefined where
 * the product name is asked for.
 */
import {
  OSTREL_PRODUCT_TOOL_PRESENTATIONS,
  type ProductMcpToolName,
} from '../../contracts/agents/product-tools.ts';
import type { LocalToolName } from '../../contracts/agents/tool-names.ts';
import { COMPUTER_TOOL_ACTIONS } from '../../contracts/chat/computer-actions.ts';
import type { ToolDescriptor } from '../../contracts/harness/tool-descriptor.ts';
import { COMPUTER_LABELS, TOOL_ICONS, TOOL_LABELS } from './tool-labels.ts';

/**
 * Computer actions come after the plain labels, so their label would win if a name were in both.
 */
const localTools: ReadonlyMap<string, ToolDescriptor> = new Map(
  [
    ...Object.entries(TOOL_LABELS),
    ...Array.from(COMPUTER_TOOL_ACTIONS, ([name, action]) => [name, COMPUTER_LABELS[action]] as const),
  ].map(([name, displayName]) => {
    const icon = TOOL_ICONS[name as LocalToolName];
    return [
      name,
      { source: 'local', mcpServerId: null, mcpToolId: null, displayName, ...(icon && { icon }) },
    ];
  }),
);

const productTools: ReadonlyMap<string, { name: ProductMcpToolName; descriptor: ToolDescriptor }> = new Map(
  OSTREL_PRODUCT_TOOL_PRESENTATIONS.flatMap((tool) => {
    const { name, mcpServerId, mcpToolId, displayName, icon } = tool;
    const source = 'ostrel_product' as const;
    const entry = {
      name,
      descriptor: { source, mcpServerId, mcpToolId, displayName, ...(icon && { icon }) },
    };
    // The current and the legacy runtime name share one entry, so calls recorded under either
    // resolve alike.
    return [tool.runtimeName, tool.legacyRuntimeName].map((engineName) => [engineName, entry] as const);
  }),
);

export function findNativeOpenCodeTool(engineName: string): ToolDescriptor | null {
  return localTools.get(engineName) ?? null;
}

export function findProductOpenCodeTool(engineName: string): ToolDescriptor | null {
  return productTools.get(engineName)?.descriptor ?? null;
}

export function productToolName(engineName: string): ProductMcpToolName | undefined {
  return productTools.get(engineName)?.name;
}
