/*
 * Builds the list that maps the engine's tool names to what a chat shows for them, and looks names
 * up in it. `toolEntries` makes entries from the governed servers, first under current names and
 * then under older ones, and keeps the first entry for each name. `ToolTable` splits such a list
 * into exact names and server prefixes. An exact name wins over a prefix, which serves servers
 * whose tools are not listed one by one.
 */
import { z } from 'zod';
import { openCodeMcpToolName, ostrelMcpServerName } from '../../contracts/agents/engine-names.ts';
import { ToolDescriptorSchema, type ToolDescriptor } from '../../contracts/harness/tool-descriptor.ts';
import { cutWhole } from '../../contracts/values/text.ts';
import type { ResolvedHarnessCatalog } from '../../governance/catalogue.ts';
import { usesStoredConnectorTools } from '../../governance/configuration.ts';
import type { GovernedMcp } from '../../governance/records.ts';

export const MAX_PRIVATE_HARNESS_TOOLS = 5000;
const MAX_DISPLAY_NAME_LENGTH = 160;
/**
 * One letter or digit and up to 255 more characters, so 256 at most.
 */
const TOOL_NAME_PATTERN = /^[A-Za-z0-9][\w.-]{0,255}$/;
/**
 * Lower-case words or digits joined by single hyphens, an optional `--` with 6 to 32 hex digits,
 * and a closing underscore, 2 to 81 characters in all. `my-files--0a1b2c_` fits, `my_files_` does
 * not.
 */
const RUNTIME_PREFIX_PATTERN = /^(?=.{2,81}$)[a-z\d]+(?:-[a-z\d]+)*(?:--[\da-f]{6,32})?_$/;

/** How a chat names and shows a tool of the engine. */
export const ToolEntrySchema = z
  .strictObject({
    openCodeName: z.string().regex(TOOL_NAME_PATTERN),
    /** The entry stands for every tool whose name begins with `openCodeName`. */
    match: z.literal('server-prefix').exactOptional(),
    descriptor: ToolDescriptorSchema,
  })
  .refine(
    ({ openCodeName: name, match, descriptor: { source, mcpServerId, mcpToolId } }) =>
      match === undefined ||
      (source === 'external_mcp' &&
        mcpToolId === null &&
        mcpServerId !== null &&
        (name === `${ostrelMcpServerName(mcpServerId)}_` || RUNTIME_PREFIX_PATTERN.test(name))),
  );
type ToolEntry = z.infer<typeof ToolEntrySchema>;

/**
 * Keeps the server beside the entry, because the older names are derived from both.
 */
interface Listed {
  readonly server: GovernedMcp;
  readonly entry: ToolEntry;
  /** What generations before names were folded call a stored connector's tool. */
  readonly unfoldedName?: string;
}

/**
 * Current names first, then those under which an older generation may still call the same tools. The list
 * serves only display, so it never refuses a prompt: what does not fit, or whose name is taken, is left out.
 */
export function toolEntries(catalog: ResolvedHarnessCatalog): readonly ToolEntry[] {
  const permitted = new Set<string>(catalog.effectiveConfiguration.permissions.mcpToolIds);
  const current = catalog.mcpServers.flatMap((server) => serverEntries(catalog, server, permitted));
  const unfolded = current.flatMap((listed) =>
    listed.unfoldedName ? renamed(listed, listed.unfoldedName) : [],
  );
  // Unfolded names are included, so a stored connector's tool is also listed with both its older
  // server name and its unfolded name.
  const underFormerServer = [...current, ...unfolded].flatMap((listed) => {
    const { server, entry } = listed;
    // Without a `runtimeName` the entry is already named after the server's id.
    if (server.runtimeName === undefined) return [];
    // Only the first occurrence is replaced. A name that doesn't contain it comes out unchanged
    // and is dropped below as a duplicate.
    return renamed(
      listed,
      entry.openCodeName.replace(`${server.runtimeName}_`, `${ostrelMcpServerName(server.id)}_`),
    );
  });
  // A map keeps insertion order, so current names stay first and win any clash with an older one.
  const entries = new Map<string, ToolEntry>();
  for (const { entry } of [...current, ...unfolded, ...underFormerServer]) {
    // Counts the entries kept, not those looked at; older names are the first to be lost at the
    // limit.
    if (entries.size === MAX_PRIVATE_HARNESS_TOOLS) break;
    const name = entry.openCodeName;
    if (TOOL_NAME_PATTERN.test(name) && !entries.has(name)) entries.set(name, entry);
  }
  return Object.freeze([...entries.values()]);
}

/**
 * Copies the entry, so `match` is kept and a renamed prefix is still a prefix.
 */
function renamed({ server, entry }: Listed, openCodeName: string): Listed {
  return { server, entry: { ...entry, openCodeName } };
}

function serverEntries(
  catalog: ResolvedHarnessCatalog,
  server: GovernedMcp,
  permitted: Set<string>,
): Listed[] {
  const engineName = server.runtimeName ?? ostrelMcpServerName(server.id);
  const connectorBranding = catalog.connectorBranding.get(server.id);
  const describe = (mcpToolId: string | null, name: string) =>
    ({
      source: server.type === 'local' ? 'ostrel_product' : 'external_mcp',
      ...(connectorBranding && { connectorBranding }),
      mcpServerId: server.id,
      mcpToolId,
      displayName: boundedDisplayName(name),
    }) as ToolDescriptor;
  // One prefix entry stands for the whole server, with no tool id, and the permitted ids are not
  // consulted. The tool's own name is added in `ToolTable.find`.
  if (server.type === 'remote' && server.toolExposure === 'all') {
    const descriptor = describe(null, server.name);
    return [{ server, entry: { openCodeName: `${engineName}_`, match: 'server-prefix', descriptor } }];
  }
  const isStored = usesStoredConnectorTools(server);
  // A server with no permitted tool adds no entry.
  return server.tools
    .filter(({ id }) => permitted.has(id))
    .map(({ id, name, icon }) => ({
      server,
      entry: {
        openCodeName: openCodeMcpToolName(engineName, name, isStored),
        descriptor: { ...describe(id, `${server.name}: ${name}`), ...(icon && { icon }) },
      },
      ...(isStored && { unfoldedName: openCodeMcpToolName(engineName, name) }),
    }));
}

function boundedDisplayName(name: string): string {
  // Cuts at 157 to leave room for the three dots, which keeps the result within 160.
  return name.length > MAX_DISPLAY_NAME_LENGTH ? `${cutWhole(name, MAX_DISPLAY_NAME_LENGTH - 3)}...` : name;
}

/** One tool list, ready for lookups by the engine's names. */
export class ToolTable {
  readonly #exact: ReadonlyMap<string, ToolDescriptor>;
  readonly #prefixes: readonly ToolEntry[];

  constructor(entries: readonly ToolEntry[] = []) {
    const exact = entries.filter(({ match }) => match === undefined);
    this.#exact = new Map(exact.map(({ openCodeName, descriptor }) => [openCodeName, descriptor]));
    this.#prefixes = entries.filter(({ match }) => match !== undefined);
  }

  /**
   * Names with a dot or of more than 256 characters are matched exactly or not at all.
   */
  find(name: string): ToolDescriptor | null {
    const exact = this.#exact.get(name);
    if (exact || !/^[\w-]{1,256}$/.test(name)) return exact ?? null;
    // The first matching prefix in list order wins, and a name equal to the prefix names no tool.
    const server = this.#prefixes.find(
      ({ openCodeName }) => name.startsWith(openCodeName) && name !== openCodeName,
    );
    if (!server) return null;
    const { descriptor, openCodeName } = server;
    // With prefix `files_` shown as `Files`, the name `files_read` is displayed as `Files: read`.
    const displayName = `${descriptor.displayName}: ${name.slice(openCodeName.length)}`;
    return { ...descriptor, displayName: cutWhole(displayName, MAX_DISPLAY_NAME_LENGTH) };
  }
}
