// The trusted plugin: the one file that the engine loads to get the product's tools and its tool policy.
import type { Hooks, PluginInput } from '../contracts/engine/plugin.ts';
import { GatewayPluginOptionsSchema } from '../governance/records.ts';
import { createAdvisorHooks } from './agents/advisor.ts';
import { createBrowserHooks } from './agents/browser.ts';
import { createDecideHooks } from './agents/decide.ts';
import { createScriptHooks } from './agents/script.ts';
import { createTemplateHooks } from './agents/templates.ts';
import { createWebHooks } from './agents/web.ts';
import { capabilityRequester } from './bridge/client.ts';
import { createProductCallHooks } from './bridge/product-calls.ts';
import { createCapabilityHooks } from './capabilities/hooks.ts';
import { createProjectFilesHooks } from './capabilities/project-files.ts';
import { createChatHooks } from './chats/tools.ts';
import { createNativeConnectorHooks } from './connectors/native-hooks.ts';
import { NativeConnectors } from './connectors/native.ts';
import { connectorProviders } from './connectors/providers.ts';
import { createConnectorToolHooks } from './connectors/tools.ts';
import { composeHooks } from './entry/compose.ts';
import type { PluginContext } from './entry/context.ts';
import { compatibilityModelMetadata } from './entry/model-metadata.ts';
import { createMediaHooks } from './media/hooks.ts';
import { OwnAttachmentReads } from './media/own-attachments.ts';
import { createComputerHooks, createExcelHooks, createPythonHooks } from './office/hooks.ts';
import { createOfficeReadHooks } from './office/reads.ts';
import { createOfficeServices, toolsetProviders } from './office/services.ts';
import { createToolPolicyHooks } from './policy/hooks.ts';
import { PromptCacheEvents } from './prompts/cache-events.ts';
import { createModelCallHooks } from './prompts/model-calls.ts';
import { createReminderHooks } from './prompts/reminders.ts';
import { createSummaryRescueHooks } from './prompts/summary-rescue.ts';
import { SearchSlots } from './search/slots.ts';
import { createLearningGuideHooks } from './skills/guide-tool.ts';
import { createSkillHooks } from './skills/hooks.ts';
import { createSubagentHooks } from './subagents/hooks.ts';
import { withTolerantTools } from './tools/adapt.ts';
import { createShellHooks } from './tools/shell.ts';
import { ToolStageTimings } from './tools/stage-timings.ts';

/**
 * Each hook runs in this order across the sets, and a later tool replaces an earlier one of its name. A set whose
 * options are missing returns no hooks. Whatever acts on a call before it runs belongs after the policy.
 */
const HOOK_SETS: readonly ((context: PluginContext) => Hooks)[] = [
  createSummaryRescueHooks,
  (context) =>
    createCapabilityHooks(context, { ...connectorProviders(context), ...toolsetProviders(context.office) }),
  createChatHooks,
  createProjectFilesHooks,
  createAdvisorHooks,
  createDecideHooks,
  createWebHooks,
  createBrowserHooks,
  createScriptHooks,
  createTemplateHooks,
  createSkillHooks,
  createLearningGuideHooks,
  createMediaHooks,
  createReminderHooks,
  createSubagentHooks,
  createConnectorToolHooks,
  createComputerHooks,
  createToolPolicyHooks,
  createOfficeReadHooks,
  createExcelHooks,
  createNativeConnectorHooks,
  createProductCallHooks,
  createShellHooks,
  createPythonHooks,
  createModelCallHooks,
];

/** The engine makes one instance for each folder, and all of them share the disk. */
const searchSlots = new SearchSlots();

/**
 * Called with the engine's input and unchecked options, it builds one context and lets each hook
 * set take from it what it needs. Everything in that context is new for each call except
 * `searchSlots`, which lives at module level so that the limit on working slices holds across all
 * folders. Moving it in here would give each folder its own limit.
 */
export async function server(input: PluginInput, rawOptions: unknown): Promise<Hooks> {
  // Throws on options of the wrong shape, which rejects the whole call before any service exists.
  // The hook sets receive this parsed result, not the raw options.
  const options = GatewayPluginOptionsSchema.parse(rawOptions);
  // In this mode the requester, the services and the hook sets are never created, so none of the
  // tools in HOOK_SETS and no policy hooks come from this instance.
  if (options.metadataProviderId !== undefined) return compatibilityModelMetadata(options);
  // Made before the context because the connectors and the office services take it too; they and
  // the hook sets share this one requester.
  const request = capabilityRequester(options.capabilityManagement);
  // The sets work together through these objects, so each must be created once here and not inside
  // a set. The skill hooks, for example, report approval waits to the same `timings` that wraps
  // the finished hooks below.
  const context: PluginContext = {
    client: input.client,
    directory: input.directory,
    options,
    request,
    nativeConnectors: new NativeConnectors({ ...input, request }),
    office: createOfficeServices(input, options, request),
    ownAttachments: new OwnAttachmentReads(),
    cacheEvents: new PromptCacheEvents(),
    timings: new ToolStageTimings(),
    searchSlots,
  };
  // Works from the inside out: the sets are created in list order, merged into one, given tolerant
  // tools, and wrapped by the timings last. The timings thus surround the tool adaptation as well.
  // An error while any set is created fails the whole call.
  return context.timings.around(withTolerantTools(composeHooks(HOOK_SETS.map((create) => create(context)))));
}
