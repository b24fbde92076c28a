/*
 * Takes an update from check to install over one open feed, and lets a step run only on what the
 * step before left behind. Configuring opens the feed, a check stores the release on offer, a
 * download accepts that version alone and stores the file, and an install accepts only the version
 * of that file. Checks and downloads share a busy flag and refuse to overlap. Waits on the feed go
 * through a gate that the timer, the caller or disposal can end, and failures of these steps are
 * recorded as diagnostics before they are thrown.
 */
import { readErrorDetails } from '../contracts/diagnostics/error-details.ts';
import { INVALID_UPDATE_SIGNATURE, type UpdateRelease } from '../contracts/desktop/update-feed.ts';
import type { DiagnosticAttributes, RecordDiagnostic } from '../contracts/diagnostics/events.ts';
import { type Listener, ListenerSet, type Source } from '../contracts/values/listeners.ts';
import { type Scheduler, systemScheduler } from '../support/deadline.ts';
import { PendingOperations } from '../support/pending-operations.ts';
import { settlesWithin, sleep } from '../support/wait.ts';
import type { HostSystem, LifePort, UpdateFeed, UpdatesPort } from '../../platform/ports.ts';
import { isSafeFeedUrl } from './configuration.ts';
import type { FeedConfiguration, NativeUpdaterEvent, NativeUpdaterPort } from './controller/native-port.ts';
import { installedUpdateCopyDiagnostic, removeInstalledUpdateCopy } from './leftovers/installed-copy.ts';
import { type AdapterErrorCode, asAdapterError, NativeDesktopUpdaterAdapterError } from './native/error.ts';
import { NativeOperationGate } from './native/gate.ts';
import { isVersionText } from '../contracts/desktop/versions.ts';
import {
  createWindowsSignatureVerifier,
  WindowsSignatureCheckError,
  type WindowsSignatureVerifier,
} from './windows-signature.ts';

/**
 * Limits silence, not the whole transfer: progress below 100 percent starts the minute afresh. It
 * also limits how long a failed transfer may take to settle before a retry is given up.
 */
const DOWNLOAD_STALL_MS = 60_000;
/** The pauses between the three transfers of a download. */
const DOWNLOAD_RETRY_DELAYS_MS = [5_000, 15_000];
/**
 * Covers preparation and handoff together, because the timer is armed once for both.
 */
const INSTALL_DEADLINE_MS = 300_000;
const MACOS_OWNED_INSTALL_DEADLINE_MS = 660_000;
/**
 * Added to the install deadline when a background preparation is still running, since the install
 * may first have to wait for it.
 */
const BACKGROUND_PREPARATION_WAIT_MS = 600_000;
/** Silent, start the application afterwards, and skip the installer's own checksum: the digest has covered it. */
const WINDOWS_INSTALLER_SWITCHES = ['/S', '--force-run', '/NCRC'];

/** The shell's half of an install. */
export interface InstallationLifecycle {
  /** Resolves when the runtime has stopped and the helper stands by. The archive is given on macOS. */
  prepare(version: string, archive?: string): Promise<void>;
  /** Hears of each verified download. */
  downloaded(version: string, file: string): void;
  /**
   * Read once when an install begins, to choose its deadline.
   */
  preparing(): boolean;
  readonly subscribePreparing: Source<boolean>;
  /**
   * Starts the macOS handoff. The adapter then waits for the application's own quit request before
   * it counts the install as handed over.
   */
  quit(): void;
  /** After a failed install: undoes the preparation and starts the runtime again. */
  recover(): Promise<void>;
}

interface AdapterOptions {
  readonly platform: HostSystem;
  readonly installationLifecycle: InstallationLifecycle;
  readonly installedVersion: string;
  /** Who may have signed a Windows installer. */
  readonly publishers: readonly string[];
  readonly onDiagnostic: RecordDiagnostic;
  readonly updater: UpdatesPort;
  readonly application: Pick<LifePort, 'onQuitRequested'>;
  readonly scheduler?: Scheduler;
  /**
   * Used on Windows only. When left out, `configure` creates the standard verifier.
   */
  readonly verifyWindowsSignature?: WindowsSignatureVerifier;
}

const refusal = (code: AdapterErrorCode) => new NativeDesktopUpdaterAdapterError(code);

/** Puts around the desktop layer's feed what a safe update needs: signatures, retries, deadlines and a way back. */
export class NativeDesktopUpdaterAdapter implements NativeUpdaterPort {
  readonly #options: AdapterOptions;
  readonly #scheduler: Scheduler;
  readonly #events = new ListenerSet<NativeUpdaterEvent>();
  /**
   * Holds the feed's promises themselves, not the gated waits. A gate can give up while the feed
   * still works, and `dispose` has to wait for that work too.
   */
  readonly #calls = new PendingOperations();
  readonly #disposed = new AbortController();
  /**
   * Null before `configure` has succeeded and after `dispose`. While it is set, a second
   * `configure` is refused.
   */
  #feed: UpdateFeed | null = null;
  #endPreparingEvents: (() => void) | undefined;
  /**
   * The newer release found by the last successful check, or null when that check found none. A
   * failed transfer leaves it in place, so the download can be asked for again.
   */
  #offered: UpdateRelease | null = null;
  /**
   * Set only once the feed has delivered the finished file, so its presence is what permits an
   * install.
   */
  #downloaded: { readonly version: string; readonly file: string } | null = null;
  /** A check or a download runs. */
  #busy = false;

  constructor(options: AdapterOptions) {
    this.#options = options;
    this.#scheduler = options.scheduler ?? systemScheduler;
  }

  subscribe(listener: Listener<NativeUpdaterEvent>): () => void {
    if (this.#disposed.signal.aborted) throw refusal('adapter_disposed');
    return this.#events.add(listener);
  }

  /**
   * Opens the feed once. When opening throws, the field stays null and a later call may try again.
   */
  async configure({ feedUrl }: FeedConfiguration): Promise<void> {
    const { installationLifecycle, platform, publishers, updater } = this.#options;
    const { verifyWindowsSignature = createWindowsSignatureVerifier() } = this.#options;
    if (this.#disposed.signal.aborted) throw refusal('adapter_disposed');
    if (this.#feed) throw refusal('operation_not_allowed');
    if (!isSafeFeedUrl(feedUrl)) throw refusal('configuration_rejected');
    try {
      this.#feed = updater.openFeed({
        url: feedUrl,
        ...(platform === 'win32' && { verifySignature: (file) => verifyWindowsSignature(publishers, file) }),
      });
    } catch (error) {
      this.#recordFailure('configuration-failed', 'configure', error);
      throw refusal('configuration_rejected');
    }
    // Subscribes only after the feed is open, so a refused configuration leaves no subscription
    // behind.
    this.#endPreparingEvents = installationLifecycle.subscribePreparing((preparing) =>
      this.#events.notify({ preparing, type: 'background_preparation' }),
    );
  }

  checkForUpdate(signal: AbortSignal): Promise<{ available: boolean; version: string | null }> {
    return this.#alone(async (feed) => {
      using gate = this.#gate(signal);
      try {
        // The feed's promise is tracked inside the gated wait: an abort ends the wait at once,
        // while the call stays known until it has really settled.
        const { release, isNewer } = await gate.wait(this.#calls.track(feed.check(gate.signal)));
        // Refuses a malformed version before it can reach the stored state or the caller.
        if (!isVersionText(release.version)) throw refusal('invalid_native_response');
        // Skipped while a download is held. If 1.1.0 is held and the feed offers nothing newer,
        // this check merely forgets the download below, and the next such check does the removal.
        if (!isNewer && !this.#downloaded) await this.#calls.track(this.#removeInstalledCopy(feed, release));
        this.#offered = isNewer ? release : null;
        // Keeps a download that is still the one on offer. With 1.1.0 downloaded, an offer of
        // 1.1.0 keeps it, while an offer of 1.2.0 or none drops it.
        if (this.#downloaded?.version !== this.#offered?.version) this.#downloaded = null;
        return { available: isNewer, version: this.#offered?.version ?? null };
      } catch (error) {
        // A cancellation by the caller is no failure and goes unrecorded. Disposal does not abort
        // this signal, so it is recorded.
        if (!signal.aborted) this.#recordFailure('check-failed', 'check', error);
        throw asAdapterError(error);
      }
    });
  }

  downloadUpdate(version: string, signal: AbortSignal): Promise<{ version: string }> {
    return this.#alone(async (feed) => {
      const release = this.#offered;
      // Also refuses when no check has offered anything, because the missing release has no
      // version to match.
      if (release?.version !== version) throw refusal('operation_not_allowed');
      // Forgets the earlier file before the transfer starts, so a failed download leaves nothing
      // that could be installed.
      this.#downloaded = null;
      using gate = this.#gate(signal);
      try {
        const file = await this.#download(feed, release, gate.signal);
        this.#downloaded = { version, file };
        this.#beginPreparation(version, file);
        return { version };
      } catch (error) {
        if (!signal.aborted)
          this.#recordFailure('download-failed', 'download', error, { targetVersion: version });
        // The outer gate's reason goes first because it is the more exact one. On disposal this
        // gate hears first and passes the abort on, so the transfer's gate reports
        // `operation_cancelled`, while the reason here is still `adapter_disposed`.
        throw asAdapterError(gate.signal.aborted ? gate.signal.reason : error);
      }
    });
  }

  /**
   * Resolves once the application has been asked to quit. Any failure after the version check runs
   * the lifecycle's recovery before the error is thrown.
   */
  async installAndRestart(version: string): Promise<void> {
    const { installationLifecycle: lifecycle, platform, application } = this.#options;
    const feed = this.#operational();
    if (this.#downloaded?.version !== version) throw refusal('operation_not_allowed');
    const { file } = this.#downloaded;
    const isMac = platform === 'darwin';
    const deadline = isMac ? MACOS_OWNED_INSTALL_DEADLINE_MS : INSTALL_DEADLINE_MS;
    let stage: 'install_prepare' | 'install_handoff' = 'install_prepare';
    let stopListening: (() => void) | undefined;
    // Has no caller signal: an install that has begun ends early only by its deadline or by
    // disposal.
    using gate = this.#gate();
    // The code is built when the time is up, so it names the stage reached by then. On macOS with
    // a preparation running the limit is 660,000 + 600,000 = 1,260,000 ms, or 21 minutes.
    gate.arm(
      deadline + (lifecycle.preparing() ? BACKGROUND_PREPARATION_WAIT_MS : 0),
      () => `${stage}_timeout`,
    );
    try {
      await gate.wait(lifecycle.prepare(version, isMac ? file : undefined));
      stage = 'install_handoff';
      // Listens before the quit is triggered. A request that came during the call below would
      // otherwise be missed, and the install would run into its deadline.
      const quitting = new Promise((resolve) => (stopListening = application.onQuitRequested(resolve)));
      if (isMac) lifecycle.quit();
      else await gate.wait(feed.quitAndInstall(file, WINDOWS_INSTALLER_SWITCHES));
      // Handing over is not enough. If no quit follows, the deadline ends the wait with
      // `install_handoff_timeout` and recovery begins.
      await gate.wait(quitting);
    } catch (error) {
      const failure = asAdapterError(error);
      this.#recordFailure('install-handoff-failed', stage, error, {
        targetVersion: version,
        failureCode: failure.code,
      });
      // When recovery fails as well, its error is thrown instead of the install failure, which has
      // already been recorded above.
      await lifecycle.recover().catch((cause: unknown) => {
        this.#recordFailure('install-recovery-failed', 'install_recovery', cause, { targetVersion: version });
        throw cause;
      });
      throw failure;
    } finally {
      stopListening?.();
    }
  }

  /** Ends every running request at once, so that a dead connection cannot hold the quit. */
  async dispose(): Promise<void> {
    // Must come before the drain: the abort reaches the signals given to the feed's calls, and
    // without it the drain would wait for them to end by themselves.
    this.#disposed.abort();
    await this.#calls.drain(new AbortController().signal);
    this.#endPreparingEvents?.();
    this.#events.clear();
    // Cleared after the drain, so that work still winding down finds its state in place.
    this.#feed = this.#offered = this.#downloaded = null;
  }

  #operational(): UpdateFeed {
    if (this.#disposed.signal.aborted) throw refusal('adapter_disposed');
    if (!this.#feed) throw refusal('operation_not_allowed');
    return this.#feed;
  }

  /**
   * Refuses a second call instead of queueing it. Nothing is awaited between testing and setting
   * the flag, so two calls in the same turn cannot both pass.
   */
  async #alone<Value>(work: (feed: UpdateFeed) => Promise<Value>): Promise<Value> {
    const feed = this.#operational();
    if (this.#busy) throw refusal('operation_not_allowed');
    this.#busy = true;
    try {
      return await work(feed);
    } finally {
      this.#busy = false;
    }
  }

  #gate(caller?: AbortSignal): NativeOperationGate {
    return new NativeOperationGate(this.#scheduler, this.#disposed.signal, caller);
  }

  /**
   * Tries up to three transfers. A failure of attempt 1 reads pause 0 (5 s), one of attempt 2
   * reads pause 1 (15 s), and attempt 3 finds no pause and throws.
   */
  async #download(feed: UpdateFeed, release: UpdateRelease, signal: AbortSignal): Promise<string> {
    for (let attempt = 1; ; attempt++) {
      // A gate that has ended stays ended, so each attempt gets its own. A stall ends this one
      // alone and leaves the outer signal free for a retry.
      using gate = this.#gate(signal);
      const watchForStall = () => gate.arm(DOWNLOAD_STALL_MS, () => 'download_stalled');
      watchForStall();
      const transfer = feed.download(release, gate.signal, (percent) => {
        // Drops late reports of a transfer that was given up. They would start its timer again and
        // mix old progress into the next attempt.
        if (gate.signal.aborted) return;
        // The verification after the last byte may take many minutes.
        if (percent === 100) gate.disarm();
        else watchForStall();
        this.#events.notify({ percent, type: 'download_progress' });
      });
      try {
        return await gate.wait(this.#calls.track(transfer));
      } catch (error) {
        // A timer left running could fire while the failed transfer is still settling.
        gate.disarm();
        const pause = DOWNLOAD_RETRY_DELAYS_MS[attempt - 1];
        // Tests the outer signal, because the attempt's own gate is aborted after a stall, which
        // is a case worth another try.
        if (signal.aborted || pause === undefined || !isRecoverableDownloadFailure(error)) throw error;
        // Two transfers must never write the same file.
        if (!(await settlesWithin(transfer, DOWNLOAD_STALL_MS, this.#scheduler))) throw error;
        this.#record('warning', 'download-retried', error, {
          stage: 'download',
          platform: this.#options.platform,
          targetVersion: release.version,
          attempt,
          failureCode: asAdapterError(error).code,
        });
        // Follows the outer signal, so a cancellation does not have to wait out the pause.
        await sleep(pause, signal, this.#scheduler);
        this.#events.notify({ percent: 0, type: 'download_progress' });
      }
    }
  }

  /**
   * Keeps a failure to start the preparation away from the download: the file is already stored
   * and can be installed without it.
   */
  #beginPreparation(version: string, file: string): void {
    try {
      this.#options.installationLifecycle.downloaded(version, file);
    } catch (error) {
      this.#recordFailure('background-prepare-failed', 'background_prepare', error, {
        targetVersion: version,
      });
    }
  }

  async #removeInstalledCopy({ cacheFolder }: UpdateFeed, release: UpdateRelease): Promise<void> {
    const { installedVersion, onDiagnostic } = this.#options;
    const outcome = await removeInstalledUpdateCopy({
      cacheDirectory: cacheFolder,
      installedVersion,
      release,
    });
    const event = installedUpdateCopyDiagnostic(outcome);
    if (event) onDiagnostic(event);
  }

  /**
   * Adds the versions known at the moment of failure. Entries in `more` replace the standard ones
   * of the same name.
   */
  #recordFailure(code: string, stage: string, error: unknown, more?: DiagnosticAttributes): void {
    this.#record('error', code, error, {
      stage,
      platform: this.#options.platform,
      checkedVersion: this.#offered?.version ?? null,
      downloadedVersion: this.#downloaded?.version ?? null,
      ...more,
    });
  }

  #record(level: 'warning' | 'error', code: string, error: unknown, facts: DiagnosticAttributes): void {
    // Details read from the error are spread last and win over facts of the same name.
    this.#options.onDiagnostic({
      level,
      component: 'updater',
      code,
      attributes: { ...facts, ...readErrorDetails(error) },
    });
  }
}

/** Another transfer would bring the same signature. */
function isRecoverableDownloadFailure(error: unknown): boolean {
  // Of the adapter's own errors a stall alone is worth a retry. A cancellation or a disposal would
  // end the next transfer too.
  if (error instanceof NativeDesktopUpdaterAdapterError) return error.code === 'download_stalled';
  return (
    !(error instanceof WindowsSignatureCheckError) &&
    (error as { code?: unknown }).code !== INVALID_UPDATE_SIGNATURE
  );
}
