// The runtime's real services without a window, on a clock that runs fast, stopping on order at a write of its journal.
import { writeSync } from 'node:fs';
import process from 'node:process';
import { setTimeout as wait } from 'node:timers/promises';
import { startWindowless, type WindowlessSetup } from '../windowless.ts';
import { ListenerSet } from '../../../main/contracts/values/listeners.ts';
import { PowerMonitorPresence } from '../../../main/shell/member/presence.ts';
import { systemScheduler } from '../../../main/support/deadline.ts';
import { LaunchJournal } from '../../../main/tasks/journal/journal.ts';
import type { TaskAgentDispatch } from '../../../main/tasks/journal/record.ts';
import type { PowerEvent } from '../../../platform/ports.ts';

export type Phase = TaskAgentDispatch['phase'];

export interface Setup extends WindowlessSetup {
  /** When the clock began to run fast, and how much sleep has added to it since. */
  readonly epoch: number;
  readonly sleptMs: number;
}

export type Order =
  | { readonly order: 'stop-at'; readonly phase: Phase | null }
  | { readonly order: 'pass' | 'suspend' | 'await-engine' }
  | { readonly order: 'open' | 'start'; readonly taskId: string; readonly revision: number }
  | { readonly order: 'resume'; readonly sleptMs: number };

export type Report =
  | { readonly report: 'ready' | 'engine' }
  | { readonly report: 'phase'; readonly taskId: string; readonly phase: Phase; readonly stops: boolean };

const CLOCK_SPEED = 5;
const REPORTS = 3;

const setup: Setup = JSON.parse(process.argv[2] ?? '');
let { sleptMs } = setup;
let stopAt: Phase | null = null;
const now = () => setup.epoch + (Date.now() - setup.epoch) * CLOCK_SPEED + sleptMs;
// Written at once: the next statement may stop this process.
const report = (news: Report) => writeSync(REPORTS, `${JSON.stringify(news)}\n`);

const phases = new Map<string, Phase>();
// oxlint-disable-next-line typescript/unbound-method -- called with its journal below
const { save } = LaunchJournal.prototype;
LaunchJournal.prototype.save = function (record, options) {
  const { taskId, phase } = record;
  const isNew = phases.get(taskId) !== phase;
  // Told beforehand: a kill may strike right after the write.
  if (isNew) report({ report: 'phase', taskId, phase, stops: false });
  const isSaved = save.call(this, record, options);
  if (!isSaved || !isNew) return isSaved;
  phases.set(taskId, phase);
  if (phase !== stopAt) return isSaved;
  stopAt = null;
  report({ report: 'phase', taskId, phase, stops: true });
  process.kill(process.pid, 'SIGSTOP');
  return isSaved;
};

const powerEvents = new ListenerSet<PowerEvent>();
const power = {
  on: (event: PowerEvent, listener: () => void) => powerEvents.add((heard) => heard === event && listener()),
  idleSeconds: () => 0,
};
const { application, agents } = await startWindowless(setup, {
  presence: new PowerMonitorPresence(power, now),
  taskClock: {
    now,
    scheduler: { schedule: (delay, callback) => systemScheduler.schedule(delay / CLOCK_SPEED, callback) },
  },
  record: (event) => console.log(new Date().toISOString(), JSON.stringify(event)),
});
const { engine } = application;

async function awaitEngine(): Promise<void> {
  const isUp = () => engine.isReachable(AbortSignal.timeout(3_000)).catch(() => false);
  for (let looks = 1; engine.snapshot.phase !== 'ready' || !(await isUp()); looks += 1) {
    // Once its restart budget is spent, an engine stays down until the member asks for it.
    if (looks % 30 === 0 && engine.snapshot.phase === 'degraded')
      void agents.harness.recovery.request('manual').catch(() => undefined);
    await wait(100);
  }
  report({ report: 'engine' });
}

process.on('disconnect', () => process.exit());
process.on('message', (order: Order) => {
  const { executor } = agents.tasks;
  switch (order.order) {
    case 'stop-at':
      return void (stopAt = order.phase);
    case 'pass':
      return executor.wake();
    case 'await-engine':
      return void awaitEngine();
    case 'open':
      return void executor.relaunchUnstarted(order.taskId, order.revision).catch(console.error);
    case 'start':
      return void executor.launch(order.taskId, order.revision).catch(console.error);
    case 'suspend':
      return powerEvents.notify('suspend');
    case 'resume':
      ({ sleptMs } = order);
      powerEvents.notify('resume');
      powerEvents.notify('unlock-screen');
      // As the shell does it.
      void application.productDataRefresh.request('resume');
      return agents.recover('resume');
  }
});
report({ report: 'ready' });
