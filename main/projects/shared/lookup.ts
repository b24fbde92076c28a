/*
 * Searches the computer for missing linked folders in the background. MarkerLookups answers a
 * request with the current search when it fits, or cancels that one and starts another, which
 * waits for its predecessor to end. A Lookup asks the locator in rounds until it is finished,
 * makes no progress or is stopped, and keeps the latest outcome for others to read. The apply
 * callback runs after a scan that was not stopped, if the request asked for it.
 */
import { randomUUID } from 'node:crypto';
import { workspaceFileFailure } from '../markers/failures.ts';
import type { LocatorOutcome } from '../markers/locator.ts';
import type { Member } from './member.ts';
import type { LookupActivity, RecoveryState } from './recovery-board.ts';
import type { LinkedEntry } from './state.ts';

/** "continue" searches once for each set of missing folders; "apply" only uses what has been found. */
export type LookupMode = 'continue' | 'restart' | 'apply';

/** One search of the whole computer for a set of missing folders. It writes nothing. */
export class Lookup implements LookupActivity {
  readonly operationId = randomUUID();
  readonly member: Member;
  readonly key: string;
  readonly handles: ReadonlySet<string>;
  readonly #cancellation = new AbortController();
  foldersChecked: number;
  outcome: LocatorOutcome | undefined;
  isRunning = true;
  isFinished = false;
  ended: Promise<void> = Promise.resolve();

  /**
   * A resumed lookup supplies its count and outcome, so progress does not fall back to zero and
   * folders already found stay available.
   */
  constructor(member: Member, key: string, handles: ReadonlySet<string>, resumed?: Lookup) {
    this.member = member;
    this.key = key;
    this.handles = handles;
    this.foldersChecked = resumed?.foldersChecked ?? 0;
    this.outcome = resumed?.outcome;
  }

  /**
   * A search also counts as stopped once its member is no longer current, even if nobody cancelled
   * it.
   */
  get isStopped(): boolean {
    return this.#cancellation.signal.aborted || !this.member.isCurrent;
  }

  cancel(): void {
    this.#cancellation.abort();
  }

  async scan(fromScratch: boolean): Promise<void> {
    const { key, member } = this;
    const onProgress = (foldersChecked: number) => {
      if (this.isStopped) return this.cancel();
      this.foldersChecked = foldersChecked;
      member.recovery.present();
    };
    try {
      // Just the first round may start from scratch; a restart in later rounds would throw away
      // what the earlier ones covered.
      for (let restart = fromScratch; !this.isStopped; restart = false) {
        const before = this.foldersChecked;
        const outcome = await member.options.files.locate({
          key,
          restart,
          onProgress,
          signal: this.#cancellation.signal,
        });
        // An outcome that arrives after the stop is dropped, so a replaced search does not change
        // what it had.
        if (this.isStopped) return;
        this.outcome = outcome;
        this.foldersChecked = outcome.foldersChecked;
        this.isFinished = outcome.complete || outcome.limited;
        // A round that begins at 1200 folders and ends at 1200 would repeat forever. The lookup
        // then ends unfinished, so a later "continue" request can resume it.
        if (this.isFinished || this.foldersChecked <= before) return;
      }
    } catch (error) {
      if (this.isStopped) return;
      // Folders found before the failure are kept. Marking the lookup finished stops "continue"
      // requests from running into the same failure again.
      const sofar = { directories: this.outcome?.directories ?? [], foldersChecked: this.foldersChecked };
      this.outcome = { ...sofar, complete: false, limited: false, reason: workspaceFileFailure(error) };
      this.isFinished = true;
    } finally {
      this.isRunning = false;
    }
  }
}

interface LookupRequest {
  readonly missing: readonly LinkedEntry[];
  readonly mode: LookupMode;
  readonly applyOnFinish: boolean;
  readonly states: readonly RecoveryState[];
}

/** Keeps to one lookup at a time. It runs beside the command queue, so that no task's launch waits for it. */
export class MarkerLookups {
  readonly #apply: (member: Member) => void;
  #current: Lookup | undefined;
  #isStopped = false;

  constructor(apply: (member: Member) => void) {
    this.#apply = apply;
  }

  get current(): Lookup | undefined {
    return this.#current;
  }

  lookupFor(member: Member, { missing, mode, applyOnFinish, states }: LookupRequest): Lookup | undefined {
    const { accountId, organizationId } = member.scope;
    // With the paths in the key, a folder that moves a second time is searched for again.
    const places = missing.map(({ marker, directory }) => `${marker.workspaceId} ${directory}`).toSorted();
    // The places are sorted, so the same missing folders give the same key in whatever order they
    // come.
    const key = JSON.stringify([accountId, organizationId, places]);
    const previous = this.#current;
    const same = previous?.member === member && previous.key === key ? previous : undefined;
    const isUnderWay = mode === 'continue' && (same?.isRunning || same?.isFinished);
    // The mode "apply" never starts a search, and gets undefined when the current one is for other
    // folders. After stop no new search starts either.
    if (mode === 'apply' || isUnderWay || this.#isStopped) return same;

    previous?.cancel();
    const handles = new Set<string>(missing.map(({ localId }) => localId));
    const lookup = new Lookup(member, key, handles, mode === 'continue' ? same : undefined);
    this.#current = lookup;
    lookup.ended = (async () => {
      // Two scans must not overlap, so this waits for the cancelled one. The await also yields
      // when there is none, so the recovery state below is shown before scanning begins.
      await previous?.ended;
      await lookup.scan(mode === 'restart');
      if (applyOnFinish && !lookup.isStopped) this.#apply(member);
    })();
    // A folder still shown as searching but not covered by this lookup would wait for a search
    // that is not running, so it is shown as missing.
    const isLeftOut = ({ phase, workspaceId }: RecoveryState) =>
      phase === 'searching' && !handles.has(workspaceId);
    member.recovery.show(
      states.map((state) => (isLeftOut(state) ? { ...state, phase: 'missing' } : state)),
      lookup,
    );
    return lookup;
  }

  stop(): void {
    this.#isStopped = true;
    this.#current?.cancel();
  }
}
