/*
 * Drives the scheduler pass by pass in a simulated world and checks which runs reach the cloud,
 * which results are recorded and what stays in the local store. The scenarios set the world's
 * definitions, clock or failures, make passes, and compare lists such as admitted, recorded and
 * codes. The before hook sees a call by name and can throw in its place, as a refusal or a lost
 * connection would. The last test leaves the scheduler aside and checks how a refusal becomes the
 * failure that the member sees.
 */
import { setImmediate } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { mapCloudError } from '../../cloud/errors.ts';
import type { AutomationCheckState } from '../../contracts/automations/check.ts';
import type { TaskRecurrence } from '../../contracts/automations/recurrence.ts';
import { uuid } from '../../support/testing/uuid.ts';
import { raceSignal } from '../../support/wait.ts';
import { automationAdmissionFailure } from '../admission.ts';
import type { SchedulerOptions } from '../scheduler.ts';
import { automation, offline, schedulerWorld, SCOPE } from '../testing/world.ts';

const HOUR = 3_600_000;
const DAY = 24 * HOUR;
const MONDAY = '2026-01-05T09:00:00.000Z';
const refusal = (status: number, code: string, message: string) =>
  mapCloudError(status, { code, message }, '');
/**
 * Makes a before hook that throws for one kind of call. Without an id it matches whatever
 * automation the call concerns, since the comparison then sets automationId against itself.
 */
const fails = (name: string, error: Error, id?: string) => (call: string, automationId?: string) => {
  if (call === name && (id ?? automationId) === automationId) throw error;
};

const approval = {
  state: 'approved',
  fingerprint: 'a'.repeat(64),
  runsFrom: null,
  automatic: false,
  setUpByName: null,
} as const;
const CHECKED = automation(1, {
  check: {
    mode: 'batch',
    onFailure: 'run',
    startFrom: MONDAY,
    lookbackDays: 7,
    tools: [],
    consecutiveFailures: 0,
    lastOutcome: null,
    lastRunAt: null,
  },
});
/**
 * Belongs to revision 1 of the automation, so a test can make it stale by changing either
 * revision.
 */
const STATE = { automationId: uuid(1), revision: 1, cursorRevision: 0 } as AutomationCheckState;

test('only the latest missed run is made, once, and the scheduler sleeps until the next', async () => {
  const world = schedulerWorld([automation(1)]);
  expect(await world.pass()).toBe(60_000);
  await world.pass();
  expect(world.admitted).toEqual([`1 ${MONDAY}`]);
  expect(world.store.readInstances(SCOPE).items).toEqual([]);
  // Twenty seconds before Tuesday's run, which is less than the ceiling of one minute and so is
  // returned as it is.
  world.now = Date.parse(MONDAY) + DAY - 20_000;
  expect(await world.pass()).toBe(20_000);
  expect(world.admitted).toHaveLength(1);
});

test('an automation that cannot be read for a while holds up no other, and its run is not made twice', async () => {
  const world = schedulerWorld([automation(1), automation(2)]);
  world.unreadable = [uuid(2)];
  await world.pass();
  expect(world.admitted).toEqual([`1 ${MONDAY}`]);
  // Automation 1 now drops out after its run was made. Its return in the third pass must not look
  // like a new automation with a missed run.
  world.unreadable = [uuid(1)];
  await world.pass();
  world.unreadable = [];
  await world.pass();
  expect(world.admitted).toEqual([`1 ${MONDAY}`, `2 ${MONDAY}`]);
});

// Each row alone holds back the run of 09:00. The two times of 09:30 lie after it, and a next run
// on Tuesday means that Monday's has been dealt with.
test.each<[string, Partial<TaskRecurrence>]>([
  ['is off', { active: false }],
  ['is a colleague’s', { ownerId: uuid(7) }],
  ['waits for approval', { approval: { ...approval, state: 'waiting' } }],
  ['was approved without its missed run', { approval: { ...approval, runsFrom: '2026-01-05T09:30:00Z' } }],
  ['was changed after the run', { effectiveAt: '2026-01-05T09:30:00Z' }],
  ['ran on another computer', { nextRunAt: '2026-01-06T09:00:00Z' }],
])('nothing starts of an automation that %s', async (_name, fields) => {
  // Automation 2 is approved and due, so its run shows that the pass did work and that only
  // automation 1 was held back.
  const world = schedulerWorld([automation(1, fields), automation(2, { approval })]);
  await world.pass();
  expect(world.admitted).toEqual([`2 ${MONDAY}`]);
});

test('an automation never runs without its check', async () => {
  // Three obstacles in turn: the checks cannot be read, the state belongs to another revision, or
  // the automations cannot be listed. None may start a check or leave a run in the local store.
  const world = schedulerWorld([CHECKED]);
  world.before = fails('checks', refusal(400, 'XX', 'Unreadable'));
  await world.pass();
  world.before = () => undefined;
  world.states = [{ ...STATE, revision: 2 }];
  await world.pass();
  world.states = [STATE];
  world.before = fails('list', offline());
  await world.pass();
  expect([world.checksRun, world.store.readInstances(SCOPE).items]).toEqual([0, []]);

  world.before = () => undefined;
  await world.pass();
  await world.pass();
  expect(world).toMatchObject({ checksRun: 1, recorded: [MONDAY], admitted: [] });
});

test('a result that could not be recorded is recorded again, and the check is not run again', async () => {
  const world = Object.assign(schedulerWorld([CHECKED]), {
    states: [STATE],
    before: fails('record', offline()),
  });
  // Both passes fail to record. The result has to outlive them, because running the check again
  // could repeat what its tools do.
  await world.pass();
  await world.pass();
  world.before = fails('nothing', offline());
  await world.pass();
  expect(world).toMatchObject({ checksRun: 1, recorded: [MONDAY] });
});

test('a slow check holds up no other automation, and is recorded once it is done', async () => {
  const done = Promise.withResolvers<void>();
  const runCheck = vi.fn<SchedulerOptions['runCheck']>(async () => {
    await done.promise;
    return { ok: true, items: [], toolCalls: 0 };
  });
  const everyHour = { ...CHECKED, schedule: { kind: 'cron', expression: '0 * * * *' } } as const;
  const world = schedulerWorld([everyHour, automation(2)], { runCheck });
  world.states = [STATE];
  await world.pass();
  expect(world).toMatchObject({ admitted: [`2 ${MONDAY}`], recorded: [] });
  // The hourly run of 11:00 is now due as well, but it waits for the check of 10:00. Automation 3
  // is admitted meanwhile.
  world.now += 3_600_000;
  world.definitions = [everyHour, automation(2), automation(3)];
  await world.pass();
  expect(world.admitted).toEqual([`2 ${MONDAY}`, `3 ${MONDAY}`]);
  done.resolve();
  await vi.waitFor(() => expect(world.recorded).toEqual(['2026-01-05T10:00:00.000Z']));
  await world.pass();
  expect(world.recorded).toEqual(['2026-01-05T10:00:00.000Z', '2026-01-05T11:00:00.000Z']);
});

// Both rows interrupt the running pass. With the definition unchanged the check goes on and is
// recorded; with revision 2 its signal is aborted and its result is dropped.
test.each([
  ['another automation is', {}, { stopped: false, recorded: [MONDAY] }],
  ['its automation is', { revision: 2 }, { stopped: true, recorded: [] }],
])('a check that is at work when %s changed is not begun anew', async (_what, change, expected) => {
  const [begun, ended] = [Promise.withResolvers<AbortSignal>(), Promise.withResolvers<void>()];
  const runCheck = vi.fn<SchedulerOptions['runCheck']>(async (_due, signal) => {
    begun.resolve(signal);
    await raceSignal(ended.promise, signal);
    return { ok: true, items: [], toolCalls: 0 };
  });
  const world = Object.assign(schedulerWorld([CHECKED], { runCheck }), { states: [STATE] });
  const asleep = world.pass();
  const signal = await begun.promise;
  world.definitions = [{ ...CHECKED, ...change }];
  world.scheduler.invalidate();
  // Lets promises that are already settled take effect, so the invalidation is acted on before the
  // check ends.
  await setImmediate();
  ended.resolve();
  await asleep;
  expect({ stopped: signal.aborted, recorded: world.recorded }).toEqual(expected);
  expect(runCheck).toHaveBeenCalledOnce();
});

test('runs that the backend cannot digest hold up no other', async () => {
  const world = schedulerWorld([1, 2, 3].map((number) => automation(number)));
  // For automation 3 this is false and nothing is thrown; for the others every admission fails.
  world.before = (call, id) => id !== uuid(3) && fails('admit', refusal(500, 'XX000', 'Broken'))(call);
  await world.pass();
  // The scheduler gives this code when an error cuts a pass short, so automation 3 is only asked
  // for after the next pass.
  expect(world.codes).toContain('automation_reconcile_failed');
  await world.pass();
  expect(world.admitted).toEqual([`3 ${MONDAY}`]);
  world.before = () => undefined;
  await world.pass();
  expect(world.admitted).toHaveLength(3);
});

test.each([8, 365 * 24])(
  'a clock that was %d hours ahead neither silences an automation nor leaves a task',
  async (hours) => {
    // Due at half past each hour. The passes with the clock ahead see runs that by the true time
    // are still to come, by 8 hours or by a year.
    const world = schedulerWorld([automation(1, { schedule: { kind: 'cron', expression: '30 * * * *' } })]);
    await world.pass();
    world.ahead = hours * HOUR;
    await world.pass();
    world.ahead = 0;
    await world.pass();
    for (const _hour of [10, 11, 12]) {
      await world.pass();
      await world.pass();
      world.now += HOUR;
    }
    // Half past 9, 10 and 11: for 9 the sum gives 0.5 hours after 09:00. The set tolerates a run
    // that is admitted again.
    expect([...new Set(world.admitted)]).toEqual(
      [9, 10, 11].map((hour) => `1 ${new Date(Date.parse(MONDAY) + (hour - 8.5) * HOUR).toISOString()}`),
    );
    expect(world.store.records(SCOPE, 'tasks')).toEqual([]);
  },
);

test('a refused run waits for the member, who can retry it and dismiss it', async () => {
  const world = schedulerWorld([automation(1)]);
  const { store } = world;
  world.before = fails('admit', refusal(403, '42501', 'not_allowed'));
  await world.pass();
  const [failed] = store.failures(SCOPE);
  expect([failed, store.records(SCOPE, 'tasks')]).toMatchObject([{ reason: 'access', revision: 1 }, []]);
  const resolve = (action: 'retry' | 'dismiss', expectedRevision: number) =>
    store.resolve(SCOPE, { instanceId: failed!.instanceId, expectedRevision, action });
  resolve('retry', 1);
  expect(store.records(SCOPE, 'tasks')).toHaveLength(1);
  await world.pass();
  // The failure is at revision 2 by now, so an answer meant for revision 1 is refused.
  expect(() => resolve('retry', 1)).toThrow('Automation occurrence changed');
  resolve('dismiss', 2);
  resolve('dismiss', 2);

  // Also without its checkpoint, the run is not made again.
  store.replace(SCOPE, []);
  world.before = () => undefined;
  await world.pass();
  expect([world.admitted, store.failures(SCOPE)]).toEqual([[], []]);
  // The dismissed run stays as a row without its template, which still marks it as dealt with once
  // the checkpoint is gone.
  expect(store.readInstances(SCOPE).items[0]?.definition.templateSnapshot).toBeNull();
});

test('a missing connector, a broken template and a damaged row each concern one automation', async () => {
  const configured = (number: number, configuration: object) =>
    automation(number, {
      templateSnapshot: {
        branch: { id: uuid(9003), revision: 1 },
        content: { agent_configuration: configuration },
      },
    });
  const world = schedulerWorld([
    configured(1, { connector_server_ids: [uuid(50)] }),
    configured(2, { template_deadline: 'soon' }),
    automation(3),
  ]);
  const scope = `${SCOPE.accountId}:${SCOPE.organizationId}`;
  world.connection.run("INSERT INTO template_automation_outbox VALUES (@scope, 'x', 'y', '{', 0)", { scope });
  await world.pass();
  expect(world.admitted).toEqual([`3 ${MONDAY}`]);
  expect(world.store.failures(SCOPE)).toMatchObject([{ reason: 'connector', canRetry: true }]);
  expect(world.codes).toEqual([
    'automation_occurrence_skipped_connector',
    'automation_definition_failed',
    'automation_instance_malformed',
  ]);
});

test('wakes during a pass make one more, and a sign-out ends it without a word', async () => {
  const world = schedulerWorld([automation(1)]);
  let lists = 0;
  world.before = async (call) => {
    // Only the first listing wakes the scheduler, or each new pass would call for another.
    if (call === 'list' && ++lists === 1) for (let wakes = 0; wakes < 5; wakes += 1) world.scheduler.wake();
  };
  await world.pass();
  expect(lists).toBe(2);

  world.now += DAY;
  // The member signs out while the admission is under way. The run stays unsynced in the store,
  // and nothing is reported.
  world.before = (call) => call === 'admit' && (world.scope = null);
  await world.pass();
  expect([world.codes, world.store.readInstances(SCOPE).items]).toMatchObject([[], [{ synced: false }]]);
});

// Null stands for a failure that is not put to the member. The first row has the code of a
// rejection, but its status of 503 decides. A field is named when the template has it: Customer is
// in the content below, Other is not.
test.each([
  [refusal(503, '22023', 'x'), null],
  [refusal(400, '23514', 'automation_occurrence_not_due'), null],
  [refusal(409, 'PT409', 'x'), null],
  [refusal(400, '22023', 'automation_occurrence_rejected'), { reason: 'invalid', canRetry: false }],
  [refusal(403, '42501', 'automation_template_unavailable'), { reason: 'template' }],
  [refusal(400, '22023', 'flow_cycle'), { reason: 'configuration', issue: 'dependency_cycle' }],
  [
    refusal(400, '23514', 'entity_required_field: Customer'),
    { reason: 'configuration', issue: 'missing_entity_field', fieldName: 'Customer' },
  ],
  [
    refusal(400, '23514', 'entity_field_type: Other'),
    { reason: 'configuration', issue: 'invalid_entity_field' },
  ],
])('%s is %j', (error, expected) => {
  const content = {
    definition: { settings: { workflow_board: { entity: { fields: [{ name: 'Customer' }] } } } },
  };
  expect(automationAdmissionFailure(error, { branch: {}, content })).toEqual(
    expected && { canRetry: true, canDismiss: true, ...expected },
  );
});
