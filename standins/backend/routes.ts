import type { Clock } from './clock.ts';
import { ingestDiagnostics } from './functions/desktop-diagnostics-ingestor.ts';
import { onboardInvited } from './functions/invitation-onboarding.ts';
import { ingestLibraryUsage } from './functions/library-usage-ingestor.ts';
import { deliverInvitation } from './functions/organization-invitation.ts';
import { type Call, type Handler, type Reply, bearerOf, jsonBody, jsonReply } from './http/calls.ts';
import { Refusal, refuse } from './http/errors.ts';
import { callProcedure, hasProcedure } from './procedures/index.ts';
import { type SignInServices, answerSignInCall } from './sign-in/calls.ts';
import type { EmailCodes } from './sign-in/email-codes.ts';
import { AUTHORIZE_PATH, type BrowserSignIn } from './sign-in/pages/browser-sign-in.ts';
import { PAGE_FILES } from './sign-in/pages/layout.ts';
import { STORAGE_PATH, StorageCalls } from './storage/calls.ts';
import { readTable } from './tables/read.ts';
import { sightOf } from './tables/sight.ts';

interface RouteOptions {
  readonly signIn: SignInServices;
  readonly browser: BrowserSignIn;
  readonly emailCodes: EmailCodes;
  readonly clock: Clock;
  readonly databaseId: string;
  readonly publishableKey: string;
  readonly missing: Map<string, number>;
  /** Procedures that tests took away. */
  readonly withdrawn: ReadonlySet<string>;
}

const PROCEDURE_PATH = '/rest/v1/rpc/';
const TABLE_PATH = '/rest/v1/';
const FUNCTION_PATH = '/functions/v1/';

/** Leads each call to its service. Everything but the pages for people needs the publishable key. */
export function answerCalls(options: RouteOptions): Handler {
  const { signIn, publishableKey, missing } = options;
  const storage = new StorageCalls({ ...signIn, clock: options.clock, publishableKey });

  const countMissing = (name: string) => missing.set(name, (missing.get(name) ?? 0) + 1);

  function data(call: Call): Reply {
    const bearer = bearerOf(call);
    // The key alone reads nothing. An empty list would look like missing data.
    if (bearer === undefined || bearer === publishableKey) throw refuse.anonymous();
    const { account } = signIn.sessions.verify(bearer);
    const { store } = signIn;
    if (!call.path.startsWith(PROCEDURE_PATH)) {
      if (call.method !== 'GET')
        throw new Refusal(405, { message: 'Tables are changed by procedures only.' });
      return readTable(store.database, account.id, call.path.slice(TABLE_PATH.length), call.query);
    }
    const name = call.path.slice(PROCEDURE_PATH.length);
    if (!hasProcedure(name) || options.withdrawn.has(name)) {
      countMissing(name);
      throw refuse.missingProcedure(name);
    }
    const sight = sightOf(store.database, account.id);
    const context = { caller: account, sight, store, clock: options.clock, databaseId: options.databaseId };
    return callProcedure(context, name, call);
  }

  async function callFunction(call: Call): Promise<Reply> {
    const name = call.path.slice(FUNCTION_PATH.length);
    if (name === 'invitation-onboarding') {
      const { accounts, store } = signIn;
      return jsonReply(
        await onboardInvited(
          { accounts, store, clock: options.clock, emailCodes: options.emailCodes },
          jsonBody(call),
        ),
      );
    }
    if (name === 'desktop-diagnostics-ingestor') {
      const { account } = signIn.sessions.verify(bearerOf(call) ?? '');
      return jsonReply(ingestDiagnostics(signIn.store.database, account.id, jsonBody(call)));
    }
    if (name === 'organization-invitation') {
      const { account } = signIn.sessions.verify(bearerOf(call) ?? '');
      return jsonReply(deliverInvitation(signIn.store, options.clock, account.id, jsonBody(call)));
    }
    if (name === 'library-usage-ingestor') {
      const { account } = signIn.sessions.verify(bearerOf(call) ?? '');
      return jsonReply(ingestLibraryUsage(signIn.store.database, account.id, jsonBody(call)));
    }
    countMissing(name);
    const message = 'This service is not available here.';
    throw new Refusal(503, { error: { code: 'not_available', message, requestId: null, detail: null } });
  }

  return (call) => {
    if (call.path === AUTHORIZE_PATH) return options.browser.answer(call);
    const file = PAGE_FILES.get(call.path);
    if (file) return file;
    if (call.path.startsWith(STORAGE_PATH)) return storage.answer(call);
    // Functions that know the member by their token ask for no key beside it.
    if (call.path.startsWith(FUNCTION_PATH) && bearerOf(call) !== undefined) return callFunction(call);
    if (call.headers.apikey !== publishableKey) throw refuse.unknownKey();
    if (call.path.startsWith('/auth/v1/')) return answerSignInCall(signIn, call);
    if (call.path.startsWith(TABLE_PATH)) return data(call);
    if (call.path.startsWith(FUNCTION_PATH)) return callFunction(call);
    throw new Refusal(404, { message: 'There is no such service.' });
  };
}
