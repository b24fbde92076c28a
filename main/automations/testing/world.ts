/*
 * Builds a world in which tests drive the recurrence scheduler step by step. The scheduler works
 * on a real store in an in-memory database, while the cloud, clock, check runs and timers are
 * fakes. Tests change fields of the returned world, call `pass` to let the scheduler work until it
 * asks to sleep, and then read what was admitted, recorded or reported. The fakes read those
 * fields at the time of each call, so a change counts from the next call on.
 */
import { CloudSupabaseError, mapCloudError } from '../../cloud/errors.ts';
import type { AutomationCheckState } from '../../contracts/automations/check.ts';
import type { TaskRecurrence } from '../../contracts/automations/recurrence.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { AutomationStore } from '../../local-data/automations.ts';
import { SqliteConnection } from '../../local-data/sqlite.ts';
import { automationInstanceId } from '../../support/occurrence-ids.ts';
import { uuid } from '../../support/testing/uuid.ts';
import { TaskRecurrenceScheduler, type SchedulerOptions } from '../scheduler.ts';

export const SCOPE: LocalDataScope = { accountId: uuid(9001), organizationId: uuid(9002) };

export const offline = () =>
  new CloudSupabaseError('unavailable', 'No network', { cause: new TypeError('fetch failed') });

/**
 * Goes through the real `mapCloudError`, so the scheduler meets the error in the form that the
 * mapping gives it.
 */
const notDue = () => mapCloudError(400, { code: '23514', message: 'automation_occurrence_not_due' }, '');

/** Every day at 09:00 UTC, from 2026 on. */
export function automation(number: number, fields: Partial<TaskRecurrence> = {}): TaskRecurrence {
  return {
    id: uuid(number),
    templateBranchId: uuid(9003),
    templateKind: 'task_template',
    templateSnapshot: {
      branch: { id: uuid(9003), revision: 1 },
      content: { title: 'Count', execution_type: 'human' },
    },
    title: 'Count',
    ownerId: SCOPE.accountId,
    reviewerId: null,
    revision: 1,
    active: true,
    schedule: { kind: 'cron', expression: '0 9 * * *' },
    timeZone: 'UTC',
    anchorDate: '2026-01-01',
    effectiveAt: '2026-01-01T00:00:00.000Z',
    nextRunAt: '2026-01-01T00:00:00.000Z',
    dueAfterDays: null,
    dueDayKind: 'calendar',
    ...fields,
  };
}

/** A scheduler whose timers are the test's: `pass` wakes it, and resolves with the sleep that it asks for. */
export function steppedScheduler(options: Omit<SchedulerOptions, 'timers' | 'subscribe'>) {
  // Replaced on each `pass`; a promise settles once, so only the first delay asked for after a
  // `pass` is reported.
  let asleep = Promise.withResolvers<number>();
  let isStarted = false;
  const scheduler = new TaskRecurrenceScheduler({
    ...options,
    // Set after the spread, so this and the timers win over any that come in with the options.
    subscribe: () => () => undefined,
    timers: {
      schedule(delay) {
        // The scheduled callback is dropped and never runs, so no time passes by itself: the
        // scheduler goes on when `pass` wakes it.
        asleep.resolve(delay);
        return () => undefined;
      },
    },
  });
  function pass(): Promise<number> {
    // Must come before the wake or start, since a delay asked for during that call would otherwise
    // settle the previous promise and leave the new one pending.
    asleep = Promise.withResolvers();
    if (isStarted) scheduler.wake();
    else scheduler.start();
    isStarted = true;
    return asleep.promise;
  }
  return { scheduler, pass };
}

/** The real store, and a cloud whose answers the test decides. */
export function schedulerWorld(
  definitions: readonly TaskRecurrence[],
  overrides: Partial<SchedulerOptions> = {},
) {
  // A fresh database for each world, so tests share no rows.
  const connection = SqliteConnection.open(':memory:');
  const store = new AutomationStore(connection);
  const world = {
    /** The right time, which the cloud has. */
    now: Date.parse('2026-01-05T10:00Z'),
    /** How far the computer's clock is ahead of it. */
    ahead: 0,
    scope: SCOPE as LocalDataScope | null,
    definitions,
    /** The ids of those that the cloud lists in a form that nobody here knows. */
    unreadable: [] as readonly string[],
    states: [] as readonly AutomationCheckState[],
    /** Throws to refuse a call of that name. */
    before: (_call: 'list' | 'checks' | 'admit' | 'record', _automationId?: string): unknown => undefined,
    admitted: [] as string[],
    recorded: [] as string[],
    checksRun: 0,
    codes: [] as string[],
  };
  const stepped = steppedScheduler({
    // The scheduler sees the computer's clock, while the fake cloud judges by `world.now` alone.
    now: () => world.now + world.ahead,
    scope: () => world.scope,
    // The local data keeps `SCOPE` even when a test changes `world.scope`, which allows the two to
    // disagree.
    local: () => ({ scope: SCOPE, store, confirmed: () => true }),
    cloud: {
      async listTaskRecurrences(_organization, _branch, _signal, onUnreadable) {
        // Awaited, so `before` can refuse by throwing, or hold the call back with a promise.
        await world.before('list');
        for (const id of world.unreadable) onUnreadable?.({ id });
        return world.definitions.filter(({ id }) => !world.unreadable.includes(id));
      },
      listAutomationChecks: async () => (await world.before('checks'), world.states),
      async admitTemplateAutomationInstance(_organization, { automationId, nominalAt }) {
        await world.before('admit', automationId);
        // With `ahead` at one hour and `now` at 10:00, the scheduler believes it is 11:00, but an
        // occurrence of 10:30 is refused here.
        if (Date.parse(nominalAt) > world.now) throw notDue();
        // The last four characters of the id give the automation's number back, so an id ending in
        // 0007 is logged as 7 and the nominal time.
        world.admitted.push(`${Number(automationId.slice(-4))} ${nominalAt}`);
        return automationInstanceId(automationId, nominalAt);
      },
      async recordAutomationCheck(_organization, { nominalAt }) {
        await world.before('record');
        world.recorded.push(nominalAt);
        return { outcome: 'nothing_new' } as never;
      },
    },
    connectors: async () => new Set(),
    async runCheck() {
      world.checksRun += 1;
      return { ok: true, items: [], toolCalls: 0 };
    },
    changed: () => undefined,
    record: ({ code }) => void world.codes.push(code),
    ...overrides,
  });
  // `Object.assign` returns `world` itself, the object that the fakes read. A spread copy would
  // cut the test's assignments off from the scheduler.
  return Object.assign(world, stepped, { store, connection });
}
