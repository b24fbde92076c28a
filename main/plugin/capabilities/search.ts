/*
 * Builds the tool with which the agent looks through what it could load. The search itself happens
 * behind the bridge: this code only passes on the words, the offset and the session id, and
 * returns the reply as JSON text without checking its shape.
 */
import { z } from 'zod';
import { tool } from '../../contracts/engine/tool.ts';
import type { RequestCapability } from '../bridge/client.ts';

export function createCapabilitySearch(request: RequestCapability) {
  return tool({
    description:
      'Search the connectors, toolsets and skills that you may use, including those already loaded (marked loaded:true). ' +
      'Returns descriptions and exact skill:, toolset: or connector: ids; pass them unchanged to load_capabilities. Names are labels, never ids. ' +
      'A connector\'s status tells whether an account connection is ready ("connected") or not ("available", "authorizing", "error", "unknown"); it is neither live service health nor permission. ' +
      'Searching never connects or activates anything. Use offset for the next page.',
    args: {
      query: z.string().max(256).default('').describe('Words to look for; empty lists everything.'),
      offset: z.int().min(0).max(101_000).default(0),
    },
    // The defaults repeat those of the schema, so a call whose arguments arrive unfilled still
    // sends an empty query and offset 0.
    execute: async ({ query = '', offset = 0 }, { sessionID: sessionId, abort }) =>
      JSON.stringify(await request({ action: 'search', sessionId, query, offset }, abort)),
  });
}
