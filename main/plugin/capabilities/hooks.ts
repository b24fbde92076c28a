/*
 * Builds the engine hooks that tie a chat's tools and prompt to its loaded capabilities. A new
 * message starts a turn and prepares connectors and servers; the messages transform then fetches
 * the context for one model request and masks the tools; the system transform takes that same
 * context to rewrite the prompt. Tool mask and prompt therefore agree as long as the two
 * transforms run in this order. The state per chat lives in maps of limited size, so an entry may
 * be missing.
 */
import { CapabilityFailure } from '../../contracts/agents/failures.ts';
import { TITLE_PROMPT_OPENING, type Hooks } from '../../contracts/engine/plugin.ts';
import { isAskedByAnotherChat } from '../../contracts/harness/internal-agents.ts';
import { RecentMap } from '../../contracts/values/recent-map.ts';
import { isLearningGuideRequest, isPdfReaderRequest } from '../../governance/prompts.ts';
import type { CapabilityContext } from '../../governance/records.ts';
import { typedText } from '../chats/history.ts';
import { createShowUiTool } from '../chats/show-ui.ts';
import { settlesWithin } from '../../support/wait.ts';
import type { PluginContext } from '../entry/context.ts';
import { MAX_TRACKED_CHATS } from '../prompts/cache-events.ts';
import { messageLanguage } from '../prompts/language.ts';
import { correctRuntimeEnvironment, withTitleRules } from '../prompts/system-texts.ts';
import { builtinSkillSummary } from '../skills/builtin.ts';
import { createSkillOpener } from '../skills/opener.ts';
import { ChatContexts } from './chat-contexts.ts';
import { filterCapabilityInstructions } from './instruction-filter.ts';
import { createCapabilityLoader, SERVER_TOOLSETS, type CapabilityProviders } from './loader.ts';
import { createCapabilitySearch } from './search.ts';
import { contextSections } from './sections.ts';
import { capabilityToolMask, skillCreatorLoaded } from './tool-mask.ts';

/**
 * The longest that a message is held up. Preparation gets no abort signal and goes on after this
 * time.
 */
const PREPARATION_PATIENCE_MS = 5000;
const NOTHING_LOADED: CapabilityContext = { connectorPrefixes: [], skillNames: [] };

/** Keeps each chat's tool list and system prompt in step with what the chat has loaded. */
export function createCapabilityHooks(
  { options, request, cacheEvents, office }: PluginContext,
  providers: CapabilityProviders,
): Hooks {
  if (!options.capabilityManagement) return {};
  const { externalPrefixes, connectors = [] } = options.capabilityManagement;
  const { builtinSkillDirectories: skillFolders } = options;
  const openSkill = createSkillOpener(request, skillFolders);
  const contexts = new ChatContexts(request);
  const languages = new RecentMap<string | undefined>(MAX_TRACKED_CHATS);
  /** When each chat's member last wrote. */
  const writtenAt = new RecentMap<number>(MAX_TRACKED_CHATS);
  /** A retry may hand in the list that was transformed already. */
  const originalTexts = new WeakMap<string[], readonly string[]>();

  // A prefix is the server name and an underscore, so `mail_` belongs to the server `mail`. A
  // prefix outside the policy means an expired session; an allowed one without a connector means
  // missing configuration.
  function connectorOf(prefix: string) {
    if (!externalPrefixes.includes(prefix)) throw new CapabilityFailure('session_expired');
    const connector = connectors.find(({ serverName }) => `${serverName}_` === prefix);
    if (!connector) throw new CapabilityFailure('connector_not_configured');
    return connector;
  }

  return {
    tool: {
      search_capabilities: createCapabilitySearch(request),
      load_capabilities: createCapabilityLoader({
        ...providers,
        request,
        connectors,
        openSkill,
        writtenAt: (sessionId) => writtenAt.get(sessionId),
      }),
      show_ui: createShowUiTool(async (id) => (await contexts.read(id)).inlineUiEnabled === true),
    },

    async 'chat.message'({ sessionID }, { parts }) {
      const typed = typedText(parts);
      languages.touch(sessionID, messageLanguage(typed));
      // Empty messages and those sent by another chat do not count as the member writing. The
      // loader passes this time on when it resolves a connector.
      if (typed !== '' && !isAskedByAnotherChat(parts[0]?.messageID)) writtenAt.touch(sessionID, Date.now());
      const { connectorPrefixes, productCapabilities = [] } = await contexts.beginTurn(sessionID);
      // Connectors with a known tool list are left out; only those without one have to be resumed.
      const native = connectorPrefixes.map(connectorOf).filter(({ tools }) => tools === undefined);
      const servers = productCapabilities.filter((id) => SERVER_TOOLSETS.has(id));
      // One dead server or open sign-in must not silence the chat; its tools wait, or report their own failure.
      const prepared = Promise.allSettled([
        providers.resumeConnectors(native, sessionID),
        ...servers.map(async (id) => providers.startToolsetServer(id)),
      ]);
      await settlesWithin(prepared, PREPARATION_PATIENCE_MS);
    },

    async 'experimental.chat.messages.transform'(_input, { messages }) {
      const prompt = messages.map(({ info }) => info).findLast((info) => info.role === 'user');
      // Without a user message no step begins, and the system transform asks for a context itself.
      if (!prompt) return;
      const { sessionID } = prompt;
      cacheEvents.observeHistory(sessionID, messages);
      // The id of the latest compaction is the epoch, and a chat without one uses the empty
      // string. It stays the same from step to step until the next compaction.
      const compaction = messages.findLast(({ parts }) => parts.some(({ type }) => type === 'compaction'));
      const context = await contexts.beginStep(sessionID, compaction?.info.id ?? '');
      const skillAuthoring = skillCreatorLoaded(messages);
      cacheEvents.observeSkillAuthoring(sessionID, skillAuthoring);
      prompt.tools = capabilityToolMask(prompt, context, externalPrefixes, skillAuthoring);
    },

    async 'experimental.chat.system.transform'({ sessionID, model }, { system }) {
      // Title requests and the two kinds below leave before `finishStep`, which would use up the
      // context kept for the chat's own request.
      if (system[0]?.startsWith(TITLE_PROMPT_OPENING)) {
        system[0] = withTitleRules(system[0], languages.get(sessionID ?? ''));
        return;
      }
      if (isLearningGuideRequest(system) || isPdfReaderRequest(system)) return;
      const context = sessionID === undefined ? NOTHING_LOADED : await contexts.finishStep(sessionID);
      if (sessionID !== undefined) {
        cacheEvents.observeContext(sessionID, context);
        cacheEvents.observeDate(sessionID, system);
      }
      // The list is overwritten below. A retry with the same array starts again from the saved
      // texts; otherwise the sections would be added a second time.
      const original = originalTexts.get(system) ?? [...system];
      originalTexts.set(system, original);
      const own = original.map((text) =>
        filterCapabilityInstructions(correctRuntimeEnvironment(text, model), context, externalPrefixes),
      );
      const skills =
        sessionID === undefined ? [] : [builtinSkillSummary(skillFolders, office.computer !== undefined)];
      // Changed in place, since the engine holds this array, and reduced to a single text.
      system.splice(
        0,
        system.length,
        [...own, ...skills, ...contextSections(context, skillFolders)].join('\n'),
      );
    },
  };
}
