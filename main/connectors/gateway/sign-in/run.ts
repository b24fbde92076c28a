/*
 * Brings one connector from its catalogue entry to a personal connection that works, asking the
 * member to sign in through the browser where that can help. A readiness check judges the entry
 * read last, with a live probe where needed. The prompt loop races the member's answer against a
 * poll that rereads the entry, and opens the authorization page on request. An attempt remembers
 * how the connection looked beforehand, so that the old one is not taken for the result. The
 * signal and scope are checked again after waits, because either may have changed meanwhile.
 */
import { CapabilityFailure } from '../../../contracts/agents/failures.ts';
import type { LocalDataScope } from '../../../contracts/cloud/local-data.ts';
import type { RecordDiagnostic } from '../../../contracts/diagnostics/events.ts';
import type { IntegrationCatalogEntry } from '../../../governance/catalogue.ts';
import { systemClock, type Clock } from '../../../support/clock.ts';
import { operationFailure } from '../../../support/operation-failure.ts';
import { emitOperationDiagnostic } from '../../../support/request-diagnostics.ts';
import { anySignal, sleep } from '../../../support/wait.ts';
import {
  connectorExecutionFailure,
  failedWith,
  requiresAuthentication,
  type ConnectorFailureCode,
} from '../failures.ts';

const OAUTH = 'oauth_authorization_code_pkce';
const POLL_INTERVAL_MS = 2000;

/** No sign-in cures these. */
const FINAL_CODES: readonly ConnectorFailureCode[] = [
  'credential_configuration_failed',
  'connection_ambiguous',
  'organization_access_denied',
  'connector_policy_denied',
  'connector_tool_policy_denied',
  'connector_tool_disabled',
  'catalog_connection_unavailable',
  'connector_configuration_failed',
  'invalid_capability',
  'tool_not_permitted',
];

export type SignInEntry = Pick<
  IntegrationCatalogEntry,
  'id' | 'name' | 'faviconUrl' | 'authenticationStrategies' | 'oauthClients' | 'gatewayRouteId' | 'connection'
>;

interface BrowserHandOff {
  readonly expiresAt: string;
  /**
   * May be called more than once, as long as the page has not expired.
   */
  openBrowser(): Promise<void>;
}

export interface SignInPorts {
  /** Throws when the account and organization are no longer the active ones. */
  readonly assertScope: (scope: LocalDataScope) => void;
  readonly read: (scope: LocalDataScope, connectorId: string, signal: AbortSignal) => Promise<SignInEntry>;
  readonly start: (scope: LocalDataScope, entry: SignInEntry, signal: AbortSignal) => Promise<BrowserHandOff>;
  /** Rejects with the gateway's failure unless the connection works. */
  readonly probe: (scope: LocalDataScope, entry: SignInEntry, signal: AbortSignal) => Promise<void>;
  readonly now?: Clock;
  /**
   * The wait before each poll; two seconds when it is left out.
   */
  readonly delay?: (signal: AbortSignal) => Promise<void>;
  readonly onDiagnostic?: RecordDiagnostic;
}

export interface SignInPrompt {
  readonly name: string;
  readonly reason: 'connection_required' | 'reauthentication_required';
  readonly faviconUrl: string | null;
  /** A sign-in is under way in the browser. */
  readonly waiting: boolean;
  /** The last check found no connection, or the browser could not be opened. */
  readonly retry: boolean;
  readonly browserRequestedAt?: number;
  /** Aborts when the prompt is withdrawn. */
  readonly signal: AbortSignal;
}

export type AskToSignIn = (prompt: SignInPrompt) => Promise<'authenticate' | 'check' | 'cancel'>;

interface Attempt {
  /** The connection as it was before; while it still looks the same, the attempt has not arrived. */
  readonly before: SignInEntry['connection'];
  /**
   * Once set, an unchanged id and revision no longer mean that the attempt is still on its way.
   */
  authorizingSeen: boolean;
}

const isPersonal = ({ connection }: SignInEntry) =>
  connection.status === 'connected' && connection.ownerMode === 'user_connection';

export function usesBrowserSignIn({ authenticationStrategies, connection }: SignInEntry): boolean {
  // A connection that works by another strategy is left alone, even if the connector also offers
  // OAuth.
  const connectedOtherwise = connection.status === 'connected' && connection.authenticationStrategy !== OAUTH;
  return authenticationStrategies.includes(OAUTH) && !connectedOtherwise;
}

/** One connector's way from the first look at its connection to a connection that works. */
export class SignInRun {
  readonly #ports: SignInPorts;
  readonly #scope: LocalDataScope;
  /** A caller that joins later may raise it. */
  readonly #intent: { readonly force: boolean };
  readonly #signal: AbortSignal;
  #entry: SignInEntry;
  #reason: SignInPrompt['reason'];
  #attempt: Attempt | undefined;
  #handOff: BrowserHandOff | undefined;

  constructor(
    ports: SignInPorts,
    run: {
      scope: LocalDataScope;
      entry: SignInEntry;
      intent: { readonly force: boolean };
      signal: AbortSignal;
    },
  ) {
    const { entry, intent } = run;
    const { status } = entry.connection;
    this.#ports = ports;
    this.#scope = run.scope;
    this.#intent = intent;
    this.#signal = run.signal;
    this.#entry = entry;
    // In each of these cases a connection existed or was tried before, so the prompt speaks of
    // signing in again.
    const again = intent.force || isPersonal(entry) || status === 'error';
    this.#reason = again ? 'reauthentication_required' : 'connection_required';
    // A sign-in already under way counts as an attempt, but its page is unknown here, so the first
    // "authenticate" starts a new authorization.
    if (status === 'authorizing') this.#attempt = { before: entry.connection, authorizingSeen: true };
  }

  get entry(): SignInEntry {
    return this.#entry;
  }

  /** Judges the entry that was read last. */
  async isReady(signal = this.#signal): Promise<boolean> {
    const attempt = this.#attempt;
    const { status, personalConnectionId, personalConnectionRevision } = this.#entry.connection;
    if (attempt) {
      if (status === 'authorizing') {
        attempt.authorizingSeen = true;
        return false;
      }
      // Say the connection was at revision 4 before. Reading 4 again means nothing has arrived
      // yet, unless "authorizing" was seen in between; reading 5 means the attempt is over.
      const unchanged =
        personalConnectionId === attempt.before.personalConnectionId &&
        personalConnectionRevision === attempt.before.personalConnectionRevision;
      if (unchanged && !attempt.authorizingSeen) return false;
      // The attempt has ended without a personal connection, so the run fails instead of polling
      // on.
      if (!isPersonal(this.#entry)) throw new CapabilityFailure('connector_verification_failed');
    }
    if (!isPersonal(this.#entry)) return false;
    // With force, a connected entry counts only after an attempt, and then without a probe.
    if (this.#intent.force) return attempt !== undefined;
    try {
      await this.#ports.probe(this.#scope, this.#entry, signal);
    } catch (error) {
      await this.#assertCurable(error, signal);
      return false;
    }
    this.#assertCurrent(signal);
    // Force is looked at again because a caller may have joined during the probe; the old
    // connection's success then no longer counts.
    return !this.#intent.force || attempt !== undefined;
  }

  /** Prompts until the connection is ready. Rejects when the member cancels. */
  async prompt(ask: AskToSignIn): Promise<void> {
    let state: Pick<SignInPrompt, 'waiting' | 'retry' | 'browserRequestedAt'> = {
      waiting: this.#isAuthorizing(),
      retry: false,
    };
    for (;;) {
      this.#assertCurrent();
      // Whichever side wins the race, aborting the cycle withdraws this prompt and stops its poll.
      const cycle = new AbortController();
      const signal = anySignal(this.#signal, cycle.signal);
      const { name, faviconUrl } = this.#entry;
      const answer = await Promise.race([
        ask({ name, reason: this.#reason, faviconUrl, ...state, signal }),
        this.#poll(signal),
      ]).finally(() => cycle.abort());
      this.#assertCurrent();
      if (answer === 'cancel') throw new CapabilityFailure('authentication_cancelled');
      // The entry is read again after a click too, since the connection may have arrived just
      // before it; no needless page is opened then.
      if (answer === 'ready' || (await this.#isReadyNow(this.#signal))) return;
      if (answer === 'check') {
        // Spreading the old state keeps the time at which the browser was last requested.
        state = { ...state, waiting: this.#isAuthorizing(), retry: true };
      } else {
        const browserRequestedAt = this.#now();
        const opened = await this.#openBrowser();
        // If the first start fails, waiting is false and retry true. If only opening the browser
        // fails, both are true, because the attempt exists.
        state = { waiting: this.#attempt !== undefined, retry: !opened, browserRequestedAt };
      }
    }
  }

  async #poll(signal: AbortSignal): Promise<'ready'> {
    const { delay = () => sleep(POLL_INTERVAL_MS, signal) } = this.#ports;
    // Waits first, because the entry has only just been judged.
    do await delay(signal);
    while (!(await this.#isReadyNow(signal)));
    return 'ready';
  }

  async #isReadyNow(signal: AbortSignal): Promise<boolean> {
    await this.#read(signal);
    return this.isReady(signal);
  }

  async #read(signal: AbortSignal): Promise<void> {
    const entry = await this.#ports.read(this.#scope, this.#entry.id, signal);
    this.#assertCurrent(signal);
    // Stored only after the check, so an entry read for a scope that is no longer active does not
    // replace the current one.
    this.#entry = entry;
  }

  /** A page that was opened elsewhere, or has expired, cannot be opened again: that takes a new authorization. */
  async #openBrowser(): Promise<boolean> {
    try {
      if (!this.#handOff || Date.parse(this.#handOff.expiresAt) <= this.#now()) {
        // Taken before the start, but kept as an attempt only once it succeeds; a failed start
        // leaves an earlier attempt in place.
        const before = this.#entry.connection;
        this.#handOff = await this.#ports.start(this.#scope, this.#entry, this.#signal);
        this.#attempt = { before, authorizingSeen: false };
      }
      this.#assertCurrent();
      await this.#handOff.openBrowser();
      return true;
    } catch (error) {
      // A cancelled run or a changed scope throws here, so it is not recorded as a failed start.
      this.#assertCurrent();
      this.#record('start.failed', 'oauth-start', error);
      // A failure with a code ends the run; any other error leads to another prompt.
      if (error instanceof CapabilityFailure) throw error;
      return false;
    }
  }

  /** Throws unless a sign-in may cure the failure of a probe. */
  async #assertCurable(error: unknown, signal: AbortSignal): Promise<void> {
    this.#assertCurrent(signal);
    this.#record(
      'verification.failed',
      this.#attempt ? 'post-oauth-verification' : 'live-verification',
      error,
    );
    const needsSignIn = requiresAuthentication(error);
    if (failedWith(error, FINAL_CODES) || (error instanceof CapabilityFailure && !needsSignIn)) {
      throw connectorExecutionFailure(error);
    }
    // A sign-in has already been tried, so asking for the same thing again would only go round in
    // circles.
    if (this.#attempt) throw new CapabilityFailure('connector_verification_failed');
    if (needsSignIn) {
      this.#reason = 'reauthentication_required';
      return;
    }
    // The failure does not say whether a sign-in helps, so the catalogue decides. If it now reads
    // "error" or "available", the connection is gone and the member is asked; if it still reads
    // "connected", as in a network outage, the call fails.
    await this.#read(signal);
    const { connection, authenticationStrategies } = this.#entry;
    const isGone = connection.status === 'error' || connection.status === 'available';
    if (!isGone || !authenticationStrategies.includes(OAUTH)) throw connectorExecutionFailure(error);
  }

  #isAuthorizing(): boolean {
    return this.#entry.connection.status === 'authorizing';
  }

  #assertCurrent(signal = this.#signal): void {
    signal.throwIfAborted();
    this.#ports.assertScope(this.#scope);
  }

  #now(): number {
    return (this.#ports.now ?? systemClock)();
  }

  #record(code: string, stage: string, error: unknown): void {
    emitOperationDiagnostic(this.#ports.onDiagnostic, {
      level: 'error',
      component: 'connector-auth',
      code,
      attributes: { stage, ...operationFailure(error) },
    });
  }
}
