import { scopesEqual } from '../../contracts/cloud/local-data.ts';
import type { TaskLaunchNotice } from '../../contracts/ipc/task-launch-notice.ts';
import { BoundedMap, BoundedSet } from '../../contracts/values/recent-map.ts';
import { isSameAccess } from '../../local-data/member-guard.ts';
import type { LocalDataAccess, LocalDataPhase } from '../../local-data/runtime.ts';
import { systemClock, type Clock } from '../../support/clock.ts';
import { systemScheduler, type Scheduler } from '../../support/deadline.ts';
import { PendingOperations } from '../../support/pending-operations.ts';
import type { TaskAgentRecoveryScan } from '../history/scan.ts';
import { LaunchJournal } from '../journal/journal.ts';
import { LaunchHolds } from './holds.ts';
import { JournalKeys } from './keys.ts';
import type { TaskAgentExecutorOptions, TaskRelay } from './options.ts';
import { Preparations } from './preparations.ts';
import { ExecutorReports } from './reports.ts';
import { RetryWakeups } from './wakeups.ts';

const MAX_REMEMBERED = 200;
const READABLE_PHASES: ReadonlySet<LocalDataPhase> = new Set(['fresh', 'stale', 'refreshing']);

/** What the executor's steps share in memory. None of it survives a restart; the journal does. */
export class ExecutorState {
  readonly options: TaskAgentExecutorOptions;
  readonly now: Clock;
  readonly scheduler: Scheduler;
  /** Asks for a pass. */
  readonly wake: () => void;
  readonly keys: JournalKeys;
  readonly reports: ExecutorReports;
  readonly wakeups: RetryWakeups;
  readonly preparations = new Preparations(() => this.retryDueList());
  readonly operations = new PendingOperations();
  holds: LaunchHolds;

  /** Null while the executor is detached. */
  relay: TaskRelay | null = null;
  draining = false;
  waitingForActivation = false;
  /** Work that began under an older value ends at its next check. */
  generation = 0;
  lifecycle = new AbortController();
  recoveryAfter: string | null = null;
  dueAfter: string | null = null;

  readonly turnsAwaitingAcceptance = new Set<string>();
  readonly acceptedPromptWork = new Map<string, Promise<void>>();
  readonly recoveryScans = new Map<string, { identity: string; scan: TaskAgentRecoveryScan }>();
  readonly pendingRelaunches = new Set<string>();
  readonly relaunchedRuns = new BoundedSet<string>(MAX_REMEMBERED);
  /** Due tasks for which a failed engine was asked back. After that they wait for its own next try. */
  readonly engineRequests = new BoundedSet<string>(MAX_REMEMBERED);
  /** By launch, the engine generation that had not loaded its model or connector. */
  readonly engineWaits = new BoundedMap<string, number>(MAX_REMEMBERED);

  constructor(options: TaskAgentExecutorOptions, wake: () => void) {
    this.options = options;
    this.now = options.now ?? systemClock;
    this.scheduler = options.scheduler ?? systemScheduler;
    this.wake = wake;
    this.keys = new JournalKeys(wake);
    this.reports = new ExecutorReports(options, this.now);
    this.wakeups = new RetryWakeups(this.now, this.scheduler, (taskId) => this.keys.recoverSoon(taskId));
    this.holds = new LaunchHolds(this.now);
  }

  get takesWork(): boolean {
    return this.relay !== null && !this.draining;
  }

  get asleep(): boolean {
    return !this.options.presence.present();
  }

  /** The open local data, while it is that of the signed-in member and the executor is attached. */
  get access(): LocalDataAccess | null {
    const { access } = this.options.localData;
    const { phase, user, selectedOrganizationId: organizationId } = this.options.session.snapshot;
    if (!access || !this.relay || phase !== 'authenticated' || !user || organizationId === null) return null;
    return scopesEqual(access.scope, { accountId: user.id, organizationId }) ? access : null;
  }

  sameAccess(access: LocalDataAccess): boolean {
    return isSameAccess(access, this.access);
  }

  /** The engine runs for this member, and its agents can read the organization's data. */
  activationReady({ scope }: LocalDataAccess): boolean {
    const { runtime, localData } = this.options;
    const { snapshot } = localData;
    return (
      runtime.isReadyForScope(scope) &&
      scopesEqual(snapshot.scope, scope) &&
      READABLE_PHASES.has(snapshot.phase) &&
      snapshot.projection !== null
    );
  }

  deferActivation(): void {
    this.waitingForActivation = true;
    this.dueAfter = null;
  }

  retryDueList(): void {
    this.dueAfter = null;
    this.wake();
  }

  journal(access: LocalDataAccess): LaunchJournal {
    return new LaunchJournal(access, {
      now: this.now,
      onRunReplaced: (taskId) => this.wakeups.clear(taskId),
      onDeleted: (key) => {
        this.wakeups.clear(key);
        this.keys.dropUrgent(key);
        this.recoveryScans.delete(key);
      },
    });
  }

  /** The journal in which the task's chat may leave a trace now: none during a reset. */
  journalFor(taskId: string): LaunchJournal | null {
    const { access } = this;
    return access && !this.keys.isResetting(taskId) ? this.journal(access) : null;
  }

  notice(access: LocalDataAccess, taskId: string, news: Partial<TaskLaunchNotice> = {}): void {
    if (!this.sameAccess(access)) return;
    const { organizationId, accountId: userId } = access.scope;
    this.reports.notices.notify({ organizationId, userId, taskId, stage: null, ...news });
  }

  /** Ends all work under way. */
  abort(): void {
    this.generation += 1;
    this.lifecycle.abort();
    this.lifecycle = new AbortController();
  }

  forgetScope(): void {
    this.abort();
    this.recoveryAfter = null;
    this.dueAfter = null;
    this.holds = new LaunchHolds(this.now);
    this.wakeups.clearAll();
    this.preparations.forget();
    this.keys.forgetUrgent();
    this.turnsAwaitingAcceptance.clear();
    this.recoveryScans.clear();
    this.pendingRelaunches.clear();
  }
}
