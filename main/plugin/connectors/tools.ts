// Connectors with a manifest: each of their tools is a tool of the plugin, which the main process carries out.
import { z } from 'zod';
import { ToolCallIdSchema } from '../../contracts/agents/approval-requests.ts';
import {
  connectorSavesToFolder,
  hostedConnectorLocalFileTool,
} from '../../contracts/agents/connector-files.ts';
import { openCodeMcpToolName } from '../../contracts/agents/engine-names.ts';
import { CapabilityFailure, safeCapabilityFailure } from '../../contracts/agents/failures.ts';
import { flexibleToolInput } from '../../contracts/agents/tool-input.ts';
import type { Hooks } from '../../contracts/engine/plugin.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import type { PluginConnector } from '../../governance/records.ts';
import { once } from '../../support/once.ts';
import type { RequestCapability } from '../bridge/client.ts';
import type { PluginContext } from '../entry/context.ts';
import { parseToolArguments, type PluginTool } from '../tools/adapt.ts';
import { connectorResultText } from './result-text.ts';
import { checkedHere, shownToModel, withLocalFiles, withSaveFolder } from './schemas.ts';

/** By the engine's names. A tool that does not take an object is left out alone. */
function usableTools({ id: connectorId, serverName, hosted, tools = [] }: PluginConnector) {
  const shownSchema = (name: string, schema: PlainRecord) => {
    const files = hosted && hostedConnectorLocalFileTool(name);
    if (files) return withLocalFiles(schema, files);
    return hosted && connectorSavesToFolder(name) ? withSaveFolder(schema) : schema;
  };
  return tools.flatMap(({ name, description, inputSchema }) =>
    inputSchema?.['type'] === 'object'
      ? [
          {
            engineName: openCodeMcpToolName(serverName, name, true),
            connectorId,
            name,
            description,
            inputSchema: shownSchema(name, inputSchema),
          },
        ]
      : [],
  );
}
type ManifestTool = ReturnType<typeof usableTools>[number];

/** The engine's names of a connector's tools. Throws when it has none to offer. */
export function manifestToolNames(connector: PluginConnector): string[] {
  if (connector.tools?.length === 0) throw new CapabilityFailure('connector_tools_not_permitted');
  const names = usableTools(connector).map(({ engineName }) => engineName);
  if (names.length === 0) throw new CapabilityFailure('connector_manifest_unavailable');
  return names;
}

/** Stands before the tool policy, so that a member is never asked about arguments that cannot be sent. */
export function createConnectorToolHooks({ options, request }: PluginContext): Hooks {
  const tools = new Map(
    (options.capabilityManagement?.connectors ?? []).flatMap(usableTools).map((tool) => [
      tool.engineName,
      {
        ...tool,
        reader: once(() => argumentReader(tool)),
        shown: once(() => ({ properties: {}, ...shownToModel(tool.inputSchema) })),
      },
    ]),
  );
  return {
    tool: Object.fromEntries([...tools].map(([name, tool]) => [name, definitionOf(tool, request)])),
    'tool.definition'({ toolID }, output) {
      const tool = tools.get(toolID);
      if (tool) output.jsonSchema = tool.shown();
    },
    'tool.execute.before'({ tool }, output) {
      output.args = tools.get(tool)?.reader()?.(output.args) ?? output.args;
    },
  };
}

/** None for a schema that does not convert to an object's: then only the connector checks the arguments. */
function argumentReader({ engineName, inputSchema }: ManifestTool) {
  try {
    const schema = z.fromJSONSchema(checkedHere(inputSchema));
    if (!(schema instanceof z.ZodObject)) return undefined;
    const flexible = flexibleToolInput(schema);
    return (given: PlainRecord) => {
      const args = flexible.normalize(given) as Record<string, unknown>;
      parseToolArguments(engineName, schema, args);
      return args;
    };
  } catch {
    return undefined;
  }
}

function definitionOf(
  { connectorId, name, description }: ManifestTool,
  request: RequestCapability,
): PluginTool {
  return {
    description: description || name,
    validation: 'untouched',
    args: {},
    async execute(args, { sessionID: sessionId, callID: callId, abort }) {
      try {
        if (!ToolCallIdSchema.safeParse(callId).success) throw new CapabilityFailure('session_expired');
        const call = { sessionId, callId, connectorId, toolName: name, arguments: args };
        return connectorResultText(await request({ action: 'connector.execute', ...call }, abort));
      } catch (error) {
        const isExplained = error instanceof CapabilityFailure && error.diagnostics !== undefined;
        const failure = abort.aborted && !isExplained ? new CapabilityFailure('cancelled') : error;
        return JSON.stringify(safeCapabilityFailure(mayHaveRun(failure), 'connector_execution_failed'));
      }
    },
  };
}

/** "unavailable" invites a retry, but the bridge says it also when only the reply was lost. */
function mayHaveRun(error: unknown): unknown {
  const isLost = error instanceof CapabilityFailure && error.code === 'unavailable';
  return isLost && error.diagnostics?.execution !== 'not_started'
    ? new CapabilityFailure('connector_execution_failed', error.diagnostics)
    : error;
}
