/*
 * Registers each web tool only when its option is set: fetching needs a tool policy, and searching
 * needs an endpoint to post to.
 */
import type { Hooks } from '../../contracts/engine/plugin.ts';
import type { PluginContext } from '../entry/context.ts';
import { createWebFetchTool } from './web-fetch.ts';
import { createWebSearchTool } from './web-search.ts';

export function createWebHooks({ options: { toolPolicy, websearch } }: PluginContext): Hooks {
  return {
    tool: {
      ...(toolPolicy && { webfetch: createWebFetchTool() }),
      ...(websearch && { websearch: createWebSearchTool(websearch) }),
    },
  };
}
