// A computer that sleeps, goes offline, restarts and has its clock set wrong, against the local backend.
import { randomUUID } from 'node:crypto';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { startBackend } from '../../../standins/backend/main.ts';
import { Desktop } from '../../../standins/backend/testing/desktop.ts';
import { CloudSupabaseClient } from '../../cloud-client/client.ts';
import type { TaskRecurrenceSchedule } from '../../contracts/automations/recurrence.ts';
import { AutomationStore } from '../../local-data/automations.ts';
import { SqliteConnection } from '../../local-data/sqlite.ts';
import { automationInstanceId } from '../../support/occurrence-ids.ts';
import { testFolder } from '../../support/testing/folder.ts';
import { steppedScheduler } from '../testing/world.ts';

/**
 * Each named minute, and each zone's offset, falls on a quarter of an hour, so steps of this size
 * miss none.
 */
const QUARTER = 900_000;
const HOUR = 3_600_000;
const DAY = 24 * HOUR;

/** Each with its own statement of the local minutes that it names, as "Mon 2026-01-05 09:00". */
const SCHEDULES: readonly (readonly [zone: string, TaskRecurrenceSchedule, RegExp])[] = [
  ['Europe/Berlin', { kind: 'cron', expression: '30 2 * * *' }, / 02:30$/],
  ['America/St_Johns', { kind: 'weekly', every: 1, days: [3, 7], time: '01:30' }, /^(Wed|Sun) .* 01:30$/],
  ['Australia/Lord_Howe', { kind: 'cron', expression: '15 2,14 * * *' }, / (02|14):15$/],
  ['Asia/Kolkata', { kind: 'monthly', days: [1, 15, 31], time: '00:00' }, /-(01|15|31) 00:00$/],
];

/** Watches the zone's clock instead of computing: a run is when it first reaches or passes a named minute. */
function watchedRuns(timeZone: string, named: RegExp, from: number, until: number): number[] {
  // The Swedish format puts date and time in ISO order, so with a T and a Z it parses as if it
  // were UTC. Wall times thus become plain numbers that can be compared and stepped.
  const clock = new Intl.DateTimeFormat('sv-SE', { timeZone, dateStyle: 'short', timeStyle: 'short' });
  const shown = (instant: number) => Date.parse(`${clock.format(instant).replace(' ', 'T')}Z`);
  const label = (wall: number) =>
    `${new Date(wall).toUTCString().slice(0, 3)} ${new Date(wall).toISOString().slice(0, 16).replace('T', ' ')}`;
  const runs = new Set<number>();
  for (let instant = from + QUARTER, reached = shown(from); instant <= until; instant += QUARTER) {
    // When clocks go forward, reached steps through the skipped minutes at one instant: if the
    // wall goes from 01:45 to 03:00, a run named 02:30 falls on the instant of 03:00. When they go
    // back, the loop rests until the wall passes its highest mark, so a repeated 02:30 gives no
    // second run.
    for (const now = shown(instant); reached < now;) {
      reached += QUARTER;
      if (named.test(label(reached))) runs.add(instant);
    }
  }
  return [...runs];
}

async function simulate(start: number, days: number, seed: number) {
  let state = seed;
  // A Lehmer generator, so the same seed gives the same numbers. The products stay below 2 to the
  // 53rd and are exact, and a seed of 0 would yield nothing but 0.
  const random = () => (state = (state * 48_271) % 2_147_483_647) / 2_147_483_647;
  // The backend goes by now alone, while the computer adds skew, so only the computer's clock is
  // ever wrong.
  const life = { now: start, skew: 0, offlineUntil: 0, losesReplies: false };
  const backend = await startBackend({ now: () => life.now });
  onTestFinished(() => backend.close());
  const member = new Desktop(backend);
  let grant: readonly [string, object] = [
    'password',
    { email: 'tomas@northfold.example', password: backend.password },
  ];
  const renewSession = async () => {
    const { body } = await member.call('POST', `/auth/v1/token?grant_type=${grant[0]}`, grant[1]);
    member.token = body.access_token;
    grant = ['refresh_token', { refresh_token: body.refresh_token }];
  };
  await renewSession();
  const organizationId = await member.organizationId();
  const scope = {
    organizationId,
    accountId: backend.members.find(({ email }) => email.startsWith('tomas@'))!.id,
  };
  const { collaboration: cloud } = new CloudSupabaseClient({
    supabaseUrl: backend.origin,
    publishableKey: backend.publishableKey,
    memberSurface: true,
    getAccessToken: async () => member.token ?? '',
    async fetch(url, init) {
      if (life.now < life.offlineUntil) throw new TypeError('fetch failed');
      const response = await fetch(url, init);
      // Unlike the outage above, this comes after the backend has answered: the run may be
      // admitted although the computer sees a failure, so its next try must not make a second
      // task.
      if (life.losesReplies && url.includes('admit_') && random() < 0.1) throw new TypeError('fetch failed');
      return response;
    },
  });
  const [template] = await member.rows('task_templates', {
    select: 'library_branch_id,revision',
    title: 'eq.Weekly stock check',
  });
  const automations = [];
  for (const [timeZone, schedule, named] of SCHEDULES) {
    const { id } = await cloud.saveTaskRecurrence(
      organizationId,
      {
        action: 'save',
        automationId: null,
        expectedRevision: null,
        templateBranchId: template.library_branch_id,
        expectedTemplateRevision: template.revision,
        schedule,
        timeZone,
        active: true,
        dueAfterDays: null,
        dueDayKind: 'calendar',
      },
      randomUUID(),
    );
    // Ten days of margin, since the last round can end up to 4 days and 6 hours after the planned
    // end.
    const runs = watchedRuns(timeZone, named, start, start + (days + 10) * DAY);
    automations.push({ id, runs, calledFor: new Set<number>() });
  }

  const file = path.join(testFolder(), 'device.sqlite');
  // Each boot opens the same file, so what the store has kept outlives a restart, while what the
  // scheduler holds in memory is lost.
  const boot = () => {
    const connection = SqliteConnection.open(file);
    connection.exec('PRAGMA synchronous = OFF');
    const store = new AutomationStore(connection);
    const stepped = steppedScheduler({
      now: () => life.now + life.skew,
      scope: () => scope,
      local: () => ({ scope, store, confirmed: () => true }),
      cloud,
      connectors: async () => new Set(),
      runCheck: () => Promise.reject(new Error('No automation has a check.')),
      changed: () => undefined,
      record: () => undefined,
    });
    return { ...stepped, store, end: () => (stepped.scheduler.stop(), connection.close()) };
  };
  let computer = boot();
  await computer.pass();
  const events = { restarts: 0, sleeps: 0, outages: 0, jumps: 0 };
  life.losesReplies = true;
  while (life.now < start + days * DAY) {
    const chance = random();
    life.skew = 0;
    life.now += Math.ceil(random() * 6 * HOUR);
    // At most one trouble per round: in 3 of 100 a long sleep, in 2 an outage, in 5 a wrong clock
    // and in 10 a restart. The wrong clocks take turns, so four jumps cover all four.
    if (chance < 0.03)
      [life.now, events.sleeps] = [life.now + Math.ceil(random() * 4 * DAY), events.sleeps + 1];
    else if (chance < 0.05)
      [life.offlineUntil, events.outages] = [life.now + random() * 3 * DAY, events.outages + 1];
    else if (chance < 0.1)
      [life.skew, events.jumps] = [[-400 * DAY, -HOUR, HOUR, 400 * DAY][events.jumps % 4]!, events.jumps + 1];
    else if (chance < 0.2) {
      computer.end();
      computer = boot();
      events.restarts += 1;
    }
    await renewSession();
    await computer.pass();
    // Whatever was the latest run at a moment when the computer looked, by its own clock. Next year's cannot be admitted.
    for (const { runs, calledFor } of life.skew > DAY ? [] : automations) {
      const latest = runs.findLast((run) => run <= life.now + life.skew);
      // Math.max of an empty set is -Infinity, so the first run found counts. A clock set back can
      // find an older run, which is not added.
      if (latest !== undefined && latest > Math.max(...calledFor)) calledFor.add(latest);
    }
  }
  Object.assign(life, { offlineUntil: 0, losesReplies: false, skew: 0 });
  await computer.pass();
  const failures = computer.store.failures(scope);
  computer.end();

  const tasks: string[] = [];
  const query = {
    select: 'id',
    title: 'eq.Weekly stock check',
    owner_id: `eq.${scope.accountId}`,
    order: 'id.asc',
  };
  // Pages by id: each query asks for ids above the last one seen, until a page is empty.
  for (let page = await member.rows('tasks', query); page.length > 0;) {
    tasks.push(...page.map(({ id }) => id));
    page = await member.rows('tasks', { ...query, id: `gt.${tasks.at(-1)}` });
  }
  // The last pass also calls for the latest run. Runs that a fast clock saw too early, and whose
  // time has not come, are left out.
  const expected = automations.flatMap(({ id, runs, calledFor }) =>
    [...calledFor.add(runs.findLast((run) => run <= life.now)!)]
      .filter((run) => run <= life.now)
      .map((run) => automationInstanceId(id, new Date(run).toISOString())),
  );
  expect(failures).toEqual([]);
  // Ids follow from the automation and the time of the run, so equal lists mean that no run is
  // missing, doubled or made up.
  expect(tasks).toEqual(expected.toSorted());
  return { ...events, admitted: tasks.length };
}

test('over two weeks with changes of the clocks, each run that is called for is admitted exactly once', async () => {
  // Berlin's clocks go forward and Lord Howe's go back within these days.
  expect((await simulate(Date.parse('2026-03-25T00:00Z'), 14, 7)).admitted).toBeGreaterThan(25);
});

test.runIf(process.env['OSTREL_TRIALS'] === 'full')(
  'trial: over a year, each run that is called for is admitted exactly once',
  async () => {
    const seen = await simulate(Date.parse('2026-01-01T00:00Z'), 365, 2026);
    console.info(seen);
    // The counts of troubles are included, so a quiet year fails the trial as well.
    expect(Math.min(...Object.values(seen))).toBeGreaterThan(10);
  },
  600_000,
);
