/*
 * Decides on each wake whether the daily memory pass should run now, later or not yet, and runs it
 * for the signed-in member. Session and engine changes, the timer and the end of a pass all lead
 * to `wake`, which compares the next slot with the clock and then sets a timer, waits or begins a
 * pass. A pass works through the projects one after another, saves progress as it goes, and ends
 * by recording either a finished day or a time for a retry. At most one timer and one pass exist
 * at a time. What is remembered in memory belongs to one member and is dropped when the scope
 * changes.
 */
import type { HostSystem } from '../../../platform/ports.ts';
import { scopesEqual, type LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { RecordDiagnostic } from '../../contracts/diagnostics/events.ts';
import { localParts } from '../../contracts/values/wall-time.ts';
import type { DeviceAccess } from '../../local-data/device-records.ts';
import { systemClock, timestamp } from '../../support/clock.ts';
import { systemScheduler } from '../../support/deadline.ts';
import { memoryLog, type MemoryLog } from './diagnostics.ts';
import type { MemoryClock, MemoryJobs, MemoryPass } from './jobs.ts';
import type { MemoryProject } from './layout.ts';
import { workOnProject } from './pass.ts';
import {
  MAX_DAILY_TRIES,
  nextSlot,
  readProjectMemoryState,
  WINDOW_LENGTH_MINUTES,
  writeProjectMemoryState,
  type ScheduleState,
} from './schedule.ts';

/**
 * Needed as a poll because the end of an agent run is not among the changes that `subscribe`
 * reports.
 */
const BUSY_RETRY_MS = 15 * 60_000;
/** Doubles with each further failure of the day. */
const FAILED_RETRY_MS = 30 * 60_000;

const SYSTEM_CLOCK: MemoryClock = {
  ...systemScheduler,
  now: systemClock,
  random: Math.random,
  // Asked on each call rather than kept from startup, so planning follows the zone that the
  // runtime currently reports.
  timeZone: () => new Intl.DateTimeFormat().resolvedOptions().timeZone,
};

interface MemorySchedulerOptions {
  /** The signed-in member's device state; null while there is none. */
  readonly access: () => DeviceAccess | null;
  /** Reports every change of the session, the local data and the engine. */
  readonly subscribe: (listener: () => void) => () => void;
  readonly ready: (scope: LocalDataScope) => boolean;
  /** Whether an agent run is going on. */
  readonly busy: () => boolean;
  readonly projects: (scope: LocalDataScope) => Promise<readonly MemoryProject[]>;
  readonly jobs: MemoryJobs;
  readonly platform: HostSystem;
  readonly record: RecordDiagnostic;
  readonly clock?: MemoryClock | undefined;
}

/** What is remembered for one member in one organization, and forgotten when that changes. */
interface Member {
  readonly scope: LocalDataScope;
  /**
   * Kept so that repeated looks on one day agree on the minute; a new draw at each wake would keep
   * moving the slot. One day is enough, since `nextSlot` returns as soon as it has asked for a
   * minute.
   */
  planned?: { readonly day: string; readonly minute: number };
  /** A resumed or retried pass skips these projects. */
  finished?: { readonly day: string; readonly projectIds: Set<string> };
  /** Stands in for the stored state until a save works. */
  unsaved?: ScheduleState | undefined;
}

type WaitEnd = 'started' | 'not_due' | 'scope_changed' | 'stopped' | 'switched';

/** Runs the memory pass once per weekday at a random minute of the working hours, while no agent is at work. */
export class ProjectMemoryScheduler {
  readonly #options: MemorySchedulerOptions;
  readonly #clock: MemoryClock;
  readonly #log: MemoryLog;
  /**
   * Also tells whether the scheduler is started: while this is null, `wake` plans nothing.
   */
  #unsubscribe: (() => void) | null = null;
  #cancelTimer: (() => void) | null = null;
  #member: Member | null = null;
  #running: { readonly cancellation: AbortController; readonly ended: Promise<void> } | null = null;
  #wait: { readonly on: 'engine' | 'agent_run'; readonly since: number } | null = null;

  constructor(options: MemorySchedulerOptions) {
    this.#options = options;
    this.#clock = options.clock ?? SYSTEM_CLOCK;
    this.#log = memoryLog(options.record);
  }

  start(): void {
    // A second `start` keeps the existing subscription. The field must be set before the call to
    // `wake` below, which would otherwise return at once.
    this.#unsubscribe ??= this.#options.subscribe(() => this.wake());
    this.wake();
  }

  /** Resolves when a running pass has released its lock. */
  async stop(): Promise<void> {
    this.#unsubscribe?.();
    // Cleared before the pass is aborted, because the pass calls `wake` when it ends and would set
    // a new timer there.
    this.#unsubscribe = null;
    this.#cancelTimer?.();
    this.#endWait('stopped');
    this.#running?.cancellation.abort();
    await this.#running?.ended;
  }

  /** Starts a pass that is due, or sets the timer for the next look. */
  wake(): void {
    this.#cancelTimer?.();
    if (this.#unsubscribe === null) return;
    // Comes before the check for a running pass, since this call is what aborts a pass whose
    // member has gone. While a pass runs, nothing more happens here; its end wakes the scheduler
    // again. After a failed read no timer is set, and the next reported change brings the next
    // look.
    const member = this.#currentMember();
    const state = member && !this.#running ? this.#read(member) : null;
    if (!member || !state) return;
    const now = this.#clock.now();
    const slot = nextSlot(state, now, this.#clock.timeZone(), (day) => this.#plannedMinute(member, day));
    if (slot > now) {
      this.#endWait('not_due');
      this.#wakeIn(slot - now);
    } else if (!this.#options.ready(member.scope)) {
      // No timer here, because `subscribe` reports changes of the engine.
      this.#waitOn('engine');
    } else if (this.#options.busy()) {
      this.#waitOn('agent_run');
      this.#wakeIn(BUSY_RETRY_MS);
    } else {
      this.#endWait('started');
      this.#begin(member, state);
    }
  }

  #begin(member: Member, state: ScheduleState): void {
    const cancellation = new AbortController();
    const ended = this.#pass(member, state, cancellation.signal)
      // Only a cancelled pass rejects, and it records nothing.
      .catch(() => undefined)
      .then(() => {
        // Must come before `wake`, which does not start or plan anything while a pass is marked as
        // running.
        this.#running = null;
        this.wake();
      });
    // Set before the reset above can happen, as promise callbacks never run within the current
    // call, even when the pass ends early.
    this.#running = { cancellation, ended };
  }

  async #pass(member: Member, before: ScheduleState, signal: AbortSignal): Promise<void> {
    const { projects, jobs, platform, ready, busy } = this.#options;
    const { scope } = member;
    const clock = this.#clock;
    const timeZone = clock.timeZone();
    const localDate = (instant: number) => localParts(instant, timeZone).day;
    const pass: MemoryPass = { scope, signal, platform, jobs, clock, localDate };
    // Fixed at the start, so a pass that runs past midnight is still recorded for the day on which
    // it began.
    const day = localDate(clock.now());
    if (member.finished?.day !== day) member.finished = { day, projectIds: new Set() };
    const { projectIds: finished } = member.finished;
    let state = before;
    // Counts projects that failed, and a project list that could not be loaded counts as one, so
    // that the day is retried instead of being taken for one without projects.
    let failed = 0;
    const eligible = await projects(scope).catch(() => {
      this.#log.warn('projects.unavailable');
      failed += 1;
      return [];
    });
    for (const project of eligible.filter(({ id }) => !finished.has(id))) {
      // Giving way is not a failure: returning here leaves the day and the retry count unchanged,
      // so the slot stays due and the next pass skips what is in `finished`.
      if (signal.aborted || busy() || !ready(scope)) return;
      const onDigested = (until: string) => {
        state = { ...state, digestedUntil: { ...state.digestedUntil, [project.id]: until } };
        // Saved at once instead of at the end, so that a pass cut short later does not lose how
        // far this project was digested.
        this.#save(member, state);
      };
      const since = state.digestedUntil[project.id] ?? null;
      if (await workOnProject(pass, { project, since, onDigested, log: this.#log })) finished.add(project.id);
      else failed += 1;
    }
    // An abort during the last project gets past the check in the loop. Throwing here keeps a
    // cancelled pass from being recorded as a finished day or as another failure.
    signal.throwIfAborted();
    if (failed === 0) return this.#save(member, { ...state, lastRunDate: day, retry: null });
    // Failures of an earlier day do not count. With 30 minutes as the base, the first failure
    // waits 30 minutes and the second 60; after the third, `nextSlot` moves on to a later day.
    const tries = (state.retry?.date === day ? state.retry.failures : 0) + 1;
    const after = timestamp(() => clock.now() + FAILED_RETRY_MS * 2 ** (tries - 1));
    this.#save(member, { ...state, retry: { date: day, failures: tries, after } });
    this.#log.warn('pass.failed', { failed, tries, final: Number(tries >= MAX_DAILY_TRIES) });
  }

  #currentMember(): Member | null {
    const scope = this.#options.access()?.scope ?? null;
    if (this.#member && scopesEqual(this.#member.scope, scope)) return this.#member;
    // A different scope, or none, ends everything tied to the old member. The new object starts
    // without a planned minute, finished projects or unsaved state, so nothing carries over
    // between organizations.
    this.#endWait('scope_changed');
    this.#running?.cancellation.abort();
    this.#member = scope && { scope };
    return this.#member;
  }

  #plannedMinute(member: Member, day: string): number {
    if (member.planned?.day !== day) {
      // Gives 0 to 539 minutes after the start of the window: a draw of 0.5 is minute 270, or
      // 13:30.
      member.planned = { day, minute: Math.floor(this.#clock.random() * WINDOW_LENGTH_MINUTES) };
    }
    return member.planned.minute;
  }

  #read(member: Member): ScheduleState | null {
    try {
      // The unsaved state is newer than the stored one, so it goes first.
      return member.unsaved ?? readProjectMemoryState(this.#accessOf(member));
    } catch {
      this.#log.warn('state.unavailable');
      return null;
    }
  }

  #save(member: Member, state: ScheduleState): void {
    try {
      writeProjectMemoryState(this.#accessOf(member), state);
      member.unsaved = undefined;
    } catch {
      // Without this, a finished day whose save failed would still look due, and the wake at the
      // end of the pass would begin the next one immediately.
      member.unsaved = state;
      this.#log.warn('state.unavailable');
    }
  }

  /**
   * Checks the scope at the moment of reading or writing, because the member may have changed
   * since the pass began. Both callers catch the error, so the state never lands in another
   * member's records.
   */
  #accessOf({ scope }: Member): DeviceAccess {
    const access = this.#options.access();
    if (access && scopesEqual(access.scope, scope)) return access;
    throw new Error('Workspace scope changed');
  }

  #wakeIn(delay: number): void {
    this.#cancelTimer = this.#clock.schedule(delay, () => this.wake());
  }

  #waitOn(on: 'engine' | 'agent_run'): void {
    // Repeated looks during the same wait keep the first start time, so `waitedMs` covers the
    // whole wait and not just the last 15 minutes.
    if (this.#wait?.on === on) return;
    this.#endWait('switched');
    this.#wait = { on, since: this.#clock.now() };
    this.#log.info('wait.started', { waitingOn: on });
  }

  #endWait(outcome: WaitEnd): void {
    if (this.#wait === null) return;
    const { on: waitingOn, since } = this.#wait;
    this.#wait = null;
    this.#log.info('wait.ended', { waitingOn, outcome, waitedMs: this.#clock.now() - since });
  }
}
