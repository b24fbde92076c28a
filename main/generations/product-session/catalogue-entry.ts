/*
 * Matches the tools built into this program against those the backend lists, and sorts them into
 * usable ones and rejected ones with a reason. The check runs both ways: first each built-in tool
 * is looked up in the list, then the list is searched for ids that are not known here.
 */
import {
  OSTREL_PRODUCT_TOOL_PRESENTATIONS,
  PRODUCT_TOOLS_BY_ID,
  SUPERSEDED_PRODUCT_MCP_TOOL_IDS,
  type ProductToolPresentation,
} from '../../contracts/agents/product-tools.ts';
import type { ManifestTool } from '../../governance/catalogue.ts';

export interface RejectedTool {
  readonly toolId: string;
  readonly reason:
    | 'missing_tool'
    | 'ambiguous_tool'
    | 'renamed_tool'
    | 'unsupported_contract_version'
    | 'unknown_tool';
  /**
   * Null for an unknown tool, as this build has no name to expect.
   */
  readonly expectedName: string | null;
}

/** Which tools of the backend's catalogue this build can run. One that it cannot never stops the others. */
export function compatibleTools(listed: readonly ManifestTool[]) {
  const compatible: ProductToolPresentation[] = [];
  const rejected: RejectedTool[] = [];
  for (const tool of OSTREL_PRODUCT_TOOL_PRESENTATIONS) {
    const reason = incompatibility(tool, listed);
    if (reason) rejected.push({ toolId: tool.mcpToolId, reason, expectedName: tool.name });
    else compatible.push(tool);
  }
  for (const { id } of listed) {
    // Superseded ids are passed over in silence: they are neither offered nor reported.
    if (PRODUCT_TOOLS_BY_ID.has(id) || SUPERSEDED_PRODUCT_MCP_TOOL_IDS.has(id)) continue;
    rejected.push({ toolId: id, reason: 'unknown_tool', expectedName: null });
  }
  return { compatible, rejected };
}

function incompatibility(
  { mcpToolId, name }: ProductToolPresentation,
  listed: readonly ManifestTool[],
): RejectedTool['reason'] | undefined {
  const entry = listed.find(({ id }) => id === mcpToolId);
  if (!entry) return 'missing_tool';
  // The entry counts itself, so more than one means that another shares its id or its name. This
  // comes before the name check, because `find` would simply have taken the first of two.
  if (listed.filter((other) => other.id === entry.id || other.name === entry.name).length > 1)
    return 'ambiguous_tool';
  if (entry.name !== name) return 'renamed_tool';
  // An entry without a version counts as version 1.
  return (entry.contractVersion ?? 1) === 1 ? undefined : 'unsupported_contract_version';
}
