/*
 * Drives a native updater port through the phases of an update: start subscribes to the port and
 * configures it, a check may offer a version, a download fetches exactly that version, and an
 * install hands it over. Each operation moves the shared UpdaterState, whose snapshot flags decide
 * what may be called next, and ends in a result of error codes and the latest snapshot. start has
 * to succeed first, and once shutdown has begun, no further start, check, download or install
 * begins.
 */
import type { Listener } from '../contracts/values/listeners.ts';
import { type Clock, systemClock } from '../support/clock.ts';
import type { UpdaterConfiguration } from './configuration.ts';
import type { NativeUpdaterEvent, NativeUpdaterPort } from './controller/native-port.ts';
import { UpdaterState } from './controller/state.ts';
import {
  DESKTOP_UPDATE_INSTALL_AUTHORIZATION,
  type DesktopUpdater,
  type UpdaterErrorCode,
  type UpdaterResult,
  type UpdaterSnapshot,
} from './snapshot.ts';
import { isVersionText } from '../contracts/desktop/versions.ts';

type Operation = 'start' | 'check' | 'download' | 'cancel' | 'install';
type Codes = readonly UpdaterErrorCode[];

const MALFORMED_EVENT = 'invalid_native_update_event';

interface ControllerOptions {
  readonly configuration: UpdaterConfiguration;
  readonly currentVersion: string;
  readonly now?: Clock;
  readonly minimumVersionPolicy?: { load(signal: AbortSignal): Promise<string | null> };
  readonly nativeUpdater?: NativeUpdaterPort;
}

type Refusal =
  | 'controller_stopped'
  | 'updates_disabled'
  | 'native_updater_unavailable'
  | 'operation_not_allowed'
  | 'explicit_authorization_required';

/** Thrown at the call. An operation that began never throws: its result holds the codes. */
class DesktopUpdaterControllerError extends Error {
  override readonly name = 'DesktopUpdaterControllerError';
  readonly code: Refusal;

  constructor(code: Refusal) {
    super(code);
    this.code = code;
  }
}

class NativeResponseError extends Error {
  readonly code = 'invalid_native_response';

  constructor() {
    super('invalid_native_response');
  }
}

/** The one state machine of updates. It never checks, downloads or installs unless it is asked to. */
export class DesktopUpdaterController implements DesktopUpdater {
  readonly #options: ControllerOptions;
  readonly #state: UpdaterState;
  readonly #pending = new Map<Operation, Promise<UpdaterResult>>();
  /** Of the running check or download; the two never run together. */
  #running: AbortController | null = null;
  #unsubscribe: (() => void) | null = null;
  #portDisposed = false;
  #shutdown: Promise<UpdaterResult> | undefined;

  constructor(options: ControllerOptions) {
    const { configuration, currentVersion, minimumVersionPolicy, nativeUpdater, now = systemClock } = options;
    if (!isVersionText(currentVersion)) throw new NativeResponseError();
    const withoutPort = nativeUpdater ? undefined : 'native_updater_unavailable';
    // A disabled configuration outranks a missing port: with both, the code is updates_disabled.
    const errorCode = configuration.enabled ? withoutPort : 'updates_disabled';
    this.#options = options;
    this.#state = new UpdaterState(currentVersion, now, minimumVersionPolicy !== undefined, errorCode);
  }

  get snapshot(): UpdaterSnapshot {
    return this.#state.snapshot;
  }

  subscribe(listener: Listener<UpdaterSnapshot>): () => void {
    return this.#state.changes.add(listener);
  }

  start(): Promise<UpdaterResult> {
    return this.#join('start', () => {
      if (this.#state.stopping) throw new DesktopUpdaterControllerError('controller_stopped');
      return this.#start();
    });
  }

  checkForUpdate(): Promise<UpdaterResult> {
    // #portFor runs inside the callback, so a refusal throws before anything is pending. A caller
    // who joins a running check is not measured against canCheck at all.
    return this.#join('check', () => this.#check(this.#portFor('canCheck')));
  }

  downloadUpdate(): Promise<UpdaterResult> {
    return this.#join('download', () => this.#download(this.#portFor('canDownload'), this.#offered()));
  }

  cancelActiveOperation(): Promise<UpdaterResult> {
    // The abort is only a signal; waiting for the check or download lets the result carry the
    // snapshot from after it settled. An install has no controller and is not reached.
    return this.#join('cancel', async () => {
      this.#running?.abort('desktop_update_cancelled');
      await (this.#pending.get('check') ?? this.#pending.get('download'));
      return [];
    });
  }

  installAndRestart(authorization: string): Promise<UpdaterResult> {
    if (authorization !== DESKTOP_UPDATE_INSTALL_AUTHORIZATION) {
      throw new DesktopUpdaterControllerError('explicit_authorization_required');
    }
    return this.#join('install', () => this.#install(this.#portFor('canInstall'), this.#offered()));
  }

  shutdown(): Promise<UpdaterResult> {
    this.#shutdown ??= this.#stop().then((codes) => this.#result(codes));
    return this.#shutdown;
  }

  /** A second caller gets the running operation of its kind. */
  #join(operation: Operation, begin: () => Promise<Codes>): Promise<UpdaterResult> {
    // begin runs at once up to its first await, and if it throws, the map stays untouched. The
    // removal comes after the result is built and cannot overtake the set below, since promise
    // callbacks run later.
    const running =
      this.#pending.get(operation) ??
      begin()
        .then((codes) => this.#result(codes))
        .finally(() => this.#pending.delete(operation));
    this.#pending.set(operation, running);
    return running;
  }

  #result(codes: Codes): UpdaterResult {
    return { errors: codes.map((code) => ({ code })), snapshot: this.snapshot };
  }

  #portFor(flag: 'canCheck' | 'canDownload' | 'canInstall'): NativeUpdaterPort {
    const { configuration, nativeUpdater } = this.#options;
    // The order decides the code: stopping is named before disabled, and a call before start
    // counts as unavailable even if there is a port.
    if (this.#state.stopping) throw new DesktopUpdaterControllerError('controller_stopped');
    if (!configuration.enabled) throw new DesktopUpdaterControllerError('updates_disabled');
    if (!nativeUpdater || !this.#state.started)
      throw new DesktopUpdaterControllerError('native_updater_unavailable');
    if (!this.snapshot[flag]) throw new DesktopUpdaterControllerError('operation_not_allowed');
    return nativeUpdater;
  }

  #offered(): string {
    const version = this.#state.availableVersion;
    if (version === null) throw new DesktopUpdaterControllerError('operation_not_allowed');
    return version;
  }

  async #start(): Promise<Codes> {
    const { configuration, nativeUpdater: port } = this.#options;
    const state = this.#state;
    if (!configuration.enabled || state.started) return [];
    if (!port) return ['native_updater_unavailable'];
    // A failed start has already disposed of the port, so another attempt ends here instead of
    // configuring it again.
    if (this.#portDisposed) return ['configuration_failed'];
    try {
      this.#unsubscribe = port.subscribe((event) => this.#hear(event));
      await port.configure({
        autoDownload: false,
        autoInstallOnAppQuit: false,
        feedUrl: configuration.feedUrl,
      });
    } catch {
      const cleanup = await this.#releasePort();
      state.markRequirementUnavailable();
      state.enter('unavailable', 'configuration_failed');
      return ['configuration_failed', ...cleanup];
    }
    // Shutdown may have begun while configure was awaited; started then stays false.
    state.started = !state.stopping;
    state.enter('idle');
    return [];
  }

  async #check(port: NativeUpdaterPort): Promise<Codes> {
    const state = this.#state;
    const { signal } = (this.#running = new AbortController());
    state.enter('checking');
    try {
      const policyCodes = await this.#loadPolicy(signal);
      const { available, version } = await port.checkForUpdate(signal);
      // The port may still answer after an abort; that answer is dropped.
      signal.throwIfAborted();
      // The two fields have to agree: an available update needs a readable version, and none
      // available needs null, so { available: false, version: "1.4.0" } is refused.
      if (available ? !isVersionText(version) : version !== null) throw new NativeResponseError();
      state.offer(version);
      state.rest();
      return policyCodes;
    } catch (error) {
      if (signal.aborted) {
        state.rest();
        return ['operation_cancelled'];
      }
      const code = error instanceof NativeResponseError ? error.code : 'check_failed';
      // What is on disk needs no network to be installed.
      state.enter(state.downloadReady ? 'ready' : 'error', code);
      return [code];
    }
  }

  async #loadPolicy(signal: AbortSignal): Promise<Codes> {
    const { minimumVersionPolicy: policy } = this.#options;
    if (!policy) return [];
    let codes: Codes = [];
    try {
      const minimum = await policy.load(signal);
      signal.throwIfAborted();
      this.#state.require(minimum);
    } catch {
      // An abort is thrown on to #check, which reports it as a cancellation. Any other failure
      // only adds policy_unavailable, and the check goes on to the feed.
      signal.throwIfAborted();
      this.#state.markRequirementUnavailable();
      codes = ['policy_unavailable'];
    }
    // The version gate need not wait for the feed.
    this.#state.enter('checking');
    return codes;
  }

  async #download(port: NativeUpdaterPort, expected: string): Promise<Codes> {
    const state = this.#state;
    const { signal } = (this.#running = new AbortController());
    state.progressPercent = 0;
    state.enter('downloading');
    try {
      const { version } = await port.downloadUpdate(expected, signal);
      signal.throwIfAborted();
      // With 1.4.0 expected, an answer of 1.4.1 ends as invalid_native_response and does not
      // become ready.
      if (version !== expected) throw new NativeResponseError();
      state.downloadReady = true;
      state.progressPercent = 100;
      state.enter('ready');
      return [];
    } catch (error) {
      if (signal.aborted) {
        state.progressPercent = null;
        state.enter('update_available');
        // Each abort returns to the offered update, and the reason tells them apart: #hear passes
        // MALFORMED_EVENT, while cancel and shutdown pass texts of their own.
        return [signal.reason === MALFORMED_EVENT ? 'invalid_native_response' : 'operation_cancelled'];
      }
      const code = error instanceof NativeResponseError ? error.code : 'download_failed';
      state.enter('error', code);
      return [code];
    }
  }

  async #install(port: NativeUpdaterPort, version: string): Promise<Codes> {
    // Success leaves the phase at installing. A failure goes back to ready with its code, so the
    // download still counts.
    this.#state.enter('installing');
    try {
      await port.installAndRestart(version);
      return [];
    } catch {
      this.#state.enter('ready', 'install_failed');
      return ['install_failed'];
    }
  }

  #hear(event: NativeUpdaterEvent): void {
    const state = this.#state;
    const { phase, errorCode } = state.snapshot;
    if (event.type === 'background_preparation') {
      if (event.preparing === state.preparing) return;
      state.preparing = event.preparing;
      // Entering the current phase again with its own error code passes on the new preparing value
      // without moving the machine. Before start has finished, or during a stop, the value is only
      // kept.
      if (state.started && !state.stopping) state.enter(phase, errorCode);
    } else if (phase === 'downloading') {
      const percent = Math.floor(event.percent);
      // Written as a negation so that NaN fails too. The raw value is tested, since 100.5 would
      // round down to a valid 100.
      if (!(event.percent >= 0 && event.percent <= 100)) return this.#running?.abort(MALFORMED_EVENT);
      // 42.1 and 42.9 both give 42, so the second one changes nothing.
      if (percent === state.progressPercent) return;
      state.progressPercent = percent;
      state.enter('downloading');
    }
  }

  async #stop(): Promise<Codes> {
    const state = this.#state;
    // Set first, so that nothing new gets past start or #portFor during the waits below.
    state.stopping = true;
    state.enter('stopping');
    this.#running?.abort('desktop_update_shutdown');
    // The port is released only after the operations that use it have settled, however they end,
    // so shutdown lasts as long as they take to react to the abort.
    await Promise.allSettled(this.#pending.values());
    const codes = await this.#releasePort();
    state.started = false;
    state.offer(null);
    state.enter('stopped');
    return codes;
  }

  async #releasePort(): Promise<Codes> {
    const unsubscribe = this.#unsubscribe;
    // Read before the flag is set: a second call finds neither port nor subscription and does
    // nothing.
    const port = this.#portDisposed ? undefined : this.#options.nativeUpdater;
    this.#unsubscribe = null;
    this.#portDisposed = true;
    const codes: UpdaterErrorCode[] = [];
    // Promise.try turns a synchronous throw into a rejection, so a failing unsubscribe still lets
    // dispose run. Each failure adds one code, two at most.
    for (const step of [() => unsubscribe?.(), () => port?.dispose()]) {
      await Promise.try(step).catch(() => codes.push('cleanup_failed'));
    }
    return codes;
  }
}
