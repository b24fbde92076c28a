/*
 * Reads the links by which the system hands control to the desktop app: one that opens the window
 * and one that ends a sign-in. A callback passes through two stages. The first checks the address
 * and the names of its query keys, the second checks which keys occur together and lets the schema
 * judge their values. Callers get either a typed success or error outcome, or an exception.
 */
import { z } from 'zod';
import { OrganizationIdSchema } from '../values/identifiers.ts';

/** The scheme of the links that open the release build. */
export const LOCAL_RUNTIME_BRIDGE_DEEP_LINK_SCHEME = 'ostrel';
/** Other build flavours use the same form with their own scheme. */
export const RUNTIME_DESKTOP_AUTH_CALLBACK_URL = 'ostrel://auth/callback';
export const RUNTIME_DESKTOP_AUTH_SCOPE = 'email';
export const DESKTOP_AUTH_CALLBACK_QUERY_KEYS = [
  'code',
  'error',
  'error_description',
  'organization_id',
  'state',
] as const;

/**
 * Counted in UTF-16 units and checked before the link is parsed.
 */
const MAX_LINK_LENGTH = 8192;

export const RuntimeDesktopAuthStateSchema = z.string().regex(/^[A-Za-z0-9_-]{32,128}$/);

/**
 * The outcome selects the variant, and strict objects refuse keys of the other one. An error
 * description may be absent, but it may not be present as undefined.
 */
export const RuntimeDesktopAuthCallbackSchema = z.discriminatedUnion('outcome', [
  z.strictObject({
    outcome: z.literal('success'),
    code: z.string().min(16).max(4096),
    organizationId: OrganizationIdSchema,
    state: RuntimeDesktopAuthStateSchema,
  }),
  z.strictObject({
    outcome: z.literal('error'),
    error: z.string().regex(/^[A-Za-z0-9._-]{1,128}$/),
    errorDescription: z.string().min(1).max(512).exactOptional(),
    state: RuntimeDesktopAuthStateSchema,
  }),
]);
export type RuntimeDesktopAuthCallback = z.infer<typeof RuntimeDesktopAuthCallbackSchema>;

/** Whether the link only asks for the product window. */
export function isDesktopOpenUrl(link: string, scheme = LOCAL_RUNTIME_BRIDGE_DEEP_LINK_SCHEME): boolean {
  // Compares the text itself without parsing, so even a trailing slash or a bare # makes it
  // another link.
  return link === `${scheme}://app/open`;
}

/** Checks that the link is a sign-in callback of this build at all. No refusal repeats anything of the link. */
export function parseDesktopAuthCallbackUrl(
  link: string,
  expectedUrl = RUNTIME_DESKTOP_AUTH_CALLBACK_URL,
): URL {
  if (link === '' || link.length > MAX_LINK_LENGTH) throw invalidCallback();
  // Tested first because the URL constructor would otherwise throw an error of its own instead of
  // the fixed one.
  if (!URL.canParse(link) || !URL.canParse(expectedUrl)) throw invalidCallback();
  const url = new URL(link);
  const expected = new URL(expectedUrl);
  // The expected address is held to the form too, so a caller cannot widen the check by passing
  // another host or path. Only the scheme is free, with 2 to 64 characters.
  const isCallbackForm =
    /^[a-z][a-z0-9+.-]{1,63}:$/.test(expected.protocol) &&
    expected.host === 'auth' &&
    expected.pathname === '/callback' &&
    expected.search === '' &&
    hasNoExtras(expected);
  // The host includes a port, so auth:1 does not equal auth.
  const isExpected =
    url.protocol === expected.protocol &&
    url.host === expected.host &&
    url.pathname === expected.pathname &&
    hasNoExtras(url);
  // Widened to plain strings, since includes on the literal tuple would not accept an arbitrary
  // key.
  const knownKeys: readonly string[] = DESKTOP_AUTH_CALLBACK_QUERY_KEYS;
  if (
    !isCallbackForm ||
    !isExpected ||
    ![...url.searchParams.keys()].every((key) => knownKeys.includes(key))
  ) {
    throw invalidCallback();
  }
  return url;
}

export function parseRuntimeDesktopAuthCallback(
  link: string,
  expectedUrl = RUNTIME_DESKTOP_AUTH_CALLBACK_URL,
): RuntimeDesktopAuthCallback {
  const query = parseDesktopAuthCallbackUrl(link, expectedUrl).searchParams;
  // A repeated key passes the check of names, and get would silently take its first value.
  const isRepeated = DESKTOP_AUTH_CALLBACK_QUERY_KEYS.some((key) => query.getAll(key).length > 1);
  const isSuccess = query.has('code');
  // The comparison is true when code and error are both there or both missing, so exactly one must
  // be present.
  if (isRepeated || !query.has('state') || isSuccess === query.has('error')) throw invalidCallback();
  const state = query.get('state');
  if (isSuccess) {
    // A missing organization_id comes out of get as null and is left to the schema to refuse.
    return RuntimeDesktopAuthCallbackSchema.parse({
      outcome: 'success',
      code: query.get('code'),
      organizationId: query.get('organization_id'),
      state,
    });
  }
  // The schema never sees this key in the error case, so it has to be refused here.
  if (query.has('organization_id')) throw invalidCallback();
  // The description is added only when the query has it. An empty one is still passed on, and
  // fails the minimum length of 1.
  return RuntimeDesktopAuthCallbackSchema.parse({
    outcome: 'error',
    error: query.get('error'),
    ...(query.has('error_description') ? { errorDescription: query.get('error_description') } : {}),
    state,
  });
}

function hasNoExtras(url: URL): boolean {
  return url.username === '' && url.password === '' && url.hash === '';
}

function invalidCallback(): TypeError {
  // The text is fixed, so nothing from the link can reach a log through it.
  return new TypeError('The Ostrel desktop sign-in callback is invalid.');
}
