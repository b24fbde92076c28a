import { ListenerSet } from '../../contracts/values/listeners.ts';
import { type Clock, timestamp } from '../../support/clock.ts';
import type { UpdaterErrorCode, UpdaterPhase, UpdaterSnapshot, VersionRequirement } from '../snapshot.ts';
import { meetsMinimumVersion } from '../../contracts/desktop/versions.ts';

const BUSY_PHASES = new Set<UpdaterPhase>(['checking', 'downloading', 'installing', 'stopping', 'stopped']);

/** The facts from which each snapshot is made. A change shows with the next `enter`. */
export class UpdaterState {
  readonly changes = new ListenerSet<UpdaterSnapshot>();
  requirement: VersionRequirement | undefined;
  availableVersion: string | null = null;
  downloadReady = false;
  progressPercent: number | null = null;
  preparing = false;
  started = false;
  stopping = false;

  readonly #currentVersion: string;
  readonly #now: Clock;
  #snapshot: UpdaterSnapshot;

  constructor(currentVersion: string, now: Clock, hasPolicy: boolean, errorCode?: UpdaterErrorCode) {
    this.#currentVersion = currentVersion;
    this.#now = now;
    if (hasPolicy)
      this.requirement = { status: errorCode ? 'unavailable' : 'checking', minimumVersion: null };
    this.#snapshot = this.#build('unavailable', errorCode, 0);
  }

  get snapshot(): UpdaterSnapshot {
    return this.#snapshot;
  }

  /** While stopping, whatever ends leaves the phase as it is. */
  enter(phase: UpdaterPhase, errorCode?: UpdaterErrorCode): void {
    if (this.stopping && phase !== 'stopping' && phase !== 'stopped') return;
    this.#snapshot = this.#build(phase, errorCode, this.#snapshot.sequence + 1);
    this.changes.notify(this.#snapshot);
  }

  /** Enters the phase that the last answers of the feed call for. */
  rest(errorCode?: UpdaterErrorCode): void {
    const offered = this.availableVersion === null ? 'idle' : 'update_available';
    this.enter(this.downloadReady ? 'ready' : offered, errorCode);
  }

  /** A download stays ready only while the feed offers its version. */
  offer(version: string | null): void {
    this.downloadReady &&= version !== null && version === this.availableVersion;
    this.availableVersion = version;
    this.progressPercent = this.downloadReady ? 100 : null;
  }

  /** Throws when the running version cannot be compared. */
  require(minimumVersion: string | null): void {
    const isMet = minimumVersion === null || meetsMinimumVersion(this.#currentVersion, minimumVersion);
    this.requirement = { status: isMet ? 'supported' : 'required', minimumVersion };
  }

  /** A requirement that is known stays through later failures. */
  markRequirementUnavailable(): void {
    if (this.requirement?.status === 'checking')
      this.requirement = { status: 'unavailable', minimumVersion: null };
  }

  #build(phase: UpdaterPhase, errorCode: UpdaterErrorCode | undefined, sequence: number): UpdaterSnapshot {
    const isFree = this.started && !this.stopping && !BUSY_PHASES.has(phase);
    const isOffered = isFree && this.#isOfferable();
    return Object.freeze({
      ...(this.requirement && { versionRequirement: this.requirement }),
      availableVersion: this.availableVersion,
      canCheck: isFree,
      canDownload: isOffered && !this.downloadReady,
      canInstall: isOffered && phase === 'ready' && this.downloadReady,
      changedAt: timestamp(this.#now),
      currentVersion: this.#currentVersion,
      ...(errorCode && { errorCode }),
      phase,
      preparingUpdate: this.preparing,
      progressPercent: this.progressPercent,
      sequence,
    });
  }

  /** A version that is itself below the minimum is shown, but never offered. */
  #isOfferable(): boolean {
    const minimum = this.requirement?.minimumVersion;
    if (this.availableVersion === null) return false;
    try {
      return !minimum || meetsMinimumVersion(this.availableVersion, minimum);
    } catch {
      return false;
    }
  }
}
