/*
 * Decides by name which tools a chat's model may see. Fixed switches, the loaded toolsets and the
 * connector prefixes each can hide a tool, and a name that passes them all keeps the value the
 * prompt gave it. A separate check reads the message history to tell whether the skill creator was
 * loaded.
 */
import { PRODUCT_TOOLS } from '../../contracts/agents/product-tools.ts';
import type { ChatToolName } from '../../contracts/agents/tool-names.ts';
import { TEMPLATE_CAPABILITY_ID, toolsetsShowTool } from '../../contracts/agents/toolsets.ts';
import type { EngineMessage, EngineUserMessage } from '../../contracts/engine/parts.ts';
import { SKILL_AUTHORING_TOOL_NAMES } from '../../governance/bridge.ts';
import type { CapabilityContext } from '../../governance/records.ts';

const SKILL_CREATOR_ID = 'skill:skill-creator';
const NEVER_SHOWN = [
  'skill',
  'load_connectors',
  'list_mcp_resource_templates',
  'list_mcp_resources',
  'read_mcp_resource',
];

/**
 * The prompt's tool map with everything hidden that the chat may not use yet. It answers by name, because the
 * names of a connector's tools are not known before the engine has connected to it.
 */
export function capabilityToolMask(
  prompt: EngineUserMessage,
  context: CapabilityContext,
  externalPrefixes: readonly string[],
  skillAuthoring: boolean,
): Record<string, boolean> {
  // A context without product capabilities gives an empty set.
  const toolsets = new Set(context.productCapabilities);
  // An advisor that is the very model of this prompt does not count as one.
  const hasAdvisor = context.advisorModelId !== undefined && context.advisorModelId !== prompt.model.modelID;
  // The record type demands an entry for every chat tool name, so a new name fails the type check
  // until it is decided here.
  const chatTools: Readonly<Record<ChatToolName, boolean | undefined>> = {
    chat_search: true,
    chat_read: true,
    chat_message: true,
    show_ui: context.inlineUiEnabled,
    advisor: hasAdvisor && toolsets.has(TEMPLATE_CAPABILITY_ID),
    decide: context.decideEnabled,
    project_files: context.projectFilesEnabled,
  };
  const switches = new Map<string, boolean | undefined>([
    ...NEVER_SHOWN.map((name) => [name, false] as const),
    ...SKILL_AUTHORING_TOOL_NAMES.map((name) => [name, skillAuthoring] as const),
    [PRODUCT_TOOLS['tasks.retry_later'].runtimeName, context.taskRetryEnabled],
    ...Object.entries(chatTools),
  ]);
  // Prefixes can overlap. With notes_ and notes_work_, the tool notes_work_create must be matched
  // to notes_work_, so the longer one has to be tried first.
  const longestFirst = externalPrefixes.toSorted((left, right) => right.length - left.length);

  function isShown(name: string): boolean {
    // A switch that is undefined hides its tool just as false does. A switch that is on does not
    // settle the matter: the toolsets and the prefix are still asked.
    if ((switches.has(name) && !switches.get(name)) || !toolsetsShowTool(name, toolsets)) return false;
    const prefix = longestFirst.find((known) => name.startsWith(known));
    // A name without a known prefix belongs to no external connector and stays shown; the others
    // need their prefix in this chat's list.
    return prefix === undefined || context.connectorPrefixes.includes(prefix);
  }

  // The target is a copy, so the prompt's own map stays unchanged. Only reads by name are masked;
  // listing the keys still gives the names the prompt had.
  return new Proxy(
    { ...prompt.tools },
    {
      get: (previous, name) =>
        typeof name === 'string' && !isShown(name) ? false : Reflect.get(previous, name),
    },
  );
}

export function skillCreatorLoaded(messages: readonly EngineMessage[]): boolean {
  return messages.some(({ parts }) =>
    parts.some((part) => {
      // A load_capabilities call that is still running or has failed does not count, even if it
      // names the skill.
      if (part.type !== 'tool' || part.tool !== 'load_capabilities' || part.state.status !== 'completed')
        return false;
      const { ids } = part.state.input;
      return Array.isArray(ids) && ids.includes(SKILL_CREATOR_ID);
    }),
  );
}
