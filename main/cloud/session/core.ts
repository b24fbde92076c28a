import { AsyncLocalStorage } from 'node:async_hooks';
import { ListenerSet, type Listener } from '../../contracts/values/listeners.ts';
import type { Clock } from '../../support/clock.ts';
import { deadlineSignal, systemScheduler, type Scheduler } from '../../support/deadline.ts';
import { SerialQueue } from '../../support/serial-queue.ts';
import type { AuthRepository } from '../auth/auth-repository.ts';
import type { AuthPort, InteractiveSignInPort } from '../auth/cloud-session.ts';
import type { InvitationOnboardingPort } from '../auth/invitation-onboarding.ts';
import type { SignupVerification } from '../auth/signup-verification.ts';
import { ValidationBackoff } from './backoff.ts';
import type { InteractiveAuthRecovery } from './interactive-recovery.ts';
import type { MemberAccess, OrganizationsPort } from './organization-access.ts';
import { SessionPurges, type DesktopSessionPurgeCallbacks } from './purges.ts';
import { RefreshExchange } from './refresh-exchange.ts';
import { InternalSessionFailure, type SessionErrorCode } from './session-errors.ts';
import { storedSessionFromPrivate, type AuthSessionStore, type PrivateSession } from './session-record.ts';
import type { DesktopSessionResult, DesktopSessionSnapshot, SessionPhase } from './snapshot.ts';

const SESSION_REFRESH_WINDOW_MILLISECONDS = 300_000;
const RENEWAL_RETRY_MS = 60_000;
const SAVE_RETRY_MS = 60_000;

/** Serves sessions made with a password, and makes them. */
type PasswordAuthPort = AuthPort &
  Pick<AuthRepository, 'signInWithPassword' | 'signUp' | 'sendRecoveryEmail'>;

export interface DesktopSessionControllerOptions {
  readonly sessionStore: AuthSessionStore;
  /** Serves sessions that were not made with a password. */
  readonly auth: AuthPort;
  readonly passwordAuth?: PasswordAuthPort | undefined;
  readonly organizations: OrganizationsPort;
  readonly clock: Clock;
  /** Holds the calls of a member's action while the session is being recovered. */
  readonly recovery: InteractiveAuthRecovery;
  readonly purgeCallbacks?: readonly DesktopSessionPurgeCallbacks[] | undefined;
  readonly retryScheduler?: Scheduler | undefined;
  readonly random?: (() => number) | undefined;
  /** Hears why the session could not be stored. It serves from memory meanwhile. */
  readonly onSaveFailure?: ((error: unknown) => void) | undefined;
  readonly interactiveSignIn?: InteractiveSignInPort | undefined;
  readonly signupVerification?: SignupVerification | undefined;
  readonly passwordRecoveryRedirectUrl?: string | null | undefined;
  readonly invitationOnboarding?: InvitationOnboardingPort | undefined;
}

/** All that is known of the signed-in member. Signing out replaces it whole, so nothing of it can be left behind. */
interface MemberState extends Omit<MemberAccess, 'identity'> {
  readonly identity: MemberAccess['identity'] | null;
  readonly session: PrivateSession | null;
  /** Set only after the backend confirmed the current session. */
  readonly validated: boolean;
  /** The session in memory is newer than the stored one. */
  readonly needsPersistence: boolean;
  /** The backend counts the access token as expired, whatever its date says. */
  readonly tokenRejected: boolean;
  /** After a renewal in vain: until then the access token goes out although its end is near. */
  readonly renewalDueAt: number;
  /** When the backend was last asked for the member's organizations. */
  readonly accessReadAt: number;
  readonly selectedOrganizationId: string | null;
  /** The stored selection, until the member's organizations are known. */
  readonly restoredPreference: string | null;
  /** The verified address and code of an invitation, until its account is set up. */
  readonly invitation: { readonly email: string; readonly code: string } | null;
}

const NOBODY: MemberState = {
  session: null,
  validated: false,
  needsPersistence: false,
  tokenRejected: false,
  renewalDueAt: 0,
  identity: null,
  organizations: [],
  pendingInvitations: [],
  accessReadAt: 0,
  selectedOrganizationId: null,
  restoredPreference: null,
  invitation: null,
};

/** What all session operations share: the member's state, the published snapshot and the lock. It decides nothing. */
export class SessionCore {
  readonly options: DesktopSessionControllerOptions;
  readonly scheduler: Scheduler;
  readonly backoff: ValidationBackoff;
  readonly exchange: RefreshExchange;
  readonly purges: SessionPurges;
  readonly #queue = new SerialQueue();
  readonly #listeners = new ListenerSet<DesktopSessionSnapshot>();
  readonly #ownCalls = new AsyncLocalStorage<{
    readonly session: PrivateSession;
    readonly signal: AbortSignal;
  }>();
  #member = NOBODY;
  #cancelSave: () => void = () => undefined;
  #snapshot: DesktopSessionSnapshot;

  constructor(options: DesktopSessionControllerOptions) {
    this.options = options;
    this.scheduler = options.retryScheduler ?? systemScheduler;
    this.backoff = new ValidationBackoff(options.random ?? Math.random);
    this.exchange = new RefreshExchange(this.scheduler);
    this.purges = new SessionPurges(options.purgeCallbacks ?? []);
    this.#snapshot = this.#describe('not_restored', 0);
  }

  get member(): MemberState {
    return this.#member;
  }

  get snapshot(): DesktopSessionSnapshot {
    return this.#snapshot;
  }

  isAuthenticated(): boolean {
    return this.#snapshot.phase === 'authenticated';
  }

  update(changes: Partial<MemberState>): void {
    this.#member = { ...this.#member, ...changes };
  }

  /** Forgets the member. */
  reset(): void {
    this.#cancelSave();
    this.exchange.reset();
    this.backoff.reset();
    this.#member = NOBODY;
  }

  subscribe(listener: Listener<DesktopSessionSnapshot>): () => void {
    // What a change sets off must not count as part of the member's action that happened to bring it about.
    return this.#listeners.add(AsyncLocalStorage.bind(listener));
  }

  publish(phase: SessionPhase, details: Pick<DesktopSessionSnapshot, 'errorCode' | 'validation'> = {}): void {
    this.#snapshot = this.#describe(phase, this.#snapshot.sequence + 1, details);
    this.#listeners.notify(this.#snapshot);
  }

  result(codes: readonly SessionErrorCode[]): DesktopSessionResult {
    const errors = Object.freeze(codes.map((code) => Object.freeze({ code })));
    return Object.freeze({ errors, snapshot: this.#snapshot });
  }

  /** Runs operations that change the session one after the other. */
  exclusive<Result>(task: () => Promise<Result>): Promise<Result> {
    return this.#queue.run(task);
  }

  now(): number {
    const now = this.options.clock();
    if (!Number.isFinite(now)) throw new TypeError('Desktop session clock returned an invalid time.');
    return now;
  }

  /** Ends an operation that takes too long, or whose caller has given up. */
  deadline(caller?: AbortSignal, milliseconds = 30_000): AbortSignal {
    return deadlineSignal(milliseconds, caller ? [caller] : [], this.scheduler);
  }

  isExpired(): boolean {
    return (this.#member.session?.expiresAtMilliseconds ?? 0) <= this.now();
  }

  /** Whether the access token may go out as it is. */
  tokenServes(): boolean {
    const { renewalDueAt, tokenRejected } = this.#member;
    const isPostponed = this.now() < renewalDueAt && !tokenRejected && !this.exchange.isAnswered;
    return !this.isExpired() && (isPostponed || !this.isNearExpiry());
  }

  postponeRenewal(): void {
    this.update({ renewalDueAt: this.now() + RENEWAL_RETRY_MS });
  }

  /** The organization that the member chose last, as far as it is known. */
  get preference(): string | null {
    return this.#member.selectedOrganizationId ?? this.#member.restoredPreference;
  }

  /** Whether the member may still enter the organization that they chose. */
  allowsSelection(organizations: MemberAccess['organizations']): boolean {
    const { preference } = this;
    return preference === null || organizations.some(({ id }) => id === preference);
  }

  isNearExpiry(): boolean {
    const { session, tokenRejected } = this.#member;
    const left = (session?.expiresAtMilliseconds ?? 0) - this.now();
    return tokenRejected || left <= SESSION_REFRESH_WINDOW_MILLISECONDS;
  }

  authFor(session: PrivateSession): AuthPort {
    if (session.authenticationMethod !== 'password') return this.options.auth;
    if (!this.options.passwordAuth) throw new InternalSessionFailure('cloud_unavailable');
    return this.options.passwordAuth;
  }

  /** Whose local data a sign-out removes. */
  accountId(): string | null {
    return this.#member.session?.userId ?? this.#member.identity?.id ?? null;
  }

  /** Stores the session with a selection. One that cannot be stored now, as on a full disk, serves from memory until it can. */
  async save(selectedOrganizationId: string | null): Promise<void> {
    this.#cancelSave();
    const { session } = this.#member;
    if (!session) return;
    try {
      await this.options.sessionStore.save(storedSessionFromPrivate(session, selectedOrganizationId));
      this.update({ needsPersistence: false });
    } catch (error) {
      this.options.onSaveFailure?.(error);
      this.update({ needsPersistence: true });
      this.#cancelSave = this.scheduler.schedule(SAVE_RETRY_MS, () => {
        void this.exclusive(() => this.save(this.preference));
      });
    }
  }

  /** Lets the backend calls of an operation that holds the lock take the current token, instead of waiting for that lock. */
  withOwnToken<Result>(signal: AbortSignal, work: () => Promise<Result>): Promise<Result> {
    const { session } = this.#member;
    if (!session) throw new InternalSessionFailure('cloud_unavailable');
    return this.#ownCalls.run({ session, signal }, work);
  }

  /** The token for a call made inside `withOwnToken`, or null. */
  ownToken(): string | null {
    const own = this.#ownCalls.getStore();
    if (!own || own.session !== this.#member.session) return null;
    own.signal.throwIfAborted();
    return own.session.accessToken;
  }

  #describe(
    phase: SessionPhase,
    sequence: number,
    { errorCode, validation }: Pick<DesktopSessionSnapshot, 'errorCode' | 'validation'> = {},
  ): DesktopSessionSnapshot {
    const { identity, organizations, pendingInvitations, selectedOrganizationId } = this.#member;
    return Object.freeze({
      phase,
      sequence,
      changedAt: new Date(this.now()).toISOString(),
      user: identity && Object.freeze({ ...identity }),
      organizations: Object.freeze(organizations.map((organization) => Object.freeze({ ...organization }))),
      selectedOrganizationId,
      pendingInvitations: Object.freeze(
        pendingInvitations.map((invitation) => Object.freeze({ ...invitation })),
      ),
      ...(errorCode ? { errorCode } : {}),
      ...(validation ? { validation } : {}),
    });
  }
}
