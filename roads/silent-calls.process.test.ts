/*
 * Checks that a backend call without an answer holds up nothing but itself. The first test records
 * which paths a full round of work calls, then repeats the round on a new desktop for each path,
 * with the first call to that path left hanging. Comparing the times with a shortened silence
 * limit shows who waited. The second test starts the whole app with the real limit while the
 * session check stays silent.
 */
import { randomUUID } from 'node:crypto';
import { expect, onTestFinished, test } from 'vitest';
import { PLAIN_TASK, signedInDesktop, type TestDesktop } from '../main/product/testing/desktop.ts';
import { systemScheduler, type Scheduler } from '../main/support/deadline.ts';
import { SILENCE_LIMIT_MS, limitSilence } from '../main/support/silence-limit.ts';
import { testFolder } from '../main/support/testing/folder.ts';
import { startBackend } from '../standins/backend/main.ts';
import { ChatScreen } from './testing/chat.ts';
import { Desktop } from './testing/desktop.ts';

/** How much sooner than for members a silent call ends. */
const HASTE = 3;
/**
 * Runs everything after a third of its delay, so 3000 ms become 1000. The limit used in the test
 * below must be divided by the same number.
 */
const hasty: Scheduler = { schedule: (delay, run) => systemScheduler.schedule(delay / HASTE, run) };

const ANY = { workflowSearch: '', priority: null, taskStatus: null, due: { kind: 'any' } };
const list = { search: '', cursor: null, limit: 50 };
const page = { cursor: null, limit: 50 };
/** What a member may look at. */
const VIEWS: readonly (readonly [string, object])[] = [
  ['tasks.list', { query: { ...list, status: 'open', filters: ANY } }],
  ['tasks.agentResources', {}],
  ['tasks.templates', {}],
  ['projects.list', {}],
  ['workflows.list', { lifecycle: 'active', page }],
  ['library.list', { page }],
  ['library.shares', { direction: 'sent' }],
  ['notifications.list', { refreshCatalog: false }],
  ['directory.list', { ...list, kind: 'members' }],
  ['automations.failures', {}],
  ['system.refreshProductData', {}],
];

/** Everything at once, while the sign-in is being confirmed. Returns how long each took. */
async function work({ ask, session }: TestDesktop): Promise<ReadonlyMap<string, number>> {
  const times = new Map<string, number>();
  // Notes a time only when the call resolves. A rejection passes through Promise.all and fails the
  // whole round.
  const timed = async (name: string, run: () => Promise<unknown>) => {
    const start = performance.now();
    await run();
    times.set(name, performance.now() - start);
  };
  const command = { ...PLAIN_TASK, title: 'Order beans' };
  // All calls start together, so one that waits for the silent call shows up as late too.
  await Promise.all([
    timed('session', () => session.refresh()),
    timed('save', () => ask('tasks.execute', { command }, randomUUID())),
    ...VIEWS.map(([name, payload]) => timed(name, () => ask(name, payload))),
  ]);
  return times;
}

test('whichever call to the backend gets no answer, all else goes on', { timeout: 120_000 }, async () => {
  const backend = await startBackend();
  onTestFinished(() => backend.close());
  const folder = testFolder();
  const open = async (name: string) => {
    const desktop = await signedInDesktop(backend, `${folder}/${name}`, 'mara');
    onTestFinished(() => desktop.close());
    return desktop;
  };
  const kinds = new Set<string>();
  const first = await open('first');
  const send = first.network.fetch;
  first.network.fetch = (url, init) => {
    // Only the path counts, so calls that differ in their query are one kind.
    kinds.add(new URL(url).pathname);
    return send(url, init);
  };
  await work(first);
  // Guards the table below: with few or no paths recorded it would pass while testing next to
  // nothing.
  expect(kinds.size).toBeGreaterThan(12);

  const limit = SILENCE_LIMIT_MS / HASTE;
  const table = [...kinds].map(async (kind, index) => {
    const desktop = await open(String(index));
    // Turns false at the first call to this path, so a repeated call gets through. If it is still
    // true at the end, the path was never called.
    let isSilent = true;
    desktop.network.fetch = limitSilence((url, init) => {
      if (!isSilent || new URL(url).pathname !== kind) return send(url, init);
      isSilent = false;
      // Settles only when the signal aborts, like a connection that stays open without a word.
      return new Promise((_, reject) => {
        init.signal?.addEventListener('abort', () => reject(init.signal?.reason as Error));
      });
    }, hasty);
    const times = await work(desktop);
    // With a limit of 10 seconds, a call is late after 9 and all must be over before 15. That
    // leaves no room for waiting out two silences in a row.
    const late = [...times].filter(([, time]) => time > limit * 0.9).map(([name]) => name);
    const isOver = Math.max(...times.values()) < limit * 1.5;
    return { kind, isSilent, late, isOver };
  });
  for (const row of await Promise.all(table)) {
    expect(row).toMatchObject({ isSilent: false, isOver: true });
    expect(row.late.length, JSON.stringify(row)).toBeLessThanOrEqual(1);
  }
});

test(
  'the window opens while nobody confirms the session, and the models come after a lost answer',
  { timeout: 180_000 },
  async () => {
    const desktop = await Desktop.signedIn('tomas');
    onTestFinished(() => desktop.dispose());
    // Closed first, so that both silences are in place before the app makes its first call.
    await desktop.quit();
    const configuration = '/rest/v1/rpc/check_effective_configuration_revision_with_search';
    for (const path of ['/auth/v1/user', configuration]) {
      await desktop.control.fail({ path, action: { kind: 'silence' } });
    }
    const startedAt = performance.now();
    await desktop.start();
    // Opening in less than nine tenths of the limit means that the window did not wait for the
    // silence to end.
    expect(performance.now() - startedAt).toBeLessThan(SILENCE_LIMIT_MS * 0.9);
    expect(await desktop.page.evaluate('document.body.innerText')).toContain('Getting things ready');
    await desktop.page.find('navigation', 'Navigation');
    await new ChatScreen(desktop.page).openNew();
  },
);
