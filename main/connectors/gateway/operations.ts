import { CapabilityFailure } from '../../contracts/agents/failures.ts';
import { fieldsOf, type PlainRecord } from '../../contracts/values/records.ts';
import { cutWhole } from '../../contracts/values/text.ts';
import { materializeConnectorResult } from '../files/result.ts';
import type { AttachmentContext } from '../files/save.ts';
import { ConnectorDiscoveryFailure, requiresAuthentication } from './failures.ts';
import { connectorSession, type ConnectorSessionInput } from './session.ts';

const MAX_PAGES = 40;
const MAX_TOOLS = 2000;
const MAX_DESCRIPTION_LENGTH = 4096;
const MAX_CURSOR_LENGTH = 4096;
const TOOL_NAME = /^[A-Za-z\d][\w.-]{0,95}$/;

export interface ConnectorToolCall {
  readonly toolName: string;
  readonly arguments: PlainRecord;
  /** With it, the files in the result are saved and references stand in their place. */
  readonly attachments?: AttachmentContext | undefined;
  /** Called just before the call itself is sent. After any earlier failure, the tool has not run. */
  readonly onSubmit?: (() => void) | undefined;
}

export function executeConnectorTool(input: ConnectorSessionInput & ConnectorToolCall): Promise<PlainRecord> {
  const { toolName, attachments } = input;
  return connectorSession(input, 'execution', async (request) => {
    input.onSubmit?.();
    const result = await request('tools/call', { name: toolName, arguments: input.arguments });
    if (!attachments) return result;
    return materializeConnectorResult(result, attachments, (uri) => request('resources/read', { uri }));
  });
}

export function readConnectorResource(
  input: ConnectorSessionInput & { readonly uri: string },
): Promise<PlainRecord> {
  return connectorSession(input, 'execution', (request) => request('resources/read', { uri: input.uri }));
}

export interface DiscoveredTool {
  readonly name: string;
  readonly description: string;
}

/** A tool whose name the tool policy cannot express is left out; the connector's other tools stay usable. */
export function discoverConnectorTools(input: ConnectorSessionInput): Promise<DiscoveredTool[]> {
  return connectorSession(input, 'discovery', async (request) => {
    const found = new Map<string, DiscoveredTool>();
    const cursors = new Set<string>();
    for (let params = {}; cursors.size < MAX_PAGES;) {
      const { tools, nextCursor: cursor } = await request('tools/list', params);
      if (!Array.isArray(tools)) throw new ConnectorDiscoveryFailure('invalid_tool_list');
      for (const { name, description } of tools.map(fieldsOf)) {
        if (typeof name !== 'string' || !TOOL_NAME.test(name)) continue;
        if (found.has(name) || found.size === MAX_TOOLS) throw new ConnectorDiscoveryFailure('tool_limit');
        const text = typeof description === 'string' ? cutWhole(description, MAX_DESCRIPTION_LENGTH) : '';
        found.set(name, { name, description: text });
      }
      if (cursor === undefined || cursor === null) return [...found.values()];
      if (typeof cursor !== 'string' || cursor.length > MAX_CURSOR_LENGTH || cursors.has(cursor)) {
        throw new ConnectorDiscoveryFailure('invalid_pagination');
      }
      cursors.add(cursor);
      params = { cursor };
    }
    throw new ConnectorDiscoveryFailure('pagination_limit');
  });
}

/** Resolves when the member's connection works. One answered page proves that, whatever it lists. */
export async function probeConnector(input: ConnectorSessionInput): Promise<void> {
  await connectorSession(input, 'discovery', (request) => request('tools/list', {}));
}

/** A call that was refused for want of a sign-in has not run, so it is sent once more after one. */
export async function executeWithConnectorAuthentication<Value>(call: {
  readonly signal: AbortSignal;
  readonly execute: () => Promise<Value>;
  readonly authenticate: () => Promise<unknown>;
}): Promise<Value> {
  const { signal, execute, authenticate } = call;
  signal.throwIfAborted();
  try {
    return await execute();
  } catch (error) {
    signal.throwIfAborted();
    if (!(error instanceof ConnectorDiscoveryFailure && requiresAuthentication(error))) throw error;
  }
  await authenticate();
  signal.throwIfAborted();
  try {
    return await execute();
  } catch (error) {
    signal.throwIfAborted();
    throw requiresAuthentication(error) ? new CapabilityFailure('connector_verification_failed') : error;
  }
}
