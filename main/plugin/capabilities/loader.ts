/*
 * Provides the tool that loads skills, toolsets and connectors by id and reports on each one.
 * `loadAll` takes the ids one after another, and `loadOne` picks the path by the form of the id.
 * Servers and connectors are made ready first, and only then is the main process asked to load
 * them. Failures become entries in the result, except for an abort, which ends the whole call.
 */
import { z } from 'zod';
import { ToolCallIdSchema } from '../../contracts/agents/approval-requests.ts';
import {
  CapabilityFailure,
  safeCapabilityFailure,
  type CapabilityFailureCode,
  type CapabilityFailureEnvelope,
} from '../../contracts/agents/failures.ts';
import {
  LIBRARY_SKILL_ID_PATTERN,
  LISTED_BUILTIN_SKILL_IDS,
  SkillIdSchema,
  type SkillId,
} from '../../contracts/agents/skill-ids.ts';
import {
  COMPUTER_CAPABILITY_ID,
  EXCEL_ADVANCED_CAPABILITY_ID,
  EXCEL_CAPABILITY_ID,
  ProductCapabilityIdSchema,
  toolsetCapabilityId,
  type ProductCapabilityId,
} from '../../contracts/agents/toolsets.ts';
import type { ToolContext } from '../../contracts/engine/tool.ts';
import { prefixedUuidPattern, UuidSchema } from '../../contracts/values/identifiers.ts';
import type { PluginConnector } from '../../governance/records.ts';
import type { RequestCapability } from '../bridge/client.ts';
import type { PluginTool } from '../tools/adapt.ts';

const CONNECTOR_ID_PATTERN = prefixedUuidPattern('connector:');
/**
 * Leads from the public toolset id back to the product capability id that requests use.
 */
const TOOLSETS: ReadonlyMap<string, ProductCapabilityId> = new Map(
  ProductCapabilityIdSchema.options.map((id) => [toolsetCapabilityId(id), id]),
);
/** These toolsets are servers of their own, which have to be started first. */
export const SERVER_TOOLSETS: ReadonlySet<ProductCapabilityId> = new Set([
  EXCEL_CAPABILITY_ID,
  EXCEL_ADVANCED_CAPABILITY_ID,
  COMPUTER_CAPABILITY_ID,
]);

/** After one of these every further id would fail in the same way. */
const STOPPING_CODES: ReadonlySet<CapabilityFailureCode> = new Set([
  'session_expired',
  'organization_access_denied',
  'cancelled',
  'authentication_cancelled',
]);

/**
 * Deliberately wide: an unknown id should fail as one entry and not spoil the whole list.
 */
const anyId = z.string().min(1).max(200);
const LoadIdsShapeSchema = z.strictObject({ ids: z.array(anyId).max(64) });

/**
 * Exactly one item, because each load request names a single id.
 */
const LoadedReplySchema = z.object({
  loaded: z.tuple([z.looseObject({ id: z.string(), skill: z.looseObject({}).optional() })]),
  availableFrom: z.literal('next_model_request'),
});
const ResolvedConnectorSchema = z.strictObject({
  connectors: z.tuple([z.strictObject({ id: UuidSchema, serverName: z.string() })]),
});

/** What makes each kind of capability usable in the engine. */
export interface CapabilityProviders {
  /**
   * The signal is optional because resuming a chat starts servers without one.
   */
  readonly startToolsetServer: (id: ProductCapabilityId, signal?: AbortSignal) => Promise<void>;
  /** Signs in and connects. Returns the engine's names of the connector's tools, where they are known beforehand. */
  readonly prepareConnector: (
    connector: PluginConnector,
    sessionId: string,
    signal?: AbortSignal,
  ) => Promise<readonly string[]>;
  /** Makes the native connectors that a chat has loaded ready again. */
  readonly resumeConnectors: (connectors: readonly PluginConnector[], sessionId: string) => Promise<void>;
}

interface LoaderOptions extends CapabilityProviders {
  readonly request: RequestCapability;
  readonly connectors: readonly PluginConnector[];
  /** When the member last wrote in a chat, as far as that is known. */
  readonly writtenAt: (sessionId: string) => number | undefined;
  /** Returns the skill's instructions. */
  readonly openSkill: (id: SkillId, context: ToolContext) => Promise<string>;
}

/**
 * Returns `never`, so it can stand after `??` and leave the value before it defined.
 */
function refuse(code: CapabilityFailureCode): never {
  throw new CapabilityFailure(code);
}

export function createCapabilityLoader(options: LoaderOptions): PluginTool {
  return {
    description:
      'Load capabilities by their exact ids from search_capabilities or the list of built-in skills. ' +
      'A skill: id returns its instructions, a toolset: id adds product tools and their guide, a connector: id adds outside tools. ' +
      'New tools are available from the next step of this run: do not batch loading with calls that depend on it, and do not wait for a reply from the user. ' +
      'Call only the names and schemas that a load exposes; never guess provider methods. ' +
      'Loading never runs actions or grants permissions, and a connector may still need authentication. ' +
      'Each id is reported separately, and earlier loads stay active. ' +
      'Automations use toolset:ostrel.automations; Excel workbooks use toolset:ostrel.excel.',
    validation: 'own',
    args: {
      ids: z
        .array(
          z.union([
            z.enum(LISTED_BUILTIN_SKILL_IDS),
            z.string().regex(LIBRARY_SKILL_ID_PATTERN),
            z.enum([...TOOLSETS.keys()]),
            z.string().regex(CONNECTOR_ID_PATTERN),
            // Lets a wrong id through, to be reported alone.
            anyId,
          ]),
        )
        .max(64),
    },
    async execute(args, context) {
      // Checked before anything is loaded.
      if (!ToolCallIdSchema.safeParse(context.callID).success) {
        throw new Error('The runtime did not provide trusted capability-call identity.');
      }
      // A wrong shape fails the call as a whole. The set drops repeated ids and keeps the first
      // order, so a, b, a loads a and then b.
      const { ids } = LoadIdsShapeSchema.safeParse(args).data ?? refuse('capability_arguments_invalid');
      const results = await loadAll(options, new Set(ids), context);
      // The output lists every result, the metadata only those that failed or were skipped.
      const issues = results.filter(({ status }) => status !== 'loaded');
      return { output: JSON.stringify({ results }), metadata: { structuredContent: { results: issues } } };
    },
  };
}

async function loadAll(options: LoaderOptions, ids: Iterable<string>, context: ToolContext) {
  const results: { readonly status: string; readonly [field: string]: unknown }[] = [];
  let stop: CapabilityFailureEnvelope | undefined;
  // One at a time, since a failure may decide that the rest are skipped. If b of a, b, c fails
  // with `session_expired`, the results are loaded, failed and skipped, and c carries b's error.
  for (const id of ids) {
    context.abort.throwIfAborted();
    if (stop) {
      results.push({ id, name: id, status: 'skipped', ...stop });
      continue;
    }
    try {
      // The requested id and the status come after the spread, so fields of the reply cannot
      // replace them.
      results.push({ ...(await loadOne(options, id, context)), id, status: 'loaded' });
    } catch (error) {
      // An abort during a load must not be recorded as a failure of that id.
      context.abort.throwIfAborted();
      const envelope = safeCapabilityFailure(error);
      results.push({ id, name: id, status: 'failed', ...envelope });
      if (STOPPING_CODES.has(envelope.error.code)) stop = envelope;
    }
  }
  return results;
}

async function loadOne(options: LoaderOptions, id: string, context: ToolContext): Promise<object> {
  // The forms are tried in turn: skill, toolset, connector. An id that fits none is refused, which
  // `loadAll` reports for that id alone.
  const skillId = SkillIdSchema.safeParse(id).data;
  if (skillId !== undefined) return { instructions: await options.openSkill(skillId, context) };
  const toolset = TOOLSETS.get(id);
  if (toolset !== undefined) return loadToolset(options, toolset, context);
  return CONNECTOR_ID_PATTERN.test(id)
    ? loadConnector(options, id, context)
    : refuse('capability_arguments_invalid');
}

async function loadToolset(
  options: LoaderOptions,
  id: ProductCapabilityId,
  { sessionID, abort }: ToolContext,
) {
  // If the server does not start, this throws, and the main process is not asked to load the
  // toolset.
  if (SERVER_TOOLSETS.has(id)) await options.startToolsetServer(id, abort);
  const reply = await options.request(
    { action: 'load_capabilities', sessionId: sessionID, ids: [id] },
    abort,
  );
  const loaded = loadedItem(reply, id);
  // The guide joins the system prompt; here the model would get it a second time.
  delete loaded.skill?.['content'];
  return loaded;
}

/**
 * Resolves the connector, matches it with the configured ones, prepares it and only then loads it.
 * A sign-in that fails or is cancelled therefore leaves the connector unloaded.
 */
async function loadConnector(
  options: LoaderOptions,
  id: string,
  { sessionID: sessionId, abort }: ToolContext,
) {
  const { request, connectors, prepareConnector } = options;
  // Requests carry the bare UUID, while the reply to the load is expected to name the full
  // `connector:` id.
  const uuid = id.slice('connector:'.length);
  const writtenAt = options.writtenAt(sessionId);
  const reply = await request(
    { action: 'resolve_connectors', sessionId, ids: [uuid], ...(writtenAt !== undefined && { writtenAt }) },
    abort,
  );
  // A reply of another form throws here and becomes a failed entry in `loadAll`.
  const [resolved] = ResolvedConnectorSchema.parse(reply).connectors;
  // Otherwise the policy has changed since this engine was configured.
  const connector =
    connectors.find(
      (known) => known.id === uuid && resolved.id === uuid && known.serverName === resolved.serverName,
    ) ?? refuse('session_expired');
  const tools = await prepareConnector(connector, sessionId, abort);
  const loaded = loadedItem(await request({ action: 'load_connectors', sessionId, ids: [uuid] }, abort), id);
  // The tool names are given only where preparation knew them; an empty list is left out.
  return { ...loaded, ...(tools.length > 0 && { tools }) };
}

function loadedItem(reply: unknown, id: string) {
  const { loaded, availableFrom } = LoadedReplySchema.parse(reply);
  // A reply about a different id is not accepted as this load.
  return loaded[0].id === id ? { ...loaded[0], availableFrom } : refuse('session_expired');
}
