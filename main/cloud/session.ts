import type { NewOrganizationInput, SignUpInput } from '../contracts/product-api/auth/inputs.ts';
import type {
  InvitationOnboardingCommand,
  InvitationOnboardingResult,
} from '../contracts/product-api/auth/invitation.ts';
import type { AuthCommandResult, SignUpCommandResult } from '../contracts/product-api/auth/results.ts';
import { anySignal, raceSignal } from '../support/wait.ts';
import type { CloudAuthSession } from './auth/cloud-session.ts';
import { succeeded } from './session/command-failure.ts';
import { SessionCore, type DesktopSessionControllerOptions } from './session/core.ts';
import { onboard } from './session/onboarding.ts';
import { createOrganization, hasOtherAccess, selectOrganization } from './session/organizations.ts';
import { DesktopSessionControllerError, type SessionErrorCode } from './session/session-errors.ts';
import { SharedValidation } from './session/shared-validation.ts';
import { recoverPassword, signInInteractively, signInWithPassword, signOut } from './session/sign-in.ts';
import {
  checkSignupVerification,
  completeSignup,
  resendVerification,
  signUp,
  type VerificationState,
} from './session/sign-up.ts';
import type { DesktopSessionResult, DesktopSessionSnapshot } from './session/snapshot.ts';
import { SessionTokens } from './session/token-access.ts';
import { installSession, restoreSession } from './session/validation.ts';

export { awaitDesktopSessionValidation, type ValidatedSession } from './session/await-validation.ts';
export type { DesktopSessionControllerOptions } from './session/core.ts';
export { InteractiveAuthRecovery } from './session/interactive-recovery.ts';
export {
  isSameMember,
  onMemberChange,
  signedInScope,
  whileSameMember,
  type MemberSession,
} from './session/member.ts';
export type { MemberPage, OrganizationsPort } from './session/organization-access.ts';
export type { DesktopSessionPurgeCallbacks } from './session/purges.ts';
export {
  DesktopSessionControllerError,
  type SessionErrorCode,
  type SessionRefusal,
} from './session/session-errors.ts';
export type { VerificationState } from './session/sign-up.ts';
export type {
  DesktopSessionResult,
  DesktopSessionSnapshot,
  DesktopSessionUser,
  OrganizationAccess,
  PendingInvitation,
  SessionPhase,
} from './session/snapshot.ts';

const RENEWAL_PATIENCE_MS = 3000;

/**
 * The one owner of the member's sign-in on this computer: it restores, confirms and renews the session, publishes where
 * it stands, and hands every call to the backend its token. Operations that change the session run one at a time.
 */
export class DesktopSessionController {
  readonly #core: SessionCore;
  readonly #validation: SharedValidation;
  readonly #tokens: SessionTokens;
  #signingOut: Promise<DesktopSessionResult> | null = null;
  /** Ends a sign-in that waits for the member in the browser. */
  #browserWait = new AbortController();

  constructor(options: DesktopSessionControllerOptions) {
    this.#core = new SessionCore(options);
    this.#validation = new SharedValidation(this.#core);
    this.#tokens = new SessionTokens(this.#core, this.#validation, () => this.#signingOut !== null);
  }

  get snapshot(): DesktopSessionSnapshot {
    return this.#core.snapshot;
  }

  subscribe(listener: (snapshot: DesktopSessionSnapshot) => void): () => void {
    return this.#core.subscribe(listener);
  }

  restore(signal?: AbortSignal): Promise<DesktopSessionResult> {
    return this.#validation.request(signal);
  }

  refresh(signal?: AbortSignal): Promise<DesktopSessionResult> {
    return this.#validation.request(signal);
  }

  /** For what the member presses: the next validation does not wait, whatever failed before. */
  hurry(): void {
    this.#validation.hurry();
  }

  getAccessToken(signal?: AbortSignal): Promise<string | null> {
    return this.#tokens.getAccessToken(signal);
  }

  waitForAccessToken(signal?: AbortSignal): Promise<string | null> {
    return this.#tokens.waitForAccessToken(signal);
  }

  renewalOf(accessToken: string): ((signal?: AbortSignal) => Promise<string | null>) | null {
    return this.#tokens.renewalOf(accessToken);
  }

  /**
   * Waits a little for tokens that are on their way, and stores those that it could not store before, as on a full disk.
   * Without them the next start would find none, or spent ones.
   */
  async finishRenewal(): Promise<void> {
    const core = this.#core;
    const deadline = core.deadline(undefined, RENEWAL_PATIENCE_MS);
    if (core.exchange.inFlight) await this.#validation.request(deadline).catch(() => undefined);
    if (!core.member.needsPersistence) return;
    this.#validation.cancel();
    const saved = core.exclusive(() => core.save(core.preference));
    await raceSignal(saved, deadline).catch(() => undefined);
  }

  /** Ends all work for good; the stored session stays for the next start. */
  shutdown(): void {
    this.#leaveBrowser();
    this.#validation.close();
  }

  signOut(signal?: AbortSignal): Promise<DesktopSessionResult> {
    this.#core.exchange.abort();
    this.#validation.cancel();
    this.#signingOut ??= this.#change(() => signOut(this.#core, signal)).finally(() => {
      this.#signingOut = null;
    });
    return this.#signingOut;
  }

  /** For a session obtained in this process; a page can never hand one in. */
  installAuthenticatedSession(
    session: CloudAuthSession,
    signal?: AbortSignal,
  ): Promise<DesktopSessionResult> {
    this.#validation.cancel();
    return this.#change(() => {
      this.#core.publish('authenticating');
      return installSession(this.#core, session, this.#core.deadline(signal));
    });
  }

  async signIn(signal?: AbortSignal): Promise<DesktopSessionResult> {
    this.#validation.cancel();
    const { interactiveSignIn } = this.#core.options;
    if (!interactiveSignIn) throw new DesktopSessionControllerError('interactive_sign_in_unavailable');
    const left = this.#leaveBrowser();
    const wait = anySignal(left, signal);
    return this.#core.exclusive(async () =>
      this.#core.result(await signInInteractively(this.#core, interactiveSignIn, wait, signal)),
    );
  }

  hasOtherAccess(): Promise<boolean> {
    return hasOtherAccess(this.#core);
  }

  /** For whoever is refused the selected organization's data: the member may have been removed from it. */
  async accessRefused(): Promise<void> {
    this.#core.update({ accessReadAt: 0 });
    if (await this.hasOtherAccess()) await this.refresh().catch(() => undefined);
  }

  selectOrganization(organizationId: string): Promise<DesktopSessionResult> {
    const interrupted = this.#validation.cancel();
    return this.#change(async () => {
      // The choice itself ended this validation, so it must not fail for the lack of it.
      if (interrupted) await restoreSession(this.#core, this.#core.deadline());
      return selectOrganization(this.#core, organizationId);
    });
  }

  signInWithPassword(email: string, password: string): Promise<AuthCommandResult> {
    this.#validation.cancel();
    return this.#command(() => signInWithPassword(this.#core, email, password));
  }

  onboard(command: InvitationOnboardingCommand): Promise<InvitationOnboardingResult> {
    return this.#command(async () =>
      this.#validation.closed ? { ok: false, error: 'unavailable' } : onboard(this.#core, command),
    );
  }

  signUp(input: SignUpInput): Promise<SignUpCommandResult> {
    return this.#command(() => signUp(this.#core, input));
  }

  async checkSignupVerification(): Promise<VerificationState | null> {
    const { signupVerification } = this.#core.options;
    // Asked at each load of the window, which must not wait for a sign-in that is under way.
    const idle = !signupVerification?.pending() || this.#core.snapshot.phase === 'authenticating';
    if (!signupVerification || idle || this.#core.member.session) return null;
    return this.#core.exclusive(() => checkSignupVerification(this.#core, signupVerification));
  }

  handleSignupCallback(link: string): Promise<DesktopSessionResult> {
    return this.#change(() => completeSignup(this.#core, link));
  }

  resendVerification(): Promise<AuthCommandResult> {
    return this.#command(() => resendVerification(this.#core));
  }

  cancelVerification(): Promise<AuthCommandResult> {
    this.#core.options.signupVerification?.clear();
    return this.#command(async () => succeeded);
  }

  createOrganization(input: NewOrganizationInput): Promise<AuthCommandResult> {
    return createOrganization(this.#core, this.#validation, input);
  }

  recoverPassword(email: string): Promise<AuthCommandResult> {
    return recoverPassword(this.#core, email);
  }

  #change(operation: () => Promise<readonly SessionErrorCode[]>): Promise<DesktopSessionResult> {
    return this.#command(async () => this.#core.result(await operation()));
  }

  #command<Result>(operation: () => Promise<Result>): Promise<Result> {
    this.#leaveBrowser();
    return this.#core.exclusive(operation);
  }

  /** A member who does something else has given up on the browser, and must not wait until that sign-in runs out. */
  #leaveBrowser(): AbortSignal {
    this.#browserWait.abort();
    this.#browserWait = new AbortController();
    return this.#browserWait.signal;
  }
}
