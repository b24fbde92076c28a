export type RelayRoute = 'llm' | 'mcp' | 'media' | 'websearch' | 'template' | 'discovery' | 'unknown';

export const CHAT_COMPLETIONS_PATH = '/llm/v1/chat/completions';

export const LOCAL_PATHS = {
  media: '/media',
  websearch: '/websearch',
  template: '/template-commands',
  discovery: '/capabilities',
} as const;

const FIXED_PATHS = new Map<string, RelayRoute>([
  ['/llm/v1/responses', 'llm'],
  ['/llm/v1/messages', 'llm'],
  [CHAT_COMPLETIONS_PATH, 'llm'],
  ...Object.entries(LOCAL_PATHS).map(([route, path]) => [path, route as RelayRoute] as const),
]);
const GENERATE_CONTENT_PATH =
  /^\/llm\/v1\/models\/([0-9a-f-]{36}):(?:generateContent|streamGenerateContent)(?:\?alt=sse)?$/i;
const MCP_PATH = /^\/mcp\/[a-z0-9](?:[a-z0-9._:-]|%3A){0,159}$/i;

/** `path` is the whole request target: it is sent upstream as it came, so nothing unlisted may match. */
export function routeOf(path: string): RelayRoute {
  if (GENERATE_CONTENT_PATH.test(path)) return 'llm';
  return FIXED_PATHS.get(path) ?? (MCP_PATH.test(path) ? 'mcp' : 'unknown');
}

export function allowsMethod(route: RelayRoute, method: string | undefined): boolean {
  return method === 'POST' || (route === 'mcp' && (method === 'GET' || method === 'DELETE'));
}

/** The model of a route that names it in the path instead of the body. */
export function modelInPath(path: string): string | undefined {
  return GENERATE_CONTENT_PATH.exec(path)?.[1];
}
