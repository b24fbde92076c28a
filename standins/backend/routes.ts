/*
 * Takes each call of the desktop to the service that answers it. answerCalls builds the services
 * once, on one shared store, and returns a handler that tries the browser pages first, then picks
 * a route by the start of the path, checks the publishable key where the route asks for it and
 * passes the call on. Tables and procedures share one route, which data splits; the functions are
 * looked up by name. Names that nobody answers are counted in a map that belongs to the caller of
 * answerCalls.
 */
import { PRACTICE_DOWNLOAD_PATH } from '../../main/contracts/links/cloud-folder.ts';
import { Drives } from '../connectors/drives/drives.ts';
import { CONNECTOR_GATEWAY_PATH, ConnectorGateway } from '../connectors/gateway.ts';
import { connectWithSecret, CONSENT_PATH, consentPage, startAuthorization } from '../connectors/sign-in.ts';
import { answerDecision } from '../gateway/decisions.ts';
import { answerModelCall, GATEWAY_PATH, type GatewayOptions } from '../gateway/gateway.ts';
import { PUBLIC_CATALOGUE, PUBLIC_CATALOGUE_PATH } from '../gateway/models.ts';
import { answerSearch, issueSearchCapability, SEARCH_GATEWAY_PATH } from '../gateway/search.ts';
import { answerVendorCall, PLAN_VENDOR_PATH } from '../plan-agents/vendor.ts';
import type { Clock } from './clock.ts';
import { syncAchievements } from './functions/achievement-sync.ts';
import { ingestDiagnostics } from './functions/desktop-diagnostics-ingestor.ts';
import { onboardInvited } from './functions/invitation-onboarding.ts';
import { ingestLibraryUsage } from './functions/library-usage-ingestor.ts';
import { deliverInvitation } from './functions/organization-invitation.ts';
import { type Call, type Handler, type Reply, bearerOf, jsonBody, jsonReply } from './http/calls.ts';
import { Refusal, refuse } from './http/errors.ts';
import { releaseSharedLogin, saveSharedLogin } from './local-connectors/shared-logins.ts';
import { callProcedure, hasProcedure } from './procedures/index.ts';
import { type SignInServices, answerSignInCall } from './sign-in/calls.ts';
import type { EmailCodes } from './sign-in/email-codes.ts';
import { AUTHORIZE_PATH, type BrowserSignIn } from './sign-in/pages/browser-sign-in.ts';
import { PAGE_FILES } from './sign-in/pages/layout.ts';
import { validateSkillUpload } from './skills/validator.ts';
import { STORAGE_PATH, StorageCalls } from './storage/calls.ts';
import { takeOutgoingFile } from './storage/connector-files.ts';
import { readTable } from './tables/read.ts';
import { sightOf } from './tables/sight.ts';

interface RouteOptions {
  readonly signIn: SignInServices;
  readonly browser: BrowserSignIn;
  readonly gateway: GatewayOptions;
  readonly emailCodes: EmailCodes;
  readonly clock: Clock;
  readonly databaseId: string;
  readonly drivesFolder: string;
  readonly publishableKey: string;
  readonly modelName?: string | undefined;
  /**
   * Handed in and changed in place, so whoever made the map can read the counts while the service
   * runs. Procedures and functions are counted in the same map.
   */
  readonly missing: Map<string, number>;
  /** Procedures that tests took away. */
  readonly withdrawn: ReadonlySet<string>;
}

const PROCEDURE_PATH = '/rest/v1/rpc/';
/**
 * Also the start of PROCEDURE_PATH, so a single route catches both and data has to test for the
 * longer path first.
 */
const TABLE_PATH = '/rest/v1/';
const FUNCTION_PATH = '/functions/v1/';

interface Route {
  readonly prefix: string;
  readonly answer: Handler;
  /** True for a call that needs no publishable key, since the service checks a token of its own. */
  readonly isOpen?: (call: Call) => boolean;
}

/** Leads each call to its service. */
export function answerCalls(options: RouteOptions): Handler {
  const { signIn, publishableKey, missing } = options;
  // clock and publishableKey stand after the spread, so they win over fields of the same name in
  // signIn.
  const storage = new StorageCalls({ ...signIn, clock: options.clock, publishableKey });

  const countMissing = (name: string) => missing.set(name, (missing.get(name) ?? 0) + 1);

  function data(call: Call): Reply {
    const bearer = bearerOf(call);
    // The key alone reads nothing. An empty list would look like missing data.
    if (bearer === undefined || bearer === publishableKey) throw refuse.anonymous();
    const { account } = signIn.sessions.verify(bearer);
    // What is left after the prefix is the table: /rest/v1/tasks reads tasks. The limit to GET
    // holds for tables only; procedures are let through with any method.
    if (!call.path.startsWith(PROCEDURE_PATH)) {
      if (call.method !== 'GET')
        throw new Refusal(405, { message: 'Tables are changed by procedures only.' });
      return readTable(store.database, account.id, call.path.slice(TABLE_PATH.length), call.query);
    }
    const name = call.path.slice(PROCEDURE_PATH.length);
    // A withdrawn procedure behaves exactly like one that does not exist: it is counted and
    // refused with the same answer.
    if (!hasProcedure(name) || options.withdrawn.has(name)) {
      countMissing(name);
      throw refuse.missingProcedure(name);
    }
    // Worked out anew for each procedure call, so memberships changed by an earlier call are taken
    // into account.
    const sight = sightOf(store.database, account.id);
    const { clock, databaseId, modelName } = options;
    const context = { caller: account, sight, store, clock, databaseId, modelName };
    return callProcedure(context, name, call);
  }

  // data above uses this store although it is declared only here. That works because data first
  // runs when a call arrives, after answerCalls has finished.
  const { accounts, store } = signIn;
  const { clock, emailCodes, gateway } = options;
  const accountOf = (call: Call) => signIn.sessions.verify(bearerOf(call) ?? '').account;
  const memberOf = (call: Call) => accountOf(call).id;
  // The drives do not know the store. They get a function that fetches the outgoing file of a
  // given user at the moment it is needed.
  const drives = new Drives(options.drivesFolder, (userId, { fileId }) =>
    takeOutgoingFile(store.database, clock, userId, fileId),
  );
  // The same drives serve the connectors here and the download route below, so both work on one
  // folder.
  const connectors = new ConnectorGateway(store, gateway.capabilities, drives);
  // Keyed by the last part of the path. The route lets a call in as soon as it carries a bearer
  // token, without looking at it, so an entry that acts for a member has to get the account
  // through memberOf or accountOf, which verify the session.
  const functions = new Map<string, (call: Call) => unknown>([
    ['achievement-sync', (call) => syncAchievements(store, clock, memberOf(call), jsonBody(call))],
    [
      'desktop-diagnostics-ingestor',
      (call) => ingestDiagnostics(store.database, memberOf(call), jsonBody(call)),
    ],
    ['decision-gateway', (call) => answerDecision(store, memberOf(call), call)],
    [
      'gateway-capability',
      // The right to search is the one that is asked for without a kind.
      (call) =>
        'kind' in jsonBody(call)
          ? gateway.capabilities.issue(memberOf(call), jsonBody(call))
          : issueSearchCapability(gateway.capabilities, memberOf(call), call),
    ],
    [
      'invitation-onboarding',
      (call) => onboardInvited({ accounts, store, clock, emailCodes }, jsonBody(call)),
    ],
    ['library-usage-ingestor', (call) => ingestLibraryUsage(store.database, memberOf(call), jsonBody(call))],
    [
      'mcp-oauth-start',
      (call) => startAuthorization(store, accountOf(call), jsonBody(call), call.headers.host),
    ],
    [
      'resource-control',
      (call) =>
        jsonBody(call)['operation'] === 'putLocalConnectorSharedLogin'
          ? saveSharedLogin(store, memberOf(call), jsonBody(call))
          : connectWithSecret(store, accountOf(call), jsonBody(call)),
    ],
    ['local-connector-login', (call) => releaseSharedLogin(store, memberOf(call), jsonBody(call))],
    [
      'skill-package-validator',
      (call) => validateSkillUpload(store.database, clock, memberOf(call), jsonBody(call)),
    ],
    ['organization-invitation', (call) => deliverInvitation(store, clock, memberOf(call), jsonBody(call))],
  ]);

  // The entries answer either directly or with a promise; await takes both, and jsonReply wraps
  // the plain result.
  async function callFunction(call: Call): Promise<Reply> {
    // The whole rest of the path has to be the name: /functions/v1/achievement-sync finds its
    // entry, while anything added behind it would not.
    const name = call.path.slice(FUNCTION_PATH.length);
    const run = functions.get(name);
    if (run) return jsonReply(await run(call));
    countMissing(name);
    const message = 'This service is not available here.';
    throw new Refusal(503, { error: { code: 'not_available', message, requestId: null, detail: null } });
  }

  // The first prefix that fits wins, so a longer prefix has to stand before a shorter one that it
  // begins with. Routes without isOpen, the sign-in calls and the tables, need the publishable
  // key.
  const routes: readonly Route[] = [
    { prefix: STORAGE_PATH, answer: (call) => storage.answer(call), isOpen: () => true },
    { prefix: GATEWAY_PATH, answer: (call) => answerModelCall(gateway, call), isOpen: () => true },
    { prefix: PLAN_VENDOR_PATH, answer: (call) => answerVendorCall(gateway.model, call), isOpen: () => true },
    { prefix: PUBLIC_CATALOGUE_PATH, answer: () => jsonReply(PUBLIC_CATALOGUE), isOpen: () => true },
    {
      prefix: SEARCH_GATEWAY_PATH,
      answer: (call) => answerSearch(gateway.capabilities, call),
      isOpen: () => true,
    },
    { prefix: CONNECTOR_GATEWAY_PATH, answer: (call) => connectors.answer(call), isOpen: () => true },
    {
      prefix: PRACTICE_DOWNLOAD_PATH,
      // Only the part after the prefix is handed to the drives.
      answer: ({ path }) => drives.download(path.slice(PRACTICE_DOWNLOAD_PATH.length)),
      isOpen: () => true,
    },
    { prefix: CONSENT_PATH, answer: (call) => consentPage(store, call), isOpen: () => true },
    { prefix: FUNCTION_PATH, answer: callFunction, isOpen: (call) => bearerOf(call) !== undefined },
    { prefix: '/auth/v1/', answer: (call) => answerSignInCall(signIn, call) },
    { prefix: TABLE_PATH, answer: data },
  ];

  // Page paths are compared as a whole and before the key check, since a browser that opens a page
  // does not send the apikey header.
  return (call) => {
    // The pages for people.
    if (call.path === AUTHORIZE_PATH) return options.browser.answer(call);
    const file = PAGE_FILES.get(call.path);
    if (file) return file;

    const route = routes.find(({ prefix }) => call.path.startsWith(prefix));
    // The key is checked before the missing route is reported. A call to an unknown path without
    // the right key therefore gets the refusal of the key, and only one with the right key gets
    // the 404.
    if (!route?.isOpen?.(call) && call.headers.apikey !== publishableKey) throw refuse.unknownKey();
    if (!route) throw new Refusal(404, { message: 'There is no such service.' });
    return route.answer(call);
  };
}
