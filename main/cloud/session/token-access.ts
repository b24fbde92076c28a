import { CloudSupabaseError } from '../errors.ts';
import type { SessionCore } from './core.ts';
import { DesktopSessionControllerError } from './session-errors.ts';
import type { SharedValidation } from './shared-validation.ts';
import { awaitSessionOperation } from './waiting.ts';

/** Hands out access tokens, and confirms the session first where that is needed. */
export class SessionTokens {
  readonly #core: SessionCore;
  readonly #validation: SharedValidation;
  readonly #isSigningOut: () => boolean;

  constructor(core: SessionCore, validation: SharedValidation, isSigningOut: () => boolean) {
    this.#core = core;
    this.#validation = validation;
    this.#isSigningOut = isSigningOut;
  }

  /** Null when nobody is signed in, and while local data is being removed. */
  async getAccessToken(signal?: AbortSignal): Promise<string | null> {
    signal?.throwIfAborted();
    const { purges } = this.#core;
    if (purges.running) return null;
    const ready = this.#readyToken();
    if (ready !== null) return ready;
    const revoked = Promise.withResolvers<null>();
    const stop = purges.onStarted(() => revoked.resolve(null));
    try {
      const token = Promise.race([this.#confirmedToken(signal), revoked.promise]);
      return await awaitSessionOperation(token, signal, 'Session token request cancelled');
    } finally {
      stop();
    }
  }

  /**
   * The token for a call to the backend. While the cloud is out of reach it goes on trying; it never answers the token
   * of another member or organization than the call began with.
   */
  async waitForAccessToken(signal?: AbortSignal): Promise<string | null> {
    signal?.throwIfAborted();
    const ready = this.#core.purges.running ? null : this.#readyToken();
    if (ready !== null) return ready;
    const wait = this.#core.options.recovery.interactiveAuthWait();
    const signals = [signal, wait?.signal].filter((one) => one !== undefined);
    const either = signals.length > 1 ? AbortSignal.any(signals) : signals[0];
    const isSameMember = this.#rememberMember();
    try {
      for (;;) {
        either?.throwIfAborted();
        if (this.#isEnding()) throw new DesktopSessionControllerError('session_not_authenticated');
        try {
          const token = await this.getAccessToken(either);
          if (!isSameMember()) throw new DesktopSessionControllerError('session_not_authenticated');
          return token;
        } catch (error) {
          either?.throwIfAborted();
          if (!(error instanceof CloudSupabaseError) || error.code !== 'unavailable') throw error;
          if (!isSameMember()) throw new DesktopSessionControllerError('session_not_authenticated');
          wait?.recovering();
        }
      }
    } finally {
      wait?.finish();
    }
  }

  /**
   * For a call that goes out with this token: the way to another one should the backend refuse it. Null for the calls of
   * a validation, which judges refusals itself, and for a token that is not the member's.
   */
  renewalOf(token: string): ((signal?: AbortSignal) => Promise<string | null>) | null {
    const core = this.#core;
    if (core.member.session?.accessToken !== token || core.ownToken() !== null) return null;
    const isSameMember = this.#rememberMember();
    return async (signal) => {
      if (!isSameMember()) return null;
      if (core.member.session?.accessToken === token) core.update({ validated: false, tokenRejected: true });
      const renewed = await this.waitForAccessToken(signal);
      return isSameMember() && renewed !== token ? renewed : null;
    };
  }

  #rememberMember(): () => boolean {
    const { epoch } = this.#validation;
    const { identity, selectedOrganizationId } = this.#core.member;
    return () => {
      const now = this.#core.member;
      return (
        this.#validation.epoch === epoch &&
        (identity === null || now.identity?.id === identity.id) &&
        (selectedOrganizationId === null || now.selectedOrganizationId === selectedOrganizationId)
      );
    };
  }

  /** A token that can be had without waiting for anything. */
  #readyToken(): string | null {
    const own = this.#core.ownToken();
    if (own !== null) return own;
    const { session, validated } = this.#core.member;
    const serves = validated && !this.#isEnding() && this.#core.tokenServes();
    return session && serves ? session.accessToken : null;
  }

  #isEnding(): boolean {
    return this.#validation.closed || this.#isSigningOut();
  }

  async #confirmedToken(signal: AbortSignal | undefined): Promise<string | null> {
    if (this.#isEnding()) throw unconfirmed();
    // Looking for a stored session again would show everybody a sign-in under way, and could undo the sign-out.
    if (this.#core.snapshot.phase === 'signed_out') return null;
    await this.#validation.request(signal);
    signal?.throwIfAborted();
    const { session, validated } = this.#core.member;
    if (session && validated) return session.accessToken;
    const { errorCode } = this.#core.snapshot;
    if (errorCode === 'cloud_unavailable') throw unconfirmed();
    return null;
  }
}

function unconfirmed(): CloudSupabaseError {
  return new CloudSupabaseError('unavailable', 'Session validation is unavailable.');
}
