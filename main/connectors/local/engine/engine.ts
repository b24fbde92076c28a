/*
 * Picks the login a connector call is sent with, runs the call and reports how it ended. `execute`
 * hands over to `#execute`, which takes the shared path when `sharedVersion` yields a version and
 * the own path otherwise. Both paths pass through the refused-login gate, unless the toolset needs
 * no login. Each path ends in an `Outcome`, which is reported before its result is returned or its
 * error thrown. Sessions and logins are keyed by scope and server, so a step that replaces or
 * removes a login also forgets the session opened with it.
 */
import { randomUUID } from 'node:crypto';
import { CapabilityFailure } from '../../../contracts/agents/failures.ts';
import type { PlainRecord } from '../../../contracts/values/records.ts';
import type { LocalConnectorSharedLoginClient } from '../../../repositories/local-connectors.ts';
import { systemClock, timestamp, type Clock } from '../../../support/clock.ts';
import { deadlineSignal, type DeadlineSignal } from '../../../support/deadline.ts';
import type { LocalConnectorCredential } from '../credentials/credential.ts';
import type { SafeStorageLocalConnectorCredentialStore } from '../credentials/store.ts';
import type { LocalConnectorSessions } from '../network/sessions.ts';
import type { LocalConnectorReporter } from '../reporter.ts';
import { accountPrefix, connectorKey, type CredentialScope } from '../scope.ts';
import type { LocalConnectorToolset } from '../toolset.ts';
import { PreparedCall } from './attempt.ts';
import type { LocalConnectorCall, LocalConnectorServer } from './call.ts';
import { callLogin, sharedAuthentication, type CallLogin } from './login.ts';
import { cancelled, type Outcome } from './outcomes.ts';
import { RefusedLogins } from './refused-logins.ts';
import { LocalConnectorSharedLogins } from './shared-logins.ts';
import { releaseFailure, SHARED_LOGIN_NOT_SET, SHARED_LOGIN_REJECTED } from './shared-outcomes.ts';

export interface LocalConnectorEngineOptions {
  readonly credentials: SafeStorageLocalConnectorCredentialStore;
  readonly sessions: LocalConnectorSessions;
  readonly reporter: Pick<LocalConnectorReporter, 'forgetAccount' | 'status' | 'toolCall'>;
  readonly sharedLogins: Pick<LocalConnectorSharedLoginClient, 'release'>;
  /**
   * Called after the service has rejected the shared login during a call, not when the
   * refused-login gate holds a call back.
   */
  readonly onSharedLoginRejected: (server: LocalConnectorServer) => void;
  readonly now?: Clock;
  readonly deadline?: DeadlineSignal;
}

/**
 * An undefined version selects the member's own login. A toolset without authentication yields
 * undefined even if the server carries a shared login, so no secret is fetched for it.
 */
function sharedVersion(
  { sharedLogin }: LocalConnectorServer,
  toolset: LocalConnectorToolset,
): string | undefined {
  return toolset.authentication.kind === 'none' ? undefined : sharedLogin?.version;
}

/** Runs the tools of connectors on this computer, under the member's own login or the organization's shared one. */
export class LocalConnectorEngine {
  readonly #options: Required<LocalConnectorEngineOptions>;
  readonly #sharedLogins: LocalConnectorSharedLogins;
  readonly #refusedLogins: RefusedLogins;

  constructor(options: LocalConnectorEngineOptions) {
    this.#options = { now: systemClock, deadline: deadlineSignal, ...options };
    this.#refusedLogins = new RefusedLogins(this.#options.now);
    // Runs for each fetch of a shared login. The member's stored credential is deleted after the
    // release has arrived, so a failed fetch leaves it in place.
    this.#sharedLogins = new LocalConnectorSharedLogins(async (scope, serverId, signal) => {
      const release = await options.sharedLogins.release(
        { organizationId: scope.organizationId, serverId },
        signal,
      );
      // A failed delete is swallowed because the shared login is already in hand and the call can
      // go on with it.
      await options.credentials.delete(scope, serverId).catch(() => undefined);
      this.#forgetSession(scope, serverId);
      return release;
    });
  }

  /** Returns an MCP tool result. Throws a `CapabilityFailure`, or the reason of the caller's abort. */
  async execute(call: LocalConnectorCall): Promise<PlainRecord> {
    // Checked before anything is sent: a tool that produces a file would otherwise run with
    // nowhere to put it. This failure is thrown without a report.
    if (call.tool.output && !call.saveFile) throw new CapabilityFailure('connector_execution_failed');
    // Taken before `#execute`, so the reported latency includes waiting for another call's login
    // trial and for the shared login to be fetched.
    const startedAt = this.#options.now();
    const outcome = await this.#execute(call);
    this.#report(call, outcome, startedAt);
    // A tool error that has a result is returned, not thrown; the test is for the key `result`,
    // not for success.
    if ('result' in outcome) return outcome.result;
    throw outcome.error;
  }

  async needsCredentials(
    scope: CredentialScope,
    server: LocalConnectorServer,
    toolset: LocalConnectorToolset,
  ): Promise<boolean> {
    // A shared version settles the question without reading the store. A toolset of kind `none`
    // gives false too, because `callLogin` returns a login for it even without a credential.
    return (
      sharedVersion(server, toolset) === undefined && (await this.#ownLogin(scope, server, toolset)) === null
    );
  }

  async saveCredentials(
    scope: CredentialScope,
    serverId: string,
    credential: LocalConnectorCredential,
  ): Promise<void> {
    // The store comes first: if `set` fails, the old session and the refusal count stay as they
    // were. After it succeeds, the session must go, or calls could continue on the one opened with
    // the old login.
    await this.#options.credentials.set(scope, serverId, credential);
    this.#forgetSession(scope, serverId);
    // The bare connector key is the one `#execute` uses for own logins, since it appends an empty
    // version. Clearing it lets the new login be tried at once, without the old one's refusals.
    this.#refusedLogins.forget(connectorKey(scope, serverId));
  }

  async forgetCredentials(scope: CredentialScope, serverId: string): Promise<void> {
    await this.#options.credentials.delete(scope, serverId);
    this.#forgetSession(scope, serverId);
  }

  /** Forgets the logins of connectors that are no longer permitted, and own ones where a shared login took over. */
  async retainCredentials(
    scope: CredentialScope,
    permittedIds: ReadonlySet<string>,
    sharedVersions: ReadonlyMap<string, string>,
  ): Promise<void> {
    for (const id of this.#sharedLogins.retain(scope, sharedVersions)) this.#forgetSession(scope, id);
    // With permitted connectors a and b, and a shared version for b, this leaves a alone, so a
    // credential stored for b is not retained.
    const own = new Set([...permittedIds].filter((id) => !sharedVersions.has(id)));
    const removed = await this.#options.credentials.retain(scope, own);
    for (const id of removed) this.#forgetSession(scope, id);
  }

  /** Drops all that memory holds of an account. Its stored credentials are the store's to purge. */
  forgetAccount(userId: string): void {
    this.#sharedLogins.purgeAccount(userId);
    this.#options.reporter.forgetAccount(userId);
    // `forget` gets the account's prefix here, and a full connector key in `#forgetSession`.
    this.#options.sessions.forget(accountPrefix(userId));
  }

  #session(scope: CredentialScope, serverId: string) {
    return this.#options.sessions.open(connectorKey(scope, serverId));
  }

  #forgetSession(scope: CredentialScope, serverId: string): void {
    this.#options.sessions.forget(connectorKey(scope, serverId));
  }

  async #execute(call: LocalConnectorCall): Promise<Outcome> {
    const { isUnattended = false, scope, server, signal, toolset } = call;
    const version = sharedVersion(server, toolset);
    const run = () => (version === undefined ? this.#executeOwn(call) : this.#executeShared(call, version));
    // Without a login there is nothing to be refused, so such calls skip the gate and never wait
    // for each other.
    if (toolset.authentication.kind === 'none') return run();
    // The shared version is part of the key, so a login the administrator replaces starts with a
    // fresh refusal count.
    const login = connectorKey(scope, server.id) + (version ?? '');
    try {
      const outcome = await this.#refusedLogins.use(login, { signal, isUnattended }, run);
      if (outcome) return outcome;
    } catch (error) {
      // An abort while waiting at the gate rejects with the caller's reason and becomes a reported
      // cancellation. Other errors leave `execute` without a report.
      if (signal.aborted) return cancelled(error);
      throw error;
    }
    // The gate returned nothing, so this call did not send the login. The member can't replace a
    // shared login and gets a result that points to the administrator; for an own login the error
    // asks for a new one.
    if (version !== undefined) return SHARED_LOGIN_REJECTED;
    const error = new CapabilityFailure('reauthentication_required');
    // The status is null because this call learned nothing new about the connector.
    return { terminalStatus: 'rejected', reasonCode: 'credentials_rejected', status: null, error };
  }

  async #ownLogin(
    scope: CredentialScope,
    { id }: LocalConnectorServer,
    { authentication }: LocalConnectorToolset,
  ): Promise<CallLogin | null> {
    // The store is not read when no login is needed.
    const credential = authentication.kind === 'none' ? null : await this.#options.credentials.get(scope, id);
    return callLogin(authentication, credential);
  }

  async #executeOwn(call: LocalConnectorCall): Promise<Outcome> {
    const { scope, server, toolset } = call;
    const login = await this.#ownLogin(scope, server, toolset);
    if (login)
      return new PreparedCall(call, this.#options.deadline).attempt(this.#session(scope, server.id), login);
    const error = new CapabilityFailure('authentication_required');
    // The terminal status `rejected` makes `#report` record the call as denied, with no request
    // sent.
    return { terminalStatus: 'rejected', reasonCode: 'credentials_missing', status: 'not_configured', error };
  }

  /** After a rejection the login is fetched anew, and tried only if the administrator has replaced it meanwhile. */
  async #executeShared(call: LocalConnectorCall, version: string): Promise<Outcome> {
    const { scope, server, toolset } = call;
    // Prepared before the login is fetched, because its signal also bounds the fetch.
    const prepared = new PreparedCall(call, this.#options.deadline);
    let rejected: string | undefined;
    // At most two attempts are made. If version 1 is rejected, it is dropped and fetched again:
    // version 1 once more ends the loop unsent, while version 2 gets one attempt, and a second
    // rejection ends the loop as well.
    for (;;) {
      let release;
      try {
        release = await this.#sharedLogins.get(scope, server.id, version, prepared.signal);
      } catch (error) {
        // The prepared signal can end the fetch for other reasons than the caller's abort, so the
        // caller's own signal decides whether this counts as cancelled.
        return call.signal.aborted ? cancelled(error) : releaseFailure(error, prepared.isPastDeadline);
      }
      const login = sharedAuthentication(toolset.authentication, release.secret);
      // Null means that the released secret is of another kind than the toolset asks for, which is
      // treated like a login that was never set.
      if (login === null) return SHARED_LOGIN_NOT_SET;
      if (release.version === rejected) break;
      const outcome = await prepared.attempt(this.#session(scope, server.id), login);
      if (outcome.status !== 'credentials_rejected') return outcome;
      if (rejected !== undefined) break;
      rejected = release.version;
      // `drop` returns false when another call has already dropped this version. The session is
      // then left alone, since that call may have opened a new one with the replacement login.
      if (this.#sharedLogins.drop(scope, server.id, rejected)) this.#forgetSession(scope, server.id);
    }
    this.#options.onSharedLoginRejected(server);
    return SHARED_LOGIN_REJECTED;
  }

  #report(
    call: LocalConnectorCall,
    { reasonCode, status, terminalStatus }: Outcome,
    startedAt: number,
  ): void {
    const { now, reporter } = this.#options;
    const { managedConfigurationRevision, projectId, scope, server } = call;
    // A null status means the call showed nothing about the connector, so the last reported status
    // stands.
    if (status !== null) void reporter.status(scope, server.id, server.activeRevision, status);
    const isDenied = terminalStatus === 'rejected';
    // Not awaited, so reporting does not delay the result. A `rejected` outcome becomes
    // `mcp.tool_call.denied`; others keep their name and count as allowed, such as
    // `mcp.tool_call.timeout`. Latency is held at zero or more in case the clock was set back
    // during the call.
    void reporter.toolCall(scope, {
      runtimeEventId: randomUUID(),
      eventType: `mcp.tool_call.${isDenied ? 'denied' : terminalStatus}`,
      mcpServerId: server.id,
      mcpToolId: call.tool.id,
      decision: isDenied ? 'denied' : 'allowed',
      terminalStatus,
      reasonCode,
      latencyMs: Math.max(0, Math.round(now() - startedAt)),
      managedConfigurationRevision,
      occurredAt: timestamp(now),
      ...(projectId !== undefined && { projectId }),
    });
  }
}
