// Web search without the web: a few practice pages, told whole in the results, since agents fetch nothing from this computer.
import { searchGatewayRequestSchema } from '../../main/contracts/agents/web-search.ts';
import { includesFolded } from '../../main/contracts/values/text.ts';
import { bearerOf, jsonBody, jsonReply, type Call, type Reply } from '../backend/http/calls.ts';
import { Refusal } from '../backend/http/errors.ts';
import type { GatewayCapabilities } from './capabilities.ts';

export const SEARCH_GATEWAY_PATH = '/functions/v1/search-gateway';
const SEARCH_PATH = '/search';

const NOTICE = 'These are practice results from the local backend, not from the web.';

const PAGES = [
  {
    slug: 'storing-green-coffee',
    title: 'Storing green coffee',
    text: 'Keep green coffee at 15 to 20 °C and about 60 % humidity, in lined bags and off the floor. Use it within a year of the harvest.',
  },
  {
    slug: 'cupping',
    title: 'How to cup coffee samples',
    text: 'Grind 12 g for each cup, pour 200 ml of water at 93 °C, break the crust after four minutes and taste as it cools.',
  },
  {
    slug: 'opening-a-cafe',
    title: 'A checklist for opening a café',
    text: 'Sign the lease, apply for the food licence, order the espresso machine eight weeks ahead and train the team before the first day.',
  },
] as const;

/**
 * The token is issued from the body of the call. The address is built from the host by which the
 * caller reached this backend, so it also fits a port chosen at start.
 */
export function issueSearchCapability(capabilities: GatewayCapabilities, userId: string, call: Call) {
  return {
    endpointUrl: originOf(call) + SEARCH_GATEWAY_PATH,
    path: SEARCH_PATH,
    token: capabilities.issueForSearch(userId, jsonBody(call)),
    defaultProviderId: 'practice',
    configurationRevision: 1,
  };
}

/**
 * The checks run from the token (401) to the form and path of the request (400) and then the
 * session (403). The session can be compared only once the body has been parsed.
 */
export function answerSearch(capabilities: GatewayCapabilities, call: Call): Reply {
  const holder = capabilities.holder(bearerOf(call), 'search');
  if (!holder) throw new Refusal(401, { code: 'session_expired' });
  // A body that does not fit the schema leaves `data` undefined, which the next check turns into a
  // 400.
  const request = searchGatewayRequestSchema.safeParse(jsonBody(call)).data;
  if (!request || call.path !== SEARCH_GATEWAY_PATH + SEARCH_PATH)
    throw new Refusal(400, { code: 'invalid_request' });
  if (request.sessionId !== holder.sessionId) throw new Refusal(403, { code: 'search_not_allowed' });
  // Words of one or two letters are dropped, as they would match nearly any page. A query made of
  // nothing else finds no pages.
  const words = request.query.split(/\s+/).filter(({ length }) => length > 2);
  // For "to cup coffee", "to" is dropped; the cupping page gets 2 hits, the storage page 1, and
  // the café page 0, which removes it. Pages with equal hits keep their order in PAGES, and a word
  // repeated in the query counts again.
  const results = PAGES.map((page) => ({
    page,
    hits: words.filter((word) => includesFolded(`${page.title} ${page.text}`, word)).length,
  }))
    .filter(({ hits }) => hits > 0)
    .toSorted((left, right) => right.hits - left.hits)
    .slice(0, request.numResults)
    .map(({ page: { slug, title, text } }) => ({
      title: `${title} (practice page)`,
      // A source must have a public address, so that is one under the domain reserved for examples.
      url: `https://example.com/practice-web/${slug}`,
      text,
    }));
  // The results are a JSON text inside `output`, so a reader has to parse that field separately.
  return jsonReply({ output: JSON.stringify({ notice: NOTICE, results }) });
}

const originOf = ({ headers }: Call) => `http://${headers.host}`;
