import type { AuthCommandResult } from '../../contracts/product-api/auth/results.ts';
import type { InteractiveSignInPort } from '../auth/cloud-session.ts';
import { passwordCommandFailure, refused, succeeded } from './command-failure.ts';
import type { SessionCore } from './core.ts';
import { selectOrganization } from './organizations.ts';
import { settleAll, settleCleanup } from './purges.ts';
import type { SessionErrorCode } from './session-errors.ts';
import { installSession, invalidateSession } from './validation.ts';

/** How long a member who leaves waits for the backend to end the session there too. */
const REMOTE_SIGN_OUT_MS = 5000;

/** Signs in through the browser and enters the organization that was chosen there. */
export async function signInInteractively(
  core: SessionCore,
  port: InteractiveSignInPort,
  wait: AbortSignal,
  signal: AbortSignal | undefined,
): Promise<readonly SessionErrorCode[]> {
  core.publish('authenticating');
  let answer;
  try {
    answer = await port.requestSession(wait);
  } catch {
    core.update({ validated: false });
    core.publish('failed', { errorCode: 'interactive_sign_in_failed' });
    return ['interactive_sign_in_failed'];
  }
  if (!answer) {
    core.reset();
    core.publish('signed_out');
    return [];
  }
  const codes = await installSession(core, answer.session, core.deadline(signal));
  if (answer.organizationId === null || codes.length > 0 || !core.isAuthenticated()) return codes;
  return selectOrganization(core, answer.organizationId);
}

export async function signInWithPassword(
  core: SessionCore,
  email: string,
  password: string,
): Promise<AuthCommandResult> {
  const { passwordAuth } = core.options;
  if (!passwordAuth) return refused('unavailable');
  const signal = core.deadline();
  try {
    const session = await passwordAuth.signInWithPassword(email, password, signal);
    const accountId = core.accountId();
    // Nothing of the account before may be found by the next one, which can be the same.
    if (accountId !== null && (await core.purges.signOut(accountId)).length > 0)
      return refused('unavailable');
    core.reset();
    core.publish('authenticating');
    const codes = await installSession(core, session, signal, 'password');
    return codes.length === 0 && core.isAuthenticated() ? succeeded : refused('setup_unavailable');
  } catch (error) {
    const code = passwordCommandFailure(error);
    return refused(code === 'email_not_confirmed' ? await awaitConfirmation(core, email, password) : code);
  }
}

/** The account exists and its address is unconfirmed: from here on the sign-up verification looks after it. */
async function awaitConfirmation(
  core: SessionCore,
  email: string,
  password: string,
): Promise<'email_not_confirmed' | 'setup_unavailable' | 'unavailable'> {
  const { signupVerification } = core.options;
  if (!signupVerification) return 'email_not_confirmed';
  try {
    if (core.member.session) {
      const codes = await invalidateSession(core, 'session_invalid');
      if (codes.some((code) => code !== 'session_invalid')) return 'setup_unavailable';
    }
    signupVerification.prepare(email, password);
    return 'email_not_confirmed';
  } catch {
    return 'unavailable';
  }
}

export async function recoverPassword(core: SessionCore, email: string): Promise<AuthCommandResult> {
  const { passwordAuth, passwordRecoveryRedirectUrl } = core.options;
  if (!passwordAuth || !passwordRecoveryRedirectUrl) return refused('unavailable');
  try {
    await passwordAuth.sendRecoveryEmail(email, passwordRecoveryRedirectUrl, core.deadline());
    return succeeded;
  } catch (error) {
    const code = passwordCommandFailure(error);
    // No password was given, so none can be wrong; and nobody learns here which accounts exist.
    return refused(code === 'invalid_credentials' ? 'unavailable' : code);
  }
}

/** Ends the session here whatever the backend says to it. */
export async function signOut(
  core: SessionCore,
  signal: AbortSignal | undefined,
): Promise<readonly SessionErrorCode[]> {
  core.options.signupVerification?.clear();
  core.publish('signing_out');
  const { session } = core.member;
  const accountId = core.accountId();
  const endRemoteSession = async () => {
    if (!session) return;
    const deadline = core.deadline(signal, REMOTE_SIGN_OUT_MS);
    await core.authFor(session).signOut(session.accessToken, deadline);
  };
  const codes = await settleAll([
    settleCleanup(() => core.options.sessionStore.clear(), 'local_session_clear_failed'),
    settleCleanup(endRemoteSession, 'remote_sign_out_failed'),
    ...(accountId === null ? [] : [core.purges.signOut(accountId)]),
  ]);
  core.reset();
  core.publish('signed_out');
  return codes;
}
