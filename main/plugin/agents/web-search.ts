/*
 * Sends a search to a gateway endpoint and returns its text output along with a short list of
 * source links. The call validates the request, asks for permission, posts under a deadline, and
 * turns an error status into a search failure. The links are taken from the output itself, which
 * may be JSON or plain text, and are then checked, deduplicated and capped for the metadata. The
 * output text goes to the model unchanged.
 */
import {
  searchGatewayRequestSchema,
  searchGatewayResponseSchema,
  webSearchArguments,
  webSearchFailureFromResponse,
} from '../../contracts/agents/web-search.ts';
import { tool } from '../../contracts/engine/tool.ts';
import { HarnessWebSourceSchema } from '../../contracts/harness/messages.ts';
import { parseJson } from '../../contracts/values/json.ts';
import { fieldsOf, itemsOf, type PlainRecord } from '../../contracts/values/records.ts';
import { cutWhole } from '../../contracts/values/text.ts';
import { deadlineSignal } from '../../support/deadline.ts';
import { readBodyWithin } from '../../support/response-body.ts';
import { postJson, type Endpoint } from '../bridge/post.ts';

const DEADLINE_MS = 45_000;
const MAX_FAILURE_BYTES = 16_384;
/**
 * Larger than MAX_SOURCES because invalid and duplicate candidates are dropped afterwards.
 */
const MAX_CANDIDATES = 32;
const MAX_SOURCES = 8;
const MAX_TITLE_LENGTH = 240;

const TRACEABLE_CALL_ID = /^call_[\w-]{1,100}$/;
/**
 * Matches a Title line followed by a URL line, with at most a Published Date line between them.
 */
const TEXT_RESULT = /^Title: (.*)\r?\n(?:Published Date: .*\r?\n)?URL: (.+)$/gm;

export function createWebSearchTool(bridge: Endpoint) {
  return tool({
    description:
      "Search the web for current information and source links. Uses the organization's selected search provider. Available directly; no connector loading is required. Use webfetch to read a known URL. Only query is required. numResults, livecrawl, type and contextMaxCharacters are optional; omit them to use the configured search defaults.",
    args: webSearchArguments,
    async execute(args, context) {
      const { sessionID: sessionId, callID, abort } = context;
      // The session id is spread last, so it replaces a value of that name in the arguments.
      const request = searchGatewayRequestSchema.parse({ ...args, sessionId });
      const { query } = request;
      await context.ask({ permission: 'websearch', patterns: [query], always: ['*'], metadata: { query } });
      // An id of another form sends no header, and the search still runs.
      const headers = TRACEABLE_CALL_ID.test(callID) ? { 'x-ostrel-tool-call-id': callID } : {};
      const response = await postJson(bridge, request, deadlineSignal(DEADLINE_MS, [abort]), headers);
      if (!response.ok) {
        // A failure body that can't be read becomes null, so the error is then built from the
        // status alone.
        const body = await readBodyWithin(response, MAX_FAILURE_BYTES).catch(() => null);
        throw webSearchFailureFromResponse(
          body && parseJson(new TextDecoder().decode(body)),
          response.status,
        );
      }
      const { output } = searchGatewayResponseSchema.parse(await response.json());
      return { output, metadata: { sources: webSearchSources(output) } };
    },
  });
}

function candidates(output: string): PlainRecord[] {
  const json = parseJson(output);
  if (json !== undefined) return itemsOf(fieldsOf(json)['results']).slice(0, MAX_CANDIDATES).map(fieldsOf);
  return [...output.matchAll(TEXT_RESULT).take(MAX_CANDIDATES)].map(([, title, url]) => ({ title, url }));
}

function webSearchSources(output: string) {
  // Keyed by the address without its fragment, so links to two sections of one page become one
  // source, with the first title kept.
  const sources = new Map<string, { readonly url: string; readonly title: string | null }>();
  for (const { url: address, title } of candidates(output)) {
    // The URL parser would quietly mend these into another address.
    const parsed = typeof address === 'string' && !/[\p{Cc}\\]/u.test(address) ? URL.parse(address) : null;
    if (!parsed) continue;
    parsed.hash = '';
    const url = parsed.href;
    if (sources.has(url) || !HarnessWebSourceSchema.shape.url.safeParse(url).success) continue;
    // Control characters become spaces before the title is cut to length. A title that isn't a
    // string becomes null, and the source is kept.
    const label =
      typeof title === 'string' ? cutWhole(title.replaceAll(/\p{Cc}/gu, ' '), MAX_TITLE_LENGTH) : null;
    sources.set(url, { url, title: label });
  }
  // A Map keeps insertion order, so these are the first eight accepted links in the order of the
  // results.
  return [...sources.values()].slice(0, MAX_SOURCES);
}
