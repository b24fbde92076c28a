/*
 * Checks that retention applies each member's own `keepDays` on a shared computer, and that the
 * settings follower behind it never mixes up members. `sharedComputer` joins a real follower to
 * the service and stores old meetings for two members. A test signs someone in, settles that load
 * by hand, then runs retention or reads the follower. Deleted meetings do not come back, so the
 * steps within a test build on each other.
 */
import { expect, test } from 'vitest';
import {
  DEFAULT_MEETING_SETTINGS,
  type MeetingSettings,
} from '../../contracts/product-api/settings/meeting-settings.ts';
import { ListenerSet } from '../../contracts/values/listeners.ts';
import { DAY_MS } from '../../contracts/values/wall-time.ts';
import type { MeetingScope } from '../store/meeting.ts';
import { JONAS, MARA, meetingsHarness } from '../testing/harness.ts';
import { followMeetingSettings } from './settings-follower.ts';

const keeping = (keepDays: MeetingSettings['keepDays']) => ({ ...DEFAULT_MEETING_SETTINGS, keepDays });

/** Mara and Jonas each have a meeting from 40, 100 and 400 days ago. Nobody is signed in. */
async function sharedComputer() {
  // `follower` is declared further down, so this callback must not run before that line has;
  // reading it earlier would throw.
  const harness = await meetingsHarness({ keepDays: (scope) => follower.loadedFor(scope)?.keepDays ?? null });
  const { service, store, world } = harness;
  world.scope = null;
  for (const scope of [MARA, JONAS]) {
    for (const days of [40, 100, 400]) {
      const [id, startedAt] = [
        `${scope.accountId}-${days}`,
        new Date(world.now - days * DAY_MS).toISOString(),
      ];
      store.create(
        { id, scope, startedAt, title: id, eventId: null, scheduledEndAt: null, attendees: [] },
        startedAt,
      );
      // Active meetings are never deleted whatever their age, so these are moved to a finished
      // state that retention may remove.
      store.transition(id, 'failed', startedAt);
    }
  }
  const scopeChanges = new ListenerSet<void>();
  const saves = new ListenerSet<{ scope: MeetingScope; settings: MeetingSettings }>();
  let load = Promise.withResolvers<MeetingSettings>();
  const causes: string[] = [];
  const follower = followMeetingSettings(
    {
      scope: () => world.scope,
      loadSettings: () => load.promise,
      subscribeScope: (listener) => scopeChanges.add(listener),
      subscribeSettings: (listener) => saves.add(listener),
      diagnostics: { record: (code) => harness.seen.codes.push(code) },
    },
    (cause) => causes.push(cause),
  );
  return {
    follower,
    causes,
    saves,
    codes: harness.seen.codes,
    /** Returns the load of that member's settings. */
    signIn: (scope: MeetingScope | null) => {
      world.scope = scope;
      // The new promise must be in place before the listeners are notified, because the follower
      // asks for the settings during that call.
      load = Promise.withResolvers();
      scopeChanges.notify();
      return load;
    },
    keptAfterRetention: () => {
      service.runRetention();
      return store
        .listByStatus(['failed'])
        .map(({ id }) => id)
        .toSorted();
    },
  };
}

test('one member’s setting never deletes another’s meetings, and the default deletes nobody’s', async () => {
  const { codes, follower, signIn, keptAfterRetention } = await sharedComputer();
  // No settings are loaded, yet the 400-day meetings go while those of 100 days stay. Ids sort as
  // text, which puts 100 before 40.
  expect(keptAfterRetention()).toEqual(['jonas-100', 'jonas-40', 'mara-100', 'mara-40']);

  signIn(JONAS).resolve(keeping(30));
  await expect.poll(() => follower.loadedFor(JONAS)).toBeTruthy();
  expect(keptAfterRetention()).toEqual(['mara-100', 'mara-40']);

  const load = signIn(MARA);
  // While her load is pending, and again after it fails, no `keepDays` is known for Mara, so her
  // 100-day meeting stays. Only the loaded 90 days remove it.
  expect(keptAfterRetention()).toEqual(['mara-100', 'mara-40']);
  load.reject(new Error('unreadable'));
  await expect.poll(() => codes).toContain('meeting-settings-load-failed');
  expect(keptAfterRetention()).toEqual(['mara-100', 'mara-40']);

  signIn(MARA).resolve(keeping(90));
  await expect.poll(() => follower.loadedFor(MARA)).toBeTruthy();
  expect(keptAfterRetention()).toEqual(['mara-40']);
});

test('settings saved during a load stay in force', async () => {
  const { follower, saves, signIn } = await sharedComputer();
  const load = signIn(MARA);
  saves.notify({ scope: MARA, settings: keeping(365) });
  load.resolve(keeping(30));
  // The follower awaited this same promise first, so it has already handled the result when the
  // test goes on. The save raised the generation, so the loaded 30 is dropped.
  await load.promise;
  expect(follower.current().keepDays).toBe(365);
});

test('every sign-in is reported, even when the settings are known already or cannot be read', async () => {
  const { causes, signIn } = await sharedComputer();
  signIn(MARA).resolve(keeping(30));
  // Each sign-in is awaited before the next, since a newer one would make the pending load stale
  // and it would go unreported.
  await expect.poll(() => causes).toHaveLength(1);
  signIn(null);
  signIn(MARA).resolve(keeping(30));
  await expect.poll(() => causes).toHaveLength(2);
  signIn(JONAS).reject(new Error('unreadable'));
  await expect.poll(() => causes).toHaveLength(3);
  expect(causes).toEqual(['loaded', 'loaded', 'failed']);
});

test('a load for the member in between does not replace the settings of the one who came back', async () => {
  const { follower, signIn } = await sharedComputer();
  signIn(MARA).resolve(keeping(30));
  await expect.poll(() => follower.loadedFor(MARA)).toBeTruthy();
  const between = signIn(JONAS);
  // This load is left pending. Returning raises the generation again, so Jonas's late answer is
  // ignored and Mara's 30 days from before still apply.
  signIn(MARA);
  between.resolve(keeping(365));
  await between.promise;
  expect(follower.current().keepDays).toBe(30);
});
