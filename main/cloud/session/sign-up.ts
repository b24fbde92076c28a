/*
 * Creates accounts and carries them through the confirmation of their address. A sign-up first
 * settles any session already held, then tries the password on an account that may exist, and only
 * then asks for a new one. Without a session in the answer the attempt stays with the
 * SignupVerification, where a check, a link or a resend picks it up. Each session gained on these
 * ways is installed as one by password.
 */
import type { SignUpInput } from '../../contracts/product-api/auth/inputs.ts';
import type { AuthCommandResult, SignUpCommandResult } from '../../contracts/product-api/auth/results.ts';
import type { CloudAuthSession } from '../auth/cloud-session.ts';
import { RESEND_SPACING_MS, type SignupVerification } from '../auth/signup-verification.ts';
import { passwordCommandFailure, refused, succeeded } from './command-failure.ts';
import type { SessionCore } from './core.ts';
import type { SessionErrorCode } from './session-errors.ts';
import { installSession, validateSession } from './validation.ts';

/** A new account that waits for the confirmation of its address. */
export interface VerificationState {
  readonly kind: 'verification_required';
  readonly email: string;
  readonly expired: boolean;
  /** The attempt to finish the sign-up that this answer began with failed. */
  readonly checkFailed: boolean;
  readonly resendAt: number;
}

const signedUp = (verificationRequired: boolean): SignUpCommandResult => ({ ok: true, verificationRequired });

export async function signUp(core: SessionCore, input: SignUpInput): Promise<SignUpCommandResult> {
  if (core.member.session) {
    // Validation can drop the session held. If one remains, the answer is about that member and no
    // account is created. If it is gone, 'session_invalid' is the expected code and the sign-up
    // goes on; any other, such as 'local_purge_failed', stops it, since data of the account before
    // may still be there.
    const codes = await validateSession(core, core.deadline());
    if (core.member.session) return answerSignedIn(core, codes, input.email);
    if (codes.some((code) => code !== 'session_invalid')) return refused('setup_unavailable');
  }
  const { passwordAuth, passwordRecoveryRedirectUrl, signupVerification } = core.options;
  if (!passwordAuth || !passwordRecoveryRedirectUrl) return refused('unavailable');
  const { displayName, email, password } = input;
  try {
    // Without a SignupVerification this is undefined and the sign-up goes straight on, as it does
    // after null.
    const known = signupVerification && (await signInToPendingAccount(core, signupVerification, input));
    if (known) return known;
    // Prepared before the request because the parameters travel with it; sent() follows only once
    // the backend has answered without a session.
    const parameters = signupVerification?.prepare(email, password);
    const account = await passwordAuth.signUp(
      { displayName, email, password, redirectTo: passwordRecoveryRedirectUrl, ...parameters },
      core.deadline(),
    );
    if (!account.session) {
      signupVerification?.sent();
      return signedUp(true);
    }
    core.publish('authenticating');
    return (await install(core, account.session)) ? signedUp(false) : refused('unavailable');
  } catch (error) {
    // Drops the attempt prepared above, so that no later check takes up a sign-up that failed.
    signupVerification?.clear();
    return refused(passwordCommandFailure(error));
  }
}

function answerSignedIn(
  core: SessionCore,
  codes: readonly SessionErrorCode[],
  email: string,
): SignUpCommandResult {
  const { user } = core.snapshot;
  // A session that could not be confirmed just now is still held but brings a code, so it is not
  // taken as proof of who is signed in.
  if (codes.length > 0 || !core.isAuthenticated()) return refused('setup_unavailable');
  // Letter case is ignored, and spaces around the input too. A member without an e-mail gives
  // undefined, which equals no text, and so ends as 'account_mismatch'.
  const isSame = user?.email?.toLowerCase() === email.trim().toLowerCase();
  return isSame ? signedUp(false) : refused('account_mismatch');
}

/** The account may exist from an earlier sign-up. Null when it does not, or has another password. */
async function signInToPendingAccount(
  core: SessionCore,
  verification: SignupVerification,
  { email, password }: SignUpInput,
): Promise<SignUpCommandResult | null> {
  let session: CloudAuthSession | undefined;
  try {
    session = await core.options.passwordAuth?.signInWithPassword(email, password, core.deadline());
  } catch (error) {
    const code = passwordCommandFailure(error);
    // Null sends signUp on to create the account; every other outcome here is its final answer.
    if (code === 'invalid_credentials') return null;
    if (code !== 'email_not_confirmed') return refused(code);
    // The right password on an unconfirmed account: the attempt is taken up again without a second
    // sign-up request. sent() is not called, as nothing was mailed here.
    verification.prepare(email, password);
    return signedUp(true);
  }
  return session && (await install(core, session)) ? signedUp(false) : refused('setup_unavailable');
}

async function install(core: SessionCore, session: CloudAuthSession): Promise<boolean> {
  const codes = await installSession(core, session, core.deadline(), 'password');
  return codes.length === 0 && core.isAuthenticated();
}

/** Tries to finish a pending sign-up and answers what is still missing; null when nothing is. */
export async function checkSignupVerification(
  core: SessionCore,
  verification: SignupVerification,
): Promise<VerificationState | null> {
  if (core.member.session) return null;
  let checkFailed = false;
  try {
    const session = await finishSignup(core, verification);
    if (session) {
      await install(core, session);
      return null;
    }
  } catch {
    checkFailed = true;
  }
  // Read after the check, so the answer shows what the check left behind. An attempt counts as
  // expired from the very moment expiresAt equals now.
  const attempt = verification.pending();
  if (!attempt) return null;
  const { email, expiresAt, sentAt } = attempt;
  return {
    kind: 'verification_required',
    email,
    expired: expiresAt <= core.now(),
    checkFailed,
    resendAt: sentAt + RESEND_SPACING_MS,
  };
}

async function finishSignup(
  core: SessionCore,
  verification: SignupVerification,
): Promise<CloudAuthSession | null> {
  const { passwordAuth } = core.options;
  const { retryUrl } = verification;
  // A link kept for another try goes first, and the password is then not tried in this round, even
  // if completing fails.
  if (retryUrl !== null) return verification.complete(retryUrl);
  if (!passwordAuth) return null;
  return verification.check((email, password, signal) =>
    passwordAuth.signInWithPassword(email, password, signal),
  );
}

/** Completes a sign-up with the link from the verification e-mail. */
export async function completeSignup(core: SessionCore, link: string): Promise<readonly SessionErrorCode[]> {
  const { signupVerification } = core.options;
  // Throws where the other commands answer a refusal, so callers have to catch; a rejected link
  // comes out of complete() in the same way.
  if (!signupVerification || core.member.session) throw new Error('No pending verification');
  const session = await signupVerification.complete(link);
  return installSession(core, session, core.deadline(), 'password');
}

export async function resendVerification(core: SessionCore): Promise<AuthCommandResult> {
  const { signupVerification } = core.options;
  if (!signupVerification || core.member.session) return refused('unavailable');
  try {
    return (await signupVerification.resend()) === 'sent' ? succeeded : refused('rate_limited');
  } catch (error) {
    return refused(passwordCommandFailure(error));
  }
}
