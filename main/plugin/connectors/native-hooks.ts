/*
 * Handles the engine's own calls to connectors that have no tools list. Before such a call it
 * waits for the sign-in and then opens a wait under the session and call id. After the call, that
 * wait's signal covers the request that saves the result, and the output is rewritten in place as
 * one text. When a chat ends or the plugin is disposed, pending sign-ins and pending results are
 * both aborted.
 */
import { CapabilityFailure, safeCapabilityFailure } from '../../contracts/agents/failures.ts';
import type { Hooks } from '../../contracts/engine/plugin.ts';
import { fieldsOf, type PlainRecord } from '../../contracts/values/records.ts';
import { endedChat } from '../entry/compose.ts';
import type { PluginContext } from '../entry/context.ts';
import { connectorResultText } from './result-text.ts';
import { TurnWaits } from './waits.ts';

const MAX_RESULT_WAITS = 100;

/** Puts the main process on the path of the engine's own connector calls: the sign-in before, the saving of files after. */
export function createNativeConnectorHooks({ options, request, nativeConnectors }: PluginContext): Hooks {
  // One server name can begin another. With "drive" and "drive_team", the tool "drive_team_list"
  // matches both prefixes, so the longer name has to be tried first.
  const longestFirst = (options.capabilityManagement?.connectors ?? []).toSorted(
    (left, right) => right.serverName.length - left.serverName.length,
  );
  const results = new TurnWaits(MAX_RESULT_WAITS);

  function nativeConnectorOf(tool: string): string | undefined {
    const connector = longestFirst.find(({ serverName }) => tool.startsWith(`${serverName}_`));
    // A connector with a tools list, even an empty one, gives undefined, so both hooks leave its
    // calls alone.
    return connector?.tools === undefined ? connector?.id : undefined;
  }

  return {
    async 'tool.execute.before'({ tool, sessionID, callID }) {
      const connectorId = nativeConnectorOf(tool);
      if (connectorId === undefined) return;
      await nativeConnectors.authenticate(sessionID, callID, connectorId);
      // Opened only once the sign-in is done, so a slow sign-in takes up none of the 100 places.
      if (!results.begin(sessionID, callID)) throw new CapabilityFailure('limit_exceeded');
    },

    async 'tool.execute.after'({ tool: toolName, sessionID: sessionId, callID: callId }, output) {
      const connectorId = nativeConnectorOf(toolName);
      if (connectorId === undefined) return;
      const signal = results.find(sessionId, callId);
      let result: PlainRecord;
      try {
        // The signal is missing when the chat ended while the tool ran, since that removes the
        // wait.
        if (!signal || !Array.isArray(output.content)) throw new Error('The call has no result to save.');
        const call = { connectorId, sessionId, callId, toolName, result: output };
        result = fieldsOf(await request({ action: 'connector.materialize', ...call }, signal));
        signal.throwIfAborted();
        if (!Array.isArray(result['content'])) throw new Error('The saved result is malformed.');
      } catch (error) {
        result = failureResult(error, output.isError !== true && Array.isArray(output.content));
      } finally {
        results.end(signal);
      }
      // The hook returns nothing, so the caller sees the result only through this object. Clearing
      // it first keeps fields of the raw answer from staying beside the new text.
      for (const key of Object.keys(output)) delete output[key];
      output.isError = result['isError'] === true;
      output.content = [{ type: 'text', text: connectorResultText(result) }];
    },

    event({ event }) {
      const sessionId = endedChat(event);
      if (sessionId === undefined) return;
      nativeConnectors.signIns.endChat(sessionId);
      results.endChat(sessionId);
    },

    dispose() {
      nativeConnectors.signIns.endAll();
      results.endAll();
    },
  };
}

/** Whatever kept the result of a tool that succeeded from the agent, it must not read as a reason to call again. */
function failureResult(error: unknown, succeeded: boolean): PlainRecord {
  const failure = succeeded ? new CapabilityFailure('result_unavailable') : error;
  const text = JSON.stringify(safeCapabilityFailure(failure, 'connector_execution_failed'));
  return { content: [{ type: 'text', text }], isError: true };
}
