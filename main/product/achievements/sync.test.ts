import { randomUUID } from 'node:crypto';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { startBackend } from '../../../standins/backend/main.ts';
import { AchievementSyncError, type AchievementSyncRequest } from '../../cloud/edge.ts';
import { testFolder } from '../../support/testing/folder.ts';
import { ManualScheduler } from '../../support/testing/scheduler.ts';
import { PLAIN_TASK, signedInDesktop, type TestDesktop } from '../testing/desktop.ts';
import { AchievementSyncScheduler } from './sync.ts';
import { TestMember } from './testing/member.ts';

const MINUTE = 60_000;

afterEach(() => vi.useRealTimers());

/** Runs one attempt at once, however long it would have waited. */
async function synchronize({ application, localData, session, cloud }: TestDesktop, hoursLater: number) {
  const scheduler = new ManualScheduler();
  const delivery = { sync: vi.fn(cloud.achievements.sync.bind(cloud.achievements)) };
  // Earlier attempts leave their times in the store, so later calls must start past them: 1 hour
  // clears a first retry of about 15 minutes, and 25 hours clear the 24 between restores.
  let now = Date.now() + hoursLater * 60 * MINUTE;
  const achievements = application.achievementService;
  const sync = new AchievementSyncScheduler({
    achievements,
    localData,
    session,
    delivery,
    scheduler,
    now: () => now,
  });
  sync.start();
  await expect.poll(() => scheduler.delays).not.toEqual([]);
  const [wait = 0] = scheduler.delays;
  // The clock must move with the timer, or the plan would find its time not yet reached and wait
  // again.
  now += wait;
  // An attempt already due has gone out by now, and the first delay is then its request deadline,
  // which must not be fired.
  if (delivery.sync.mock.calls.length === 0) await scheduler.expire(wait);
  // Success and failure both put the next wake at least 15 minutes off, so such a delay shows that
  // the attempt has ended.
  await expect.poll(() => Math.max(...scheduler.delays)).toBeGreaterThanOrEqual(15 * MINUTE);
  sync.stop();
}

test('an unlock outlives a sign-out and an outage, and reaches the other device without a second celebration', async () => {
  const backend = await startBackend();
  const [laptop, desk] = (await Promise.all(
    [testFolder(), testFolder()].map((folder) => signedInDesktop(backend, folder, 'mara')),
  )) as [TestDesktop, TestDesktop];
  onTestFinished(async () => {
    await Promise.all([laptop.close(), desk.close()]);
    await backend.close();
  });
  const created = async (device: TestDesktop) =>
    (await device.ask('achievements.list', {})).value.find(
      ({ key }: { key: string }) => key === 'task_created',
    );
  const create = async (device: TestDesktop) =>
    expect(
      await device.ask('tasks.execute', { command: { ...PLAIN_TASK, title: 'Roast' } }, randomUUID()),
    ).toMatchObject({
      ok: true,
    });

  await create(laptop);
  await laptop.ask('auth.signOut', {});
  await laptop.ask('auth.signInWithPassword', {
    email: backend.members[0]?.email,
    password: backend.password,
  });
  await laptop.ask('auth.selectOrganization', { organizationId: laptop.organizationId });
  await laptop.refresh();
  expect(await created(laptop)).toMatchObject({ pendingCelebration: true });

  const online = laptop.network.fetch;
  laptop.network.fetch = () => Promise.reject(new TypeError('fetch failed'));
  await synchronize(laptop, 0);
  await synchronize(desk, 0);
  expect(await created(desk)).toMatchObject({ unlockedAt: null });

  laptop.network.fetch = online;
  await synchronize(laptop, 1);
  await synchronize(desk, 25);
  expect(await created(desk)).toMatchObject({ unlockedAt: expect.any(String), pendingCelebration: false });
  // A task made on the desk itself meets the imported unlock and must not bring the celebration
  // back.
  await create(desk);
  expect(await created(desk)).toMatchObject({ pendingCelebration: false });
});

function withOneUnlock(answer: (request: AchievementSyncRequest) => Promise<unknown>) {
  const member = new TestMember();
  vi.useFakeTimers({ now: member.now });
  member.chat();
  const attempts: number[] = [];
  const sync = new AchievementSyncScheduler({
    achievements: member.service,
    localData: { snapshot: { phase: 'fresh' } as never, subscribe: () => () => undefined },
    session: member.session as never,
    delivery: {
      sync: (request) => {
        // Rounding hides the 3-second deadline of an unanswered request: 20 minutes and 3 seconds
        // count as 20.
        attempts.push(Math.round((Date.now() - member.now) / MINUTE));
        return answer(request) as never;
      },
    },
    random: () => 0,
  });
  sync.start();
  onTestFinished(() => sync.stop());
  return { member, attempts };
}

const refused =
  (status: number, retryAfter: number | null = null) =>
  () =>
    Promise.reject(new AchievementSyncError(status, { retryAfter }));
const accepted =
  (hasMore: boolean) =>
  async ({ items }: AchievementSyncRequest) => ({ acknowledged: items, unlocks: [], hasMore });

// An outage doubles the gap from 15 minutes until 6 hours cap it: 5 + 15 = 20, then + 30 = 50, and
// at last 470 + 360 = 830. An answer in parts leaves the restore unfinished, so it goes on every
// 15 minutes; a finished one rests for 1440.
test.each([
  ['accepted', accepted(false), 1500, [5, 1445]],
  ['answered in parts', accepted(true), 40, [5, 20, 35]],
  ['an outage', refused(503), 1200, [5, 20, 50, 110, 230, 470, 830, 1190]],
  ['no answer', () => new Promise(() => undefined), 60, [5, 20, 50]],
  ['told to wait ten hours', refused(429, 600 * MINUTE), 700, [5, 605]],
  ['a lost membership', refused(403), 3000, [5]],
])('the minutes of the attempts: %s', async (_case, answer, minutes, expected) => {
  const { attempts } = withOneUnlock(answer);
  await vi.advanceTimersByTimeAsync(minutes * MINUTE);
  expect(attempts).toEqual(expected);
});

test('a clock that ran ahead puts off neither the next achievement nor its delivery', async () => {
  const { member, attempts } = withOneUnlock(accepted(false));
  await vi.advanceTimersByTimeAsync(10 * MINUTE);
  member.celebrate();
  // The stored times now lie about 30 days ahead; taken as they stand, they would hold back the
  // second attempt by as much.
  member.now -= 30 * 24 * 60 * MINUTE;
  vi.setSystemTime(member.now);
  member.chat({ tools: ['read'] });
  expect(member.unlocked).toContain('first_tool');
  await vi.advanceTimersByTimeAsync(10 * MINUTE);
  expect(attempts).toHaveLength(2);
});

test('nothing is sent while a chat runs, and a damaged row is sent all the same', async () => {
  const answer = vi.fn(accepted(false));
  const { member, attempts } = withOneUnlock(answer);
  // The batch is read when an attempt starts, not when it is planned, so the attempt meets this
  // damaged row.
  member.connection.run(`UPDATE achievement_sync_outbox SET payload_json = '{}'`);
  member.prompt('long');
  await vi.advanceTimersByTimeAsync(60 * MINUTE);
  // The planned minute 5 has long passed, so the attempt goes out as soon as the chat ends.
  member.reply('long');
  await vi.advanceTimersByTimeAsync(MINUTE);
  expect(attempts).toEqual([60]);
  expect(answer.mock.calls[0]?.[0].items).toMatchObject([{ key: 'first_run', sourceClass: 'desktop_run' }]);
});
