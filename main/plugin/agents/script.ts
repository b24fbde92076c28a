/*
 * Offers a tool that runs model-written code in the main process, together with the list of tools
 * that the code may call. That list is worked out once from the connectors and the tool policy
 * when the hooks are created, and is then sent with each run. A call parses its arguments, checks
 * the call id, gathers the session's attachments and sends a single request. The reply is returned
 * with its tool calls reduced to counts per name.
 */
import { z } from 'zod';
import { hostedConnectorLocalFileTool } from '../../contracts/agents/connector-files.ts';
import { openCodeMcpToolName } from '../../contracts/agents/engine-names.ts';
import { CapabilityFailure } from '../../contracts/agents/failures.ts';
import { OSTREL_PRODUCT_TOOL_PRESENTATIONS } from '../../contracts/agents/product-tools.ts';
import type { Hooks } from '../../contracts/engine/plugin.ts';
import { tool } from '../../contracts/engine/tool.ts';
import { TEMPLATE_TOOL_NAMES } from '../../contracts/templates/tools.ts';
import { UuidSchema } from '../../contracts/values/identifiers.ts';
import { OffsetDateTimeSchema } from '../../contracts/values/times.ts';
import {
  SCRIPT_CODE_MAX_LENGTH,
  ScriptRunRequestSchema,
  ScriptRunResultSchema,
} from '../../governance/bridge.ts';
import type { PluginConnector, ToolPolicy } from '../../governance/records.ts';
import type { PluginContext } from '../entry/context.ts';
import { parseToolArguments } from '../tools/adapt.ts';
import { SCRIPT_TOOL_DESCRIPTION } from './script-description.ts';

const DESCRIPTION_MAX_LENGTH = 200;
const MAX_CONNECTOR_TOOLS = 1000;

/**
 * Every field is optional, and an empty object still counts as a check test: check_test {} is sent
 * as checkTest {}, while leaving it out sends no checkTest at all.
 */
const CheckTestSchema = z.strictObject({
  automation_id: UuidSchema.describe(
    'The automation this check is for, from automations.search: the test then uses its current bookmark and processed keys. Omit for a new automation.',
  ).optional(),
  start_from: z
    .string()
    .describe(
      "The start date you plan to save, as an ISO timestamp with offset. Default: the automation's current start date, else now.",
    )
    .optional(),
  lookback_days: z
    .int()
    .min(1)
    .max(365)
    .describe(
      "The lookback window you plan to save, in days: how far back the script reads. It doesn't move the start date, which alone decides which items start work. Default: 7.",
    )
    .optional(),
  meeting_id: z
    .string()
    .min(1)
    .max(200)
    .describe(
      "For an after-meeting automation's check: a recorded meeting's id from meetings.find. The script then reads that meeting as input.meeting and its transcript with readTranscript(), as it will when a meeting ends.",
    )
    .optional(),
});

const ADVERTISED = {
  description: z
    .string()
    .max(DESCRIPTION_MAX_LENGTH)
    .describe(
      'What the script does, in at most 8 plain words the user understands, shown in the chat while it runs. For example: Finding unpaid invoices in Gmail. No code, tool names or technical terms.',
    ),
  code: z.string().min(1).max(SCRIPT_CODE_MAX_LENGTH),
  check_test: CheckTestSchema.describe('Run the script as an automation check test.').optional(),
};

/**
 * Used for parsing in place of the advertised shape. It swaps in the request's own code rule and a
 * real date check for start_from, which is advertised as a plain string.
 */
const ArgumentsSchema = z.strictObject({
  ...ADVERTISED,
  code: ScriptRunRequestSchema.shape.code,
  check_test: CheckTestSchema.extend({ start_from: OffsetDateTimeSchema.optional() }).optional(),
});

export function createScriptHooks({ options, request, ownAttachments }: PluginContext): Hooks {
  const { capabilityManagement, toolPolicy, templateCommands, computerUse } = options;
  if (!capabilityManagement) return {};
  // Fixed for the life of these hooks. Without a tool policy there are no connector tools, product
  // tools or file policy, and only the browser and computer flags can remain.
  const granted = {
    tools: toolPolicy ? scriptConnectorTools(capabilityManagement.connectors ?? [], toolPolicy) : [],
    ...(toolPolicy && {
      productTools: scriptProductTools(toolPolicy, templateCommands !== undefined),
      filePolicy: toolPolicy,
    }),
    browser: true as const,
    ...(computerUse && { computer: true as const }),
  };
  const executeCode = tool({
    description: SCRIPT_TOOL_DESCRIPTION,
    args: ADVERTISED,
    async execute(args, { sessionID: sessionId, callID: callId, directory, abort }) {
      const { code, check_test: test } = parseToolArguments('execute_code', ArgumentsSchema, args);
      // The call id comes from the engine and not from the model, so it is checked apart from the
      // arguments, before anything is sent.
      if (!ScriptRunRequestSchema.shape.callId.safeParse(callId).success)
        throw new CapabilityFailure('session_expired');
      // Renames the fields for the request and leaves absent ones out. Testing lookback_days for
      // truth drops no valid value, because the schema's minimum is 1.
      const checkTest = test && {
        ...(test.automation_id && { automationId: test.automation_id }),
        ...(test.start_from && { startFrom: test.start_from }),
        ...(test.lookback_days && { lookbackDays: test.lookback_days }),
        ...(test.meeting_id && { meetingId: test.meeting_id }),
      };
      // Attachments are looked up at each call, so files added to the session after setup are
      // included.
      const run = {
        sessionId,
        callId,
        code,
        ...(directory && { directory }),
        attachments: [...ownAttachments.of(sessionId)],
        ...(checkTest && { checkTest }),
      };
      const result = ScriptRunResultSchema.parse(
        await request({ action: 'script.run', ...run, ...granted }, abort),
      );
      // Turns the list of calls into counts: ['a', 'b', 'a'] becomes {a: 2, b: 1}. A script with
      // many repeated calls thus adds little to the chat.
      const calls = [...Map.groupBy(result.toolCalls, (name) => name)].map(([name, { length }]) => [
        name,
        length,
      ]);
      return JSON.stringify({ ...result, toolCalls: Object.fromEntries(calls) });
    },
  });
  return { tool: { execute_code: executeCode } };
}

/**
 * Flattens all connectors into one list in their given order. The cap applies after filtering, so
 * blocked tools use up none of the 1000 places.
 */
function scriptConnectorTools(connectors: readonly PluginConnector[], policy: ToolPolicy) {
  return connectors
    .flatMap(({ id: connectorId, serverName, hosted, tools = [] }) =>
      tools.flatMap(({ name: toolName }) => {
        // Only hosted connectors lose these tools; the same tool name on another connector goes on
        // to the policy check.
        if (hosted && hostedConnectorLocalFileTool(toolName)) return [];
        // The policy's rules and its always-ask list are both keyed by this engine name, while
        // toolName keeps the connector's own name for the call.
        const name = openCodeMcpToolName(serverName, toolName, true);
        return entry(policy, { name, connectorId, toolName }, policy.connectorAlwaysAsk?.includes(name));
      }),
    )
    .slice(0, MAX_CONNECTOR_TOOLS);
}

/**
 * Product tools go through the policy rules. Template tools skip them: they depend only on
 * hasTemplates and carry no approval field.
 */
function scriptProductTools(policy: ToolPolicy, hasTemplates: boolean) {
  return [
    ...OSTREL_PRODUCT_TOOL_PRESENTATIONS.flatMap(({ runtimeName, name, asks }) =>
      entry(policy, { name: runtimeName, toolName: name }, asks),
    ),
    ...(hasTemplates ? TEMPLATE_TOOL_NAMES : []).map((name) => ({ name, toolName: name })),
  ];
}

/** None for a tool that is blocked or has no rule. */
function entry<Tool extends { readonly name: string }>(
  { connectorRules }: ToolPolicy,
  named: Tool,
  asksEveryTime: boolean | undefined,
): (Tool & { approval?: 'ask' | 'every_time' })[] {
  // Returns a list of none or one so that flatMap can drop tools. Asking every time outranks the
  // rule: 'allow' with asksEveryTime gives 'every_time', 'ask' alone gives 'ask', and 'allow'
  // alone gives no approval field.
  const rule = connectorRules[named.name];
  if (rule !== 'allow' && rule !== 'ask') return [];
  if (asksEveryTime) return [{ ...named, approval: 'every_time' }];
  return [rule === 'ask' ? { ...named, approval: 'ask' } : named];
}
