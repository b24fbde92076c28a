/*
 * Joins the tool groups into one table and prepares a tool when it is first asked for.
 * registeredTool looks in the shared map and, on a miss, has register combine the tool with its
 * contract entry, a descriptor and an input normalizer.
 */
import { PRODUCT_TOOLS, type ProductMcpToolName } from '../../contracts/agents/product-tools.ts';
import { flexibleToolInput, withOptionalInputGuidance } from '../../contracts/agents/tool-input.ts';
import { ProductMcpLoopbackToolSchema, type ToolDescriptor } from '../server/loopback-protocol.ts';
import { automationTools } from './automations/tools.ts';
import { meetingTools } from './meetings.ts';
import { projectTools } from './projects.ts';
import { taskAuthoringTools } from './tasks/authoring.ts';
import { taskReadTools } from './tasks/reads.ts';
import { taskStateTools } from './tasks/state.ts';
import type { ProductTool } from './tool.ts';
import { workflowRunChangeTools } from './workflow-runs/changes.ts';
import { workflowRunReadTools } from './workflow-runs/reads.ts';

/**
 * The Record type makes a missing tool name a compile error. If two groups used the same key, the
 * later spread would win.
 */
const TOOLS: Readonly<Record<ProductMcpToolName, ProductTool>> = {
  ...taskReadTools,
  ...taskStateTools,
  ...taskAuthoringTools,
  ...workflowRunReadTools,
  ...workflowRunChangeTools,
  ...automationTools,
  ...meetingTools,
  ...projectTools,
};

interface RegisteredTool extends ProductTool {
  readonly mutates: boolean;
  readonly descriptor: ToolDescriptor;
  normalize(input: unknown): unknown;
}

/** Filled on first use: converting 28 schemas would delay every start of the engine. */
const registered = new Map<ProductMcpToolName, RegisteredTool>();

/**
 * Stores the entry only after register has returned, so a failed registration leaves nothing
 * behind and the next call tries again.
 */
export function registeredTool(name: ProductMcpToolName): RegisteredTool {
  const tool = registered.get(name) ?? register(name);
  registered.set(name, tool);
  return tool;
}

function register(name: ProductMcpToolName): RegisteredTool {
  const tool = TOOLS[name];
  const { icon, mutates } = PRODUCT_TOOLS[name];
  // The schema and normalize come from the same call and belong together: agents see the one, and
  // their input passes through the other.
  const { inputSchema, normalize } = flexibleToolInput(tool.agentInput);
  const descriptor = ProductMcpLoopbackToolSchema.parse({
    name,
    ...(icon && { icon }),
    description: withOptionalInputGuidance(tool.description),
    inputSchema,
    annotations: { readOnlyHint: !mutates },
  });
  return { ...tool, mutates, descriptor, normalize };
}
