import type { AuthUser, CloudAuthSession } from '../auth/cloud-session.ts';
import { CloudSupabaseError, isSignInRefusalCode } from '../errors.ts';
import type { SessionCore } from './core.ts';
import { loadOrganizationAccess, type MemberAccess } from './organization-access.ts';
import { settleAll, settleCleanup } from './purges.ts';
import { InternalSessionFailure, type SessionErrorCode } from './session-errors.ts';
import { privateSessionFromCloud, privateSessionFromStored, type PrivateSession } from './session-record.ts';

// How a session is confirmed. Everything here runs while the caller holds the session's lock.

const LOGIN_REPORT_DEADLINE_MS = 3000;
/** How long calls wait for new tokens while the present one still serves. */
const RENEWAL_PATIENCE_MS = 5000;

type Codes = readonly SessionErrorCode[];

/** Confirms the session in memory, or else the stored one. */
export async function restoreSession(core: SessionCore, signal: AbortSignal): Promise<Codes> {
  if (core.member.session) return refreshSession(core, signal);
  core.publish('restoring');
  let stored;
  try {
    stored = await core.options.sessionStore.load();
  } catch {
    core.publish('failed', { errorCode: 'local_session_read_failed' });
    return ['local_session_read_failed'];
  }
  if (stored) {
    core.update({
      session: privateSessionFromStored(stored),
      restoredPreference: stored.selectedOrganizationId,
      validated: false,
    });
  }
  return validateSession(core, signal);
}

async function refreshSession(core: SessionCore, signal: AbortSignal): Promise<Codes> {
  if (core.isAuthenticated()) core.publish('authenticated', { validation: 'refreshing' });
  else core.publish('refreshing');
  return validateSession(core, signal);
}

/** Takes over a session that was just obtained. The member is signed in only once it is confirmed. */
export async function installSession(
  core: SessionCore,
  cloud: CloudAuthSession,
  signal: AbortSignal,
  method?: 'password',
): Promise<Codes> {
  core.options.signupVerification?.clear();
  core.exchange.reset();
  let session: PrivateSession;
  try {
    session = privateSessionFromCloud(cloud, method);
  } catch {
    return invalidateSession(core, 'invalid_cloud_response');
  }
  core.update({ session, validated: false, needsPersistence: true, tokenRejected: false });
  return validateSession(core, signal);
}

/**
 * Confirms the session in memory with the backend and loads what the member may see.
 * A member who was signed in stays so while the cloud is merely out of reach.
 */
export async function validateSession(core: SessionCore, signal: AbortSignal): Promise<Codes> {
  if (!core.member.session) {
    core.reset();
    core.publish('signed_out');
    return [];
  }
  const retain = core.isAuthenticated();
  if (retain && core.snapshot.validation !== 'refreshing') {
    core.publish('authenticated', { validation: 'refreshing' });
  }
  try {
    if (core.member.needsPersistence) await persistSession(core, signal);
    const { accessToken } = core.member.session;
    const access = await loadAccess(core, signal).catch((error: unknown) => {
      // One refresh settles whether the token was only too old; a refusal of that refresh signs out.
      const mayRenew = isBadToken((error as Error).cause) && core.member.session?.accessToken === accessToken;
      if (!mayRenew) throw error;
      return loadAccess(core, signal);
    });
    // One odd answer must not cost the member their organization and its data on this computer.
    const isConfirmed = core.allowsSelection(access.organizations);
    return await adoptAccess(core, isConfirmed ? access : await loadAccess(core, signal), signal);
  } catch (error) {
    return failValidation(core, error, signal, retain);
  }
}

async function loadAccess(core: SessionCore, signal: AbortSignal): Promise<MemberAccess> {
  const { session } = core.member;
  if (session && core.isNearExpiry()) await renewTokens(core, session, signal);
  const user = await confirmUser(core, signal);
  const access = await usingToken(core, signal, () =>
    loadOrganizationAccess(core.options.organizations, user, signal),
  );
  assertUnexpired(core);
  return access;
}

async function persistSession(core: SessionCore, signal: AbortSignal): Promise<void> {
  await core.save(core.preference);
  signal.throwIfAborted();
}

function assertUnexpired(core: SessionCore): void {
  if (core.isExpired()) throw new InternalSessionFailure('cloud_unavailable');
}

/** Asks whose the access token is; it must still be the same account's. */
async function confirmUser(core: SessionCore, signal: AbortSignal): Promise<AuthUser> {
  assertUnexpired(core);
  const user = await usingToken(core, signal, (session) =>
    core.authFor(session).getUser(session.accessToken, signal),
  );
  if (user.id !== core.member.session?.userId) throw new InternalSessionFailure('session_invalid');
  assertUnexpired(core);
  return user;
}

/** Without an answer the present access token goes on serving, as long as it does. */
async function renewTokens(core: SessionCore, session: PrivateSession, signal: AbortSignal): Promise<void> {
  const port = core.authFor(session);
  const stillServes = !core.isExpired() && !core.member.tokenRejected;
  if (!core.exchange.inFlight && stillServes) {
    // A token that may be spent is not risked while there is something to lose. Afterwards it is the only way on.
    if (core.exchange.mayBeSpent(session.refreshToken) && port.refreshTokenRecovery !== 'supabase-parent') {
      return core.postponeRenewal();
    }
    await confirmUser(core, signal);
  }
  const patience = stillServes ? core.deadline(signal, RENEWAL_PATIENCE_MS) : signal;
  const renewed = await core.exchange.run(port, session, patience).catch((error: unknown) => {
    if (!stillServes || signal.aborted || isInvalidSessionError(error)) throw error;
    return null;
  });
  if (renewed === null) return core.postponeRenewal();
  if (renewed.userId !== session.userId) throw new InternalSessionFailure('session_invalid');
  core.update({ session: renewed, needsPersistence: true, tokenRejected: false });
  await persistSession(core, signal);
}

async function usingToken<Result>(
  core: SessionCore,
  signal: AbortSignal,
  work: (session: PrivateSession) => Promise<Result>,
): Promise<Result> {
  const { session } = core.member;
  if (!session) throw new InternalSessionFailure('cloud_unavailable');
  try {
    return await core.withOwnToken(signal, () => work(session));
  } catch (error) {
    if (!tellsExpiredToken(error, core.isExpired())) throw error;
    core.update({ tokenRejected: true });
    throw new InternalSessionFailure('cloud_unavailable', { cause: error });
  }
}

/** An expired access token is no reason to sign anybody out: the next validation renews it. */
function tellsExpiredToken(error: unknown, expired: boolean): boolean {
  if (!(error instanceof CloudSupabaseError)) return false;
  const { code, providerCode } = error;
  return (
    providerCode === 'jwt_expired' ||
    isBadToken(error) ||
    (expired &&
      (code === 'unauthenticated' || code === 'permission_denied') &&
      providerCode !== 'session_not_found' &&
      providerCode !== 'user_not_found')
  );
}

/** How the hosted sign-in and data services refuse an expired token. */
function isBadToken(error: unknown): boolean {
  return error instanceof CloudSupabaseError && /^(?:bad_jwt|PGRST30[13])$/.test(error.providerCode ?? '');
}

/** Takes over what was loaded and keeps the selected organization only if the member may still enter it. */
async function adoptAccess(core: SessionCore, access: MemberAccess, signal: AbortSignal): Promise<Codes> {
  const { preference } = core;
  const { selectedOrganizationId: previous } = core.member;
  const allowed = core.allowsSelection(access.organizations);
  const selectedOrganizationId = allowed ? preference : null;
  core.update({ ...access, accessReadAt: core.now(), selectedOrganizationId, restoredPreference: null });
  let codes: Codes = [];
  if (preference !== null && !allowed) {
    // Told before its data goes, or somebody would open that organization again.
    if (previous !== null) core.publish('authenticated', { validation: 'refreshing' });
    codes = await core.purges.organizationSwitch(access.identity.id, preference);
  }
  if (preference !== selectedOrganizationId) await core.save(selectedOrganizationId);
  signal.throwIfAborted();
  core.update({ validated: true });
  core.backoff.reset();
  core.publish('authenticated');
  if (access.organizations.length > 0) await reportDesktopLogin(core, signal);
  return codes;
}

/** Tells the inviter that an invited member has arrived. Nothing depends on it. */
async function reportDesktopLogin(core: SessionCore, signal: AbortSignal): Promise<void> {
  const deadline = core.deadline(signal, LOGIN_REPORT_DEADLINE_MS);
  try {
    await core.withOwnToken(deadline, async () =>
      core.options.organizations.recordInvitationDesktopLogin?.(deadline),
    );
  } catch {
    // The next validation reports it again.
  }
}

const INVALID_SESSION_CODES: readonly unknown[] = [
  'user_not_found',
  'session_not_found',
  'refresh_token_not_found',
  'refresh_token_already_used',
];

function isInvalidSessionError(error: unknown): boolean {
  if (error instanceof InternalSessionFailure) return error.code === 'session_invalid';
  if (!isSignInRefusal(error)) return false;
  return error.code === 'unauthenticated' || INVALID_SESSION_CODES.includes(error.providerCode);
}

/** A firewall or a gateway on the way answers with the same statuses, and that is an outage. */
function isSignInRefusal(error: unknown): error is CloudSupabaseError {
  return error instanceof CloudSupabaseError && !error.retryable && isSignInRefusalCode(error.providerCode);
}

function mapSessionFailure(error: unknown): SessionErrorCode {
  if (error instanceof InternalSessionFailure) return error.code;
  const refused =
    isSignInRefusal(error) && (error.code === 'unauthenticated' || error.code === 'permission_denied');
  return refused ? 'session_invalid' : 'cloud_unavailable';
}

async function failValidation(
  core: SessionCore,
  error: unknown,
  signal: AbortSignal,
  retain: boolean,
): Promise<Codes> {
  if (!signal.aborted && isInvalidSessionError(error)) return invalidateSession(core, 'session_invalid');
  core.update({ validated: false });
  const errorCode = signal.aborted ? 'cloud_unavailable' : mapSessionFailure(error);
  const passes = errorCode === 'cloud_unavailable';
  if (passes) core.backoff.failed(error, core.now());
  if (passes && retain) core.publish('authenticated', { errorCode, validation: 'unavailable' });
  else core.publish('failed', { errorCode });
  return [errorCode];
}

/** Ends a session that the backend refused, and removes what it left on this device. */
export async function invalidateSession(core: SessionCore, code: SessionErrorCode): Promise<Codes> {
  const accountId = core.accountId();
  const codes = await settleAll([
    settleCleanup(() => core.options.sessionStore.clear(), 'local_session_clear_failed'),
    ...(accountId === null ? [] : [core.purges.signOut(accountId)]),
  ]);
  core.reset();
  core.publish('signed_out');
  return [code, ...codes];
}
