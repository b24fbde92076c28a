/*
 * Each request to start, rotate or deactivate claims the one operation slot in #run, and #activate
 * then prepares a launch, starts or restarts the sidecar, confirms the connection and only at the
 * end publishes it as the running engine. Readers get that engine while the phase is 'ready' and
 * otherwise null, false or an error. The sidecar can break in at any time by reporting 'degraded',
 * which drops the connection. Stopping bypasses the slot: it aborts a lifecycle signal that is
 * joined to each operation, and that signal is never renewed.
 */
import path from 'node:path';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { HarnessRuntimeSnapshot } from '../../contracts/ipc/harness-runtime.ts';
import type { Listener } from '../../contracts/values/listeners.ts';
import { isWholeNumberWithin } from '../../contracts/values/records.ts';
import { basicAuthorization } from '../../support/bearer.ts';
import { deadlineSignal } from '../../support/deadline.ts';
import { anySignal } from '../../support/wait.ts';
import type { PythonRuntime } from '../artifacts/python.ts';
import { findPrivateRuntimeError } from '../private-files/errors.ts';
import { probeSidecarHealth } from '../process/health.ts';
import { MAX_RESTARTS } from '../process/launch-options.ts';
import type { SidecarConnection } from '../process/supervisor.ts';
import type { ActivationProgress, PreparedLaunch } from './activation.ts';
import {
  activationFailureReason,
  DesktopOpenCodeRuntimeError,
  normalizeActivationFailure,
} from './failures.ts';
import { localScopeKey } from './scope.ts';
import { EngineStatus } from './status.ts';
import type {
  ActivationContext,
  ActivationRequest,
  DesktopOpenCodeRuntimeOptions,
  GovernedActivation,
  GovernedEngineConfiguration,
  MainEngineConnection,
} from './types.ts';

const REACHABILITY_TIMEOUT_MS = 3_000;
const COMPOSITION_FAILURE_STOP_MS = 5_000;
const MAX_REASON_LENGTH = 96;
/**
 * Groups of lower-case letters and digits joined by single dots or hyphens: "sidecar-exited"
 * passes, while "a--b", "-a" and an empty string do not.
 */
const REASON_CODE = /^[a-z0-9]+(?:[.-][a-z0-9]+)*$/;

interface RunningEngine {
  readonly connection: SidecarConnection;
  readonly scopeKey: string;
  readonly organizationId: string | null;
  readonly launch: PreparedLaunch;
}

const ignore = () => undefined;

/** Turns activation requests into one running engine for one scope, and tells how that engine is. */
export class DesktopOpenCodeRuntime {
  readonly #options: DesktopOpenCodeRuntimeOptions;
  readonly #status: EngineStatus;
  /**
   * Aborted once, by stop(). An operation under way sees it through the signal #run joins, and
   * later ones are refused by #assertNotStopped.
   */
  readonly #lifecycle = new AbortController();
  readonly #unsubscribe: () => void;
  /**
   * One object for the whole lifetime: prepareLaunch receives this very object, and diagnostics
   * copies from it.
   */
  readonly #progress: ActivationProgress = { nativeTools: 'unverified', cliVersion: null, sdkVersion: null };
  #operation: Promise<void> | null = null;
  /** Whether the next launch is a restart, which spends the restart budget. */
  #launchAttempted = false;
  /** The launch whose configuration is on disk; it outlasts a crashed engine. */
  #prepared: PreparedLaunch | null = null;
  /**
   * Filled just before the phase turns 'ready', and emptied when the sidecar degrades or a stop or
   * new activation begins.
   */
  #running: RunningEngine | null = null;
  /**
   * Comes from the latest prepared launch and is not cleared when the engine stops. A launch
   * without a Python runtime sets it back to null.
   */
  #python: PythonRuntime | null = null;
  #generation = 0;

  /**
   * The checks come before the subscription, so a constructor that throws leaves no listener on
   * the sidecar.
   */
  constructor(options: DesktopOpenCodeRuntimeOptions) {
    const { maxRestarts, manifestsDirectory, artifactsDirectory, runtimeRootDirectory } = options;
    if (!isWholeNumberWithin(maxRestarts, 0, MAX_RESTARTS)) {
      throw new TypeError('OpenCode restart budget is invalid');
    }
    if (
      ![manifestsDirectory, artifactsDirectory, runtimeRootDirectory].every((one) => path.isAbsolute(one))
    ) {
      throw new TypeError('OpenCode runtime paths must be absolute');
    }
    // Resolving first catches detours: "/opt/.." is absolute and resolves to "/", which equals its
    // own root, so it is refused.
    if (path.resolve(runtimeRootDirectory) === path.parse(runtimeRootDirectory).root) {
      throw new TypeError('OpenCode runtime root cannot be a filesystem root');
    }
    this.#options = options;
    this.#status = new EngineStatus(options.now);
    this.#unsubscribe = options.sidecar.subscribe((state) => {
      if (state !== 'degraded') return;
      // Emptied before the transition, whose listeners must not find the dead connection. Outside
      // 'ready' and 'starting' the phase keeps the reason it already has.
      this.#running = null;
      if (this.#status.isAt('ready', 'starting')) this.#status.transition('degraded', 'sidecar-exited');
    });
  }

  get snapshot(): HarnessRuntimeSnapshot {
    return this.#status.snapshot;
  }

  /** Grows with each successful activation. Compare it before and after a wait to notice a rotation. */
  get generation(): number {
    return this.#generation;
  }

  get diagnostics() {
    // The spread copies the progress of this moment, so a result already handed out does not
    // change while an activation moves on.
    return Object.freeze({
      sidecarGeneration: this.#options.sidecar.generation,
      generation: this.#generation,
      ...this.#progress,
    });
  }

  get connectionOrigin(): string | null {
    const running = this.#ready;
    return running && new URL(running.connection.endpoint).origin;
  }

  /** Calls the listener at once, then inside every change: call back into the runtime only in a later turn. */
  subscribeStatus(listener: Listener<HarnessRuntimeSnapshot>): () => void {
    return this.#status.subscribe(listener);
  }

  isReadyForScope(scope: LocalDataScope | null): boolean {
    // Without a ready engine the right side is undefined and equals no key. A null scope has the
    // key 'signed-out', so it matches only an engine started for nobody. Ids that are no UUIDs
    // throw.
    return localScopeKey(scope) === this.#ready?.scopeKey;
  }

  getMainConnection(): MainEngineConnection {
    const running = this.#ready;
    // An engine started for a signed-out user has no organization and is refused like a missing
    // one. A local engine started for an organization passes.
    if (!running?.organizationId) throw new DesktopOpenCodeRuntimeError('sidecar-startup-failed');
    const { connection, launch, organizationId } = running;
    return Object.freeze({
      schemaVersion: 1,
      generation: this.#generation,
      organizationId,
      endpoint: connection.endpoint,
      authorizationHeader: basicAuthorization(connection.username, connection.password),
      cliVersion: connection.version,
      sdkVersion: launch.sdkVersion,
      oauthProviders: launch.oauthProviders,
    });
  }

  governedConfiguration(): GovernedEngineConfiguration | null {
    const running = this.#ready;
    // Answers null where getMainConnection throws, and also when the launch carries no
    // configuration.
    if (!running?.organizationId || !running.launch.config) return null;
    const { config, pythonEnvironment, toolEnvironment } = running.launch;
    const { organizationId } = running;
    return Object.freeze({
      generation: this.#generation,
      organizationId,
      config,
      pythonEnvironment,
      toolEnvironment,
    });
  }

  async modelCatalogRevision(): Promise<string | null> {
    return (await this.#options.modelCatalog.snapshot())?.revision ?? null;
  }

  /** Starts an engine that denies every tool and model, so that chats can be read. Needs no cloud. */
  async startLocal(scope: LocalDataScope | null, signal: AbortSignal): Promise<void> {
    // Asked again after each wait, since another caller may have taken the slot first. From the
    // last check to #run nothing is awaited, so the slot stays free. How the earlier operation
    // ended does not matter here.
    while (this.#operation) await this.#operation.catch(ignore);
    signal.throwIfAborted();
    this.#assertNotStopped();
    if (this.isReadyForScope(scope)) return;
    // Degraded after a launch attempt means recovery: the flag stays true and #activate calls
    // restart. Moving a ready engine to another scope gives false, and so a plain start.
    const recovering = this.#status.isAt('degraded') && this.#launchAttempted;
    await this.#run(signal, async (until) => {
      // After a crash #running is already null while the sidecar may not be 'stopped', so both are
      // asked before a new launch.
      if (this.#running || this.#options.sidecar.state !== 'stopped') {
        const change = this.#running ? 'local-scope-change' : 'local-runtime-recovery';
        await this.#stopEngine(until, recovering ? 'failure-restart' : change);
      }
      this.#launchAttempted = recovering;
      await this.#activate({ mode: 'local', scope }, until);
    });
  }

  async activate(
    configuration: GovernedActivation,
    context: ActivationContext,
    signal: AbortSignal,
  ): Promise<void> {
    this.#assertNotStopped();
    // A ready engine has to be rotated instead. The launch flag is left alone, so activating again
    // after a failed launch counts as a restart.
    if (this.#status.isAt('ready')) throw new DesktopOpenCodeRuntimeError('already-active');
    await this.#run(signal, (until) => this.#activate(governedRequest(configuration, context), until));
  }

  /** Replaces whatever runs. It is no recovery from a crash and leaves the restart budget alone. */
  async rotate(
    configuration: GovernedActivation,
    context: ActivationContext,
    signal: AbortSignal,
  ): Promise<void> {
    this.#assertNotStopped();
    await this.#run(signal, async (until) => {
      // If this stop rejects, the new configuration is not activated, because the error leaves the
      // operation here.
      await this.#stopEngine(until, 'configuration-rotation');
      this.#launchAttempted = false;
      await this.#activate(governedRequest(configuration, context), until);
    });
  }

  async deactivate(signal: AbortSignal): Promise<void> {
    if (this.#status.isAt('stopped')) return;
    await this.#run(signal, async (until) => {
      await this.#stopEngine(until, 'scope-deactivated');
      this.#launchAttempted = false;
      this.#status.transition('unconfigured');
    });
  }

  /** For a failure before any activation began. Does not wait for a running operation: call it between two. */
  async reportCompositionFailure(reasonCode: string): Promise<void> {
    if (reasonCode.length > MAX_REASON_LENGTH || !REASON_CODE.test(reasonCode)) {
      throw new TypeError('Harness composition failure reason is invalid');
    }
    if (this.#status.isAt('stopped', 'stopping')) return;
    if (this.#status.isAt('ready')) {
      // The local engine keeps running so that chats stay readable, but the added reason turns its
      // execution phase from 'starting' to 'unavailable'. A governed engine is left as it is.
      if (this.#status.localOnly) this.#status.transition('ready', reasonCode);
      return;
    }
    // A stop that fails or overruns its five seconds must not keep the reason from being reported
    // below.
    await this.#stopEngine(deadlineSignal(COMPOSITION_FAILURE_STOP_MS), 'composition-failure').catch(ignore);
    this.#launchAttempted = false;
    this.#status.transition('degraded', reasonCode);
  }

  async isReachable(signal: AbortSignal): Promise<boolean> {
    signal.throwIfAborted();
    // Held from before the wait, so that the last line can tell whether the engine changed during
    // the probe.
    const connection = this.#running?.connection;
    if (!connection) return false;
    const until = deadlineSignal(REACHABILITY_TIMEOUT_MS, [signal, this.#lifecycle.signal]);
    const answered = await probeSidecarHealth(connection.endpoint, connection, until).then(
      () => true,
      () => false,
    );
    // An abort by the caller surfaces as its own reason instead of passing for an unreachable
    // engine. A plain timeout goes on to the return.
    signal.throwIfAborted();
    // A failed probe says nothing of an engine that has replaced the probed one.
    return answered || this.#running?.connection !== connection;
  }

  async preparePython(signal: AbortSignal): Promise<void> {
    const { pythonBase } = this.#options;
    // Set only once a launch with a Python runtime has been prepared, so this fails before the
    // first activation.
    if (!this.#python) throw new Error("The app's Python base is unavailable.");
    await pythonBase.ready(this.#python, signal);
  }

  async startComputerUse(signal: AbortSignal): Promise<unknown> {
    const { computerUse } = this.#options;
    if (!computerUse || !this.#status.isAt('ready')) throw new Error('Computer use is unavailable.');
    return computerUse.start(signal);
  }

  get offersComputerUse(): boolean {
    return this.#options.computerUse !== undefined;
  }

  computerUseAccess(): string {
    return this.#options.computerUse?.access() ?? 'unknown';
  }

  /** The final stop: nothing starts afterwards. */
  async stop(signal: AbortSignal): Promise<void> {
    // Begun before the engine's stop and awaited after it, so the two wind down side by side.
    const pythonStopped = this.#options.pythonBase.stop().catch(ignore);
    try {
      if (this.#status.isAt('stopped')) return;
      // The abort cancels an activation under way. Once the phase is 'stopping', the 'degraded'
      // which that activation reports on its way out is ignored.
      this.#lifecycle.abort(new DesktopOpenCodeRuntimeError('stopped'));
      this.#status.transition('stopping');
      await this.#stopEngine(signal, 'shutdown');
    } finally {
      // Runs also when the engine's stop rejects, and that rejection still reaches the caller. On
      // a second call the transition changes nothing.
      this.#unsubscribe();
      this.#status.transition('stopped');
      await pythonStopped;
    }
  }

  get #ready(): RunningEngine | null {
    // During a shutdown the phase turns 'stopping' while #running is still filled, and the
    // listeners called at that moment already get null here.
    return this.#status.isAt('ready') ? this.#running : null;
  }

  #assertNotStopped(): void {
    if (this.#lifecycle.signal.aborted) throw new DesktopOpenCodeRuntimeError('stopped');
  }

  #run(signal: AbortSignal, operation: (signal: AbortSignal) => Promise<void>): Promise<void> {
    if (this.#operation) throw new DesktopOpenCodeRuntimeError('already-active');
    // The operation runs up to its first await before the slot is filled, so a listener calling
    // back within that stretch would find the slot free. The stored promise includes the clearing,
    // so whoever awaits it resumes with the slot empty.
    this.#operation = operation(anySignal(signal, this.#lifecycle.signal)).finally(() => {
      this.#operation = null;
    });
    return this.#operation;
  }

  async #activate(request: ActivationRequest, signal: AbortSignal): Promise<void> {
    const { sidecar } = this.#options;
    this.#progress.nativeTools = 'unverified';
    this.#running = null;
    this.#status.transition('starting');
    try {
      const scopeKey = localScopeKey(request.scope);
      // Verification, the compiler and the policy are not needed before the first engine starts.
      const { prepareLaunch } = await import('./activation.ts');
      const launch = await prepareLaunch(this.#options, request, this.#progress, signal);
      // Kept before the sidecar starts, so that a failed start still finds the configuration to
      // scrub.
      this.#prepared = launch;
      this.#python = launch.options.pythonRuntime ?? null;
      const isRestart = this.#launchAttempted;
      // Set before the wait: a start that fails has been an attempt too, and the next launch is
      // then a restart.
      this.#launchAttempted = true;
      const connection = await (isRestart
        ? sidecar.restart(launch.options, signal)
        : sidecar.start(launch.options, signal));
      this.#progress.cliVersion = connection.version;
      await launch.confirm(connection);
      signal.throwIfAborted();
      // The sidecar may have exited or been replaced while the launch was being confirmed, and
      // such a connection must not be published.
      if (sidecar.connection !== connection) throw new DesktopOpenCodeRuntimeError('sidecar-startup-failed');
      // Connection, localOnly and generation are all set before the transition, which derives the
      // execution phase from localOnly and calls the listeners at once.
      this.#running = { connection, scopeKey, organizationId: request.scope?.organizationId ?? null, launch };
      this.#status.localOnly = request.mode === 'local';
      this.#generation += 1;
      this.#status.transition('ready');
    } catch (error) {
      this.#running = null;
      // Cleanup does not depend on the caller's signal, which may be the very thing that aborted.
      // Its own failures are ignored so that the first error is the one thrown.
      if (sidecar.state !== 'stopped')
        await sidecar.stop(AbortSignal.abort(), 'activation-failed').catch(ignore);
      await this.#scrub();
      throw this.#failActivation(error, signal);
    }
  }

  #failActivation(error: unknown, signal: AbortSignal): unknown {
    // Comes first, whatever the error looks like: a cancelled start is not reported as a failure,
    // and the caller gets the reason of the abort.
    if (signal.aborted) {
      this.#status.transition('degraded', 'startup-cancelled');
      return signal.reason;
    }
    // A check still marked as going on was cut short by this error. One that never began stays
    // 'unverified'.
    if (this.#progress.nativeTools === 'checking') this.#progress.nativeTools = 'failed';
    const reason = findPrivateRuntimeError(error)?.reason;
    if (reason) this.#options.onPrivateRuntimeDiagnostic({ code: 'private-runtime-invalid', reason });
    this.#options.onActivationFailure(error);
    const failure = normalizeActivationFailure(error);
    this.#status.transition('degraded', activationFailureReason(failure));
    return failure;
  }

  async #stopEngine(signal: AbortSignal, reason: string): Promise<void> {
    this.#running = null;
    // Keeps 'ready' from standing without an engine. Other phases stay, so a degraded engine
    // remains degraded while it is cleared away.
    if (this.#status.isAt('ready')) this.#status.transition('starting');
    try {
      await this.#options.sidecar.stop(signal, reason);
    } finally {
      // Computer use and the configuration on disk are dealt with even if the sidecar's stop
      // rejects, and the rejection still goes to the caller.
      await this.#options.computerUse?.stop().catch(ignore);
      await this.#scrub();
    }
  }

  /** The configuration holds bearer tokens. What a failed scrub leaves, the next preparation repairs. */
  async #scrub(): Promise<void> {
    // Taken out of the field before the wait, so two overlapping stops do not scrub the same
    // launch twice.
    const prepared = this.#prepared;
    this.#prepared = null;
    await prepared?.scrub().catch(ignore);
  }
}

function governedRequest(configuration: GovernedActivation, context: ActivationContext): ActivationRequest {
  // The scope is taken from the configuration itself, so the engine runs for the same organization
  // and user that it was governed for.
  const { organizationId, userId } = configuration.effectiveConfiguration;
  return { mode: 'governed', scope: { accountId: userId, organizationId }, configuration, context };
}
