/*
 * Prepares and resumes connectors for the capability loader: those with a tools list answer with
 * their tool names at once, while the others are signed in and connected first and answer with no
 * names.
 */
import type { CapabilityProviders } from '../capabilities/loader.ts';
import type { PluginContext } from '../entry/context.ts';
import { manifestToolNames } from './tools.ts';

export function connectorProviders({
  nativeConnectors,
}: PluginContext): Omit<CapabilityProviders, 'startToolsetServer'> {
  return {
    async prepareConnector(connector, sessionId, signal) {
      // A manifest's tools sign in when they are called.
      if (connector.tools) return manifestToolNames(connector);
      await nativeConnectors.prepare(connector, sessionId, signal);
      return [];
    },
    resumeConnectors: (connectors, sessionId) => nativeConnectors.resume(connectors, sessionId),
  };
}
