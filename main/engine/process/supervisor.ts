/*
 * Takes an engine from launch to a checked connection and back down again. A start validates the
 * options, verifies the configuration, picks a port and spawns the process, then waits for
 * readiness, port, health and version before it publishes the connection; a stop asks politely and
 * then kills. State, current launch and connection are shared by these paths, and other calls can
 * come in during an await, so late work compares its generation before it changes them. The lease
 * is revoked when the launch fails and released when the process has ended or its cleanup is over.
 */
import { safeErrorDetails } from '../../contracts/diagnostics/error-details.ts';
import type { DiagnosticAttributes } from '../../contracts/diagnostics/events.ts';
import { ListenerSet, type Listener } from '../../contracts/values/listeners.ts';
import { createSecret } from '../../support/bearer.ts';
import type { ProcessExit } from '../../support/child-process.ts';
import { deadlineSignal, type Scheduler } from '../../support/deadline.ts';
import { anySignal, raceSignal } from '../../support/wait.ts';
import type { OpenCodeIsolationLease } from '../isolation/types.ts';
import { verifyMaterializedOpenCodeConfiguration } from '../private-files/configuration.ts';
import { engineArguments } from './command-line.ts';
import { buildSidecarEnvironment, type SidecarCredentials } from './environment.ts';
import { SidecarRestartBudgetError, SidecarStartupError } from './errors.ts';
import { probeSidecarHealth } from './health.ts';
import { validateLaunchOptions, type SidecarLaunchOptions } from './launch-options.ts';
import type { SidecarLauncher, SidecarProcess } from './launcher.ts';
import { discardOutput, readReadiness } from './output.ts';
import { allocateLoopbackPort } from './port.ts';

const SIDECAR_STARTUP_DEADLINE_MS = 90_000;
const SIDECAR_GRACEFUL_STOP_DEADLINE_MS = 10_000;
const SIDECAR_FORCED_STOP_DEADLINE_MS = 10_000;
const USERNAME = 'ostrel';

/**
 * Keyed by the stage that #launch has reached, so a new stage there needs its message here.
 */
const FAILURE_BEFORE_LAUNCH = {
  'configuration-verification': 'Governed OpenCode configuration is not launchable',
  'port-allocation': 'OpenCode sidecar could not allocate a loopback port',
  'process-launch': 'OpenCode sidecar process could not be launched',
} as const;

type SidecarState = 'stopped' | 'starting' | 'ready' | 'stopping' | 'degraded';

export interface SidecarConnection extends SidecarCredentials {
  readonly endpoint: string;
  readonly version: string;
}

export interface SidecarEvent {
  readonly event:
    | 'spawned'
    | 'ready'
    | 'startup-failed'
    | 'exited'
    | 'stop-requested'
    | 'stopped'
    | 'stop-abandoned'
    | 'output-discarded';
  readonly state: SidecarState;
  readonly detail: DiagnosticAttributes;
}

interface SupervisorOptions {
  readonly launcher: SidecarLauncher;
  readonly record: (event: SidecarEvent) => void;
  readonly scheduler?: Scheduler;
}

interface Launch {
  readonly process: SidecarProcess;
  readonly lease: OpenCodeIsolationLease;
  readonly generation: number;
  readonly port: number;
  /** Its start failed and it was told to end. */
  cleanedUp: boolean;
}

const ignore = () => undefined;

/** Starts, watches and stops the engine, one process at a time. */
export class OpenCodeSidecarSupervisor {
  readonly #options: SupervisorOptions;
  readonly #listeners = new ListenerSet<SidecarState>();
  /** Processes that outlived a kill; the shutdown tries them once more. */
  readonly #abandoned = new Set<SidecarProcess>();
  #state: SidecarState = 'stopped';
  #current: Launch | null = null;
  #connection: SidecarConnection | null = null;
  #restartCount = 0;
  /** Grows with each start and stop, so that the late callbacks of an earlier one change nothing. */
  #generation = 0;

  constructor(options: SupervisorOptions) {
    this.#options = options;
  }

  /**
   * A start adds one, and a restart of a running engine adds two, for its stop and its start: 1
   * after the first start, 3 after such a restart.
   */
  get generation(): number {
    return this.#generation;
  }

  get state(): SidecarState {
    return this.#state;
  }

  get connection(): SidecarConnection | null {
    return this.#connection;
  }

  /**
   * The listener hears the present state before subscribe returns, and after that only changes.
   */
  subscribe(listener: Listener<SidecarState>): () => void {
    const unsubscribe = this.#listeners.add(listener);
    listener(this.#state);
    return unsubscribe;
  }

  async start(options: SidecarLaunchOptions, signal: AbortSignal): Promise<SidecarConnection> {
    // No await precedes the change to starting, so of two simultaneous starts the second is
    // refused. A refusal leaves state and generation alone, but revokes the lease that came with
    // it.
    try {
      if (this.#state !== 'stopped' && this.#state !== 'degraded') {
        throw new SidecarStartupError(`Cannot start sidecar while it is ${this.#state}`);
      }
      validateLaunchOptions(options);
      signal.throwIfAborted();
    } catch (error) {
      options.isolationLease.revoke();
      throw error;
    }
    this.#generation += 1;
    this.#connection = null;
    this.#setState('starting');
    const credentials = { username: USERNAME, password: createSecret() };
    const launch = await this.#launch(options, credentials, signal);
    return this.#connect(launch, credentials, options.expectedVersion, signal);
  }

  /** The budget is for the life of the application and is never renewed. */
  async restart(options: SidecarLaunchOptions, signal: AbortSignal): Promise<SidecarConnection> {
    try {
      // Checked before the stop, so an exhausted budget does not take down a running engine. With
      // maxRestarts at 1, the first restart finds a count of 0 and passes; the second finds 1 and
      // fails.
      if (this.#restartCount >= options.maxRestarts) throw new SidecarRestartBudgetError();
      // Counted before the attempt, so a restart that fails is spent as well.
      this.#restartCount += 1;
      if (this.#current) await this.stop(signal, 'failure-restart');
    } catch (error) {
      options.isolationLease.revoke();
      throw error;
    }
    return this.start(options, signal);
  }

  /** The signal shortens only the polite stage: a cancelled caller cannot leave a process running. */
  async stop(signal: AbortSignal, reason: string): Promise<void> {
    const launch = this.#current;
    // Raised before the process is told to end, so that its exit is not taken for a crash and a
    // start in progress cannot publish a connection.
    this.#generation += 1;
    this.#connection = null;
    try {
      if (launch) await this.#stopProcess(launch, signal, reason);
      else this.#setState('stopped');
    } finally {
      // Runs even when the stop itself failed, since older processes may still be left.
      if (reason === 'shutdown') await this.#reapAbandoned();
    }
  }

  async #launch(
    options: SidecarLaunchOptions,
    credentials: SidecarCredentials,
    signal: AbortSignal,
  ): Promise<Launch> {
    const generation = this.#generation;
    const { executablePath, workingDirectory, isolationLease: lease } = options;
    let stage: keyof typeof FAILURE_BEFORE_LAUNCH = 'configuration-verification';
    try {
      await verifyMaterializedOpenCodeConfiguration(options.configuration, signal);
      stage = 'port-allocation';
      const port = await allocateLoopbackPort();
      // The port search takes no signal, so a cancellation during it shows up here, while the
      // lease is still unused.
      signal.throwIfAborted();
      stage = 'process-launch';
      const environment = buildSidecarEnvironment(options, credentials);
      // The environment is part of what the lease binds, so it has to be complete before this
      // call.
      const bound = lease.consume({
        executablePath,
        workingDirectory,
        arguments: engineArguments(port),
        environment,
      });
      const process = await this.#options.launcher.launch(bound);
      const launch = { process, lease, generation, port, cleanedUp: false };
      // If a stop came during the launch, the process does not become the current one. #connect
      // finds that out at its generation check at the latest and kills it.
      if (generation === this.#generation) this.#current = launch;
      this.#record('spawned', {
        generation,
        pid: process.child.pid ?? null,
        restartCount: this.#restartCount,
      });
      // Attached before the launch is returned, so that an early exit reaches #observeExit before
      // #connect reacts to it.
      void process.exited.then((exit) => this.#observeExit(launch, exit));
      return launch;
    } catch (error) {
      lease.revoke();
      this.#degrade(generation);
      this.#record('startup-failed', {
        generation,
        stage,
        cancelled: signal.aborted,
        ...safeErrorDetails(error),
      });
      // A caller that cancelled gets its own reason back in the first two stages; from the process
      // launch on, the launch error is reported.
      if (stage !== 'process-launch') signal.throwIfAborted();
      throw new SidecarStartupError(FAILURE_BEFORE_LAUNCH[stage], { cause: error });
    }
  }

  async #connect(
    launch: Launch,
    credentials: SidecarCredentials,
    expectedVersion: string,
    signal: AbortSignal,
  ): Promise<SidecarConnection> {
    const { process, generation } = launch;
    // Starts after the spawn, so verification and port search do not count towards the 90 seconds.
    const deadline = this.#deadline(SIDECAR_STARTUP_DEADLINE_MS);
    const until = anySignal(signal, deadline);
    let stage = 'readiness-announcement';
    try {
      discardOutput(process.child.stderr, (chunk) => this.#record('output-discarded', chunk));
      const announced = readReadiness(process.child.stdout, () => this.#record('output-discarded', {}));
      // Promise.race handles this rejection, so an exit long after readiness raises no unhandled
      // rejection.
      const exitedEarly = process.exited.then((exit) => {
        throw new SidecarStartupError(`OpenCode sidecar exited before readiness (${describeExit(exit)})`);
      });
      const endpoint = await raceSignal(Promise.race([announced, exitedEarly]), until);
      stage = 'readiness-port-validation';
      if (Number(new URL(endpoint).port) !== launch.port) {
        throw new SidecarStartupError('OpenCode sidecar announced an unexpected port');
      }
      stage = 'health-probe';
      const version = await probeSidecarHealth(endpoint, credentials, until);
      stage = 'version-validation';
      if (version !== expectedVersion)
        throw new SidecarStartupError('OpenCode sidecar compatibility check failed');
      stage = 'generation-validation';
      // A stop during the health probe changes the generation, and an exit clears the current
      // launch; in both cases no connection may appear.
      if (generation !== this.#generation || launch !== this.#current) {
        throw new SidecarStartupError('OpenCode sidecar startup was superseded');
      }
      const connection = Object.freeze({ endpoint, ...credentials, version });
      this.#connection = connection;
      this.#setState('ready');
      this.#record('ready', { generation, version });
      return connection;
    } catch (error) {
      const cleanupFailed = !(await this.#cleanUp(launch));
      const cancelled = signal.aborted;
      // A cancellation takes precedence when both signals have fired.
      const timedOut = deadline.aborted && !cancelled;
      this.#record('startup-failed', {
        generation,
        stage,
        cancelled,
        timedOut,
        cleanupFailed,
        ...safeErrorDetails(error),
      });
      if (cleanupFailed) throw new SidecarStartupError('OpenCode sidecar cleanup failed', { cause: error });
      // Startup errors keep their message even after a cancellation; other errors give way to the
      // caller's reason, then to the timeout.
      if (error instanceof SidecarStartupError) throw error;
      signal.throwIfAborted();
      const outcome = timedOut ? 'startup timed out' : 'failed to start';
      throw new SidecarStartupError(`OpenCode sidecar ${outcome}`, { cause: error });
    }
  }

  /** Kills the process of a failed start without waiting for its exit. */
  async #cleanUp(launch: Launch): Promise<boolean> {
    // Set before the kill, so that #observeExit records the coming exit as expected.
    launch.cleanedUp = true;
    const deadline = this.#deadline(SIDECAR_FORCED_STOP_DEADLINE_MS);
    try {
      await raceSignal(launch.process.terminate(true), deadline);
      return true;
    } catch {
      if (deadline.aborted) this.#abandon(launch, 'startup-cleanup', 'terminate');
      return false;
    } finally {
      launch.lease.release();
      this.#degrade(launch.generation);
    }
  }

  #observeExit({ process, lease, generation, cleanedUp }: Launch, exit: ProcessExit): void {
    lease.release();
    // What the engine started in its own process group must not outlive it.
    process.terminate(true).catch(ignore);
    // A process ended by a stop belongs to an earlier generation, and #stopProcess records that
    // exit itself.
    if (generation !== this.#generation) return;
    // Kept because #degrade changes the state before the event is recorded.
    const phaseAtExit = this.#state;
    this.#degrade(generation);
    this.#record('exited', {
      generation,
      pid: process.child.pid ?? null,
      ...exit,
      expected: cleanedUp,
      phaseAtExit,
      reason: cleanedUp ? 'startup-cleanup' : 'unexpected-exit',
    });
  }

  async #stopProcess(launch: Launch, signal: AbortSignal, reason: string): Promise<void> {
    const { process, generation } = launch;
    // A second stop during this one raises the generation, and then only the later stop clears the
    // launch and sets the state.
    const stopGeneration = this.#generation;
    const phaseBeforeStop = this.#state;
    this.#setState('stopping');
    this.#record('stop-requested', { generation, reason, phaseBeforeStop, expected: true });
    const polite = process.terminate(false).then(() => process.exited);
    // A timeout, a cancelled caller and a failed terminate come out as null alike and lead to the
    // kill.
    let exit = await raceSignal(polite, this.#deadline(SIDECAR_GRACEFUL_STOP_DEADLINE_MS, signal)).catch(
      () => null,
    );
    const forced = exit === null;
    try {
      exit ??= await this.#kill(launch, reason);
    } finally {
      launch.lease.release();
      if (stopGeneration === this.#generation) {
        this.#current = null;
        this.#setState('stopped');
      }
      this.#record('stopped', {
        generation,
        pid: process.child.pid ?? null,
        reason,
        expected: true,
        forced,
        exitObserved: exit !== null,
        code: exit?.code ?? null,
        signal: exit?.signal ?? null,
      });
    }
  }

  /** Null when the process outlives the deadline: that never holds up a stop. */
  async #kill(launch: Launch, reason: string): Promise<ProcessExit | null> {
    // One deadline covers both telling and exit. A stop thus waits up to 10 seconds politely and
    // 10 more by force, and a shutdown may add 10 for abandoned processes.
    const deadline = this.#deadline(SIDECAR_FORCED_STOP_DEADLINE_MS);
    let stage = 'terminate';
    try {
      await raceSignal(launch.process.terminate(true), deadline);
      stage = 'exit';
      return await raceSignal(launch.process.exited, deadline);
    } catch (error) {
      // Errors other than the deadline go up to the caller of stop, after #stopProcess has
      // released the lease.
      if (!deadline.aborted) throw error;
      this.#abandon(launch, reason, stage);
      return null;
    }
  }

  #abandon({ process, generation }: Launch, reason: string, stage: string): void {
    this.#abandoned.add(process);
    void process.exited.then(() => this.#abandoned.delete(process));
    this.#record('stop-abandoned', { generation, pid: process.child.pid ?? null, reason, stage });
  }

  async #reapAbandoned(): Promise<void> {
    if (this.#abandoned.size === 0) return;
    // The processes are told side by side, so one deadline serves however many there are.
    const exits = [...this.#abandoned].map((process) => process.terminate(true).then(() => process.exited));
    await raceSignal(Promise.allSettled(exits), this.#deadline(SIDECAR_FORCED_STOP_DEADLINE_MS)).catch(
      ignore,
    );
  }

  #degrade(generation: number): void {
    // Late work of an older generation must not clear a newer launch.
    if (generation !== this.#generation) return;
    this.#current = null;
    this.#connection = null;
    this.#setState('degraded');
  }

  #deadline(milliseconds: number, ...signals: AbortSignal[]): AbortSignal {
    return deadlineSignal(milliseconds, signals, this.#options.scheduler);
  }

  #setState(state: SidecarState): void {
    if (state === this.#state) return;
    this.#state = state;
    this.#listeners.notify(state);
  }

  /**
   * Carries the state at the moment of the call, so callers change the state before they record.
   */
  #record(event: SidecarEvent['event'], detail: DiagnosticAttributes): void {
    this.#options.record({ event, state: this.#state, detail });
  }
}

/**
 * The signal wins over the code: code 1 without a signal gives "exit code 1", and neither gives
 * "exit code unknown".
 */
function describeExit({ code, signal }: ProcessExit): string {
  return signal ?? `exit code ${code ?? 'unknown'}`;
}
