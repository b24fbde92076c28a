/*
 * Tests the health record against a real session controller and local data, with the engine, proxy
 * and start-up replaced by plain objects. Each test changes one of these sources and reads the
 * record again, through a direct load or a subscribed listener. The last test is separate and
 * covers how the address of the web application follows from that of the backend.
 */
import { expect, test, vi } from 'vitest';
import { MEMBER, STRANGER, sessionFixture } from '../cloud/testing/session-fixture.ts';
import { parseRuntimeHealth } from '../contracts/product-api/system/runtime-health.ts';
import { DesktopRuntimeHealthAdapter } from './runtime-health.ts';
import { SCOPE } from './testing/application.ts';
import { TestLocalData } from './testing/local-data.ts';
import { webApplicationOrigin } from './web-origin.ts';

function fixture() {
  const { auth, controller, time } = sessionFixture({ minutesLeft: 60 });
  const localData = new TestLocalData();
  // Handed to the adapter as its snapshot and also returned, so a test can change it in place and
  // the next load sees it.
  const engine: { phase: 'degraded' | 'unconfigured'; reasonCode?: string } = { phase: 'unconfigured' };
  const health = new DesktopRuntimeHealthAdapter({
    appVersion: '1.0.0',
    platform: 'linux',
    engine: { snapshot: engine, generation: null, subscribeStatus: () => () => undefined },
    localData,
    proxy: { refuses: false, subscribe: () => () => undefined },
    session: controller,
    startup: { snapshot: { phase: 'ready' } as never, subscribe: () => () => undefined },
  });
  return { auth, controller, engine, health, localData, time };
}

test('the health of the runtime follows the sign-in and the local data, in a form that the window accepts', async () => {
  const { controller, health, localData } = fixture();
  expect(parseRuntimeHealth(health.load())).toMatchObject({
    authentication: 'pending',
    cache: 'unknown',
    policy: 'unknown',
  });
  const listener = vi.fn();
  const end = health.subscribe(listener);
  await controller.restore();
  // Two configurations are stored but only one belongs to the member, which is what makes the
  // policy active. A stranger's must not count.
  localData.open(SCOPE, {
    managed_configurations: [
      { id: 'a', user_id: MEMBER },
      { id: 'b', user_id: STRANGER },
    ],
  });
  expect(parseRuntimeHealth(listener.mock.lastCall?.[0])).toMatchObject({
    authentication: 'authenticated',
    cloud: 'online',
    cache: 'fresh',
    policy: 'active',
    harness: 'unconfigured',
  });
  // The mock is cleared after unsubscribing, so any later call would have to come from the publish
  // below. A direct load still works and shows that refreshing data counts as stale.
  end();
  listener.mockClear();
  localData.publish('refreshing');
  expect(listener).not.toHaveBeenCalled();
  expect(health.load()).toMatchObject({ cache: 'stale', policy: 'stale' });
});

test.each([
  ['runtime-incompatible.artifact-checksum-mismatch', false],
  ['runtime-incompatible', false],
  ['sidecar-startup-failed', true],
])('with an engine that is down for "%s" the installation is sound: %s', (reasonCode, schemaCompatible) => {
  const { engine, health } = fixture();
  // Only the part before the first full stop decides, so the first two cases give the same answer,
  // and another reason leaves the installation sound.
  Object.assign(engine, { phase: 'degraded', reasonCode });
  expect(health.load()).toMatchObject({ schemaCompatible });
});

test('the cloud stays offline until it has answered, however often it is asked', async () => {
  const { auth, controller, health, time } = fixture();
  const shown: string[] = [];
  // Records a value only when it differs from the last, so the list holds the changes and not
  // every notification.
  health.subscribe(({ cloud }) => shown.at(-1) === cloud || shown.push(cloud));
  await controller.restore();
  auth.getUser.mockRejectedValueOnce(new Error('no network')).mockRejectedValueOnce(new Error('no network'));
  await controller.refresh();
  // Two rejections are queued: the refresh above takes the first, the first round here the second,
  // and the last round gets an answer. The clock is moved while the refresh is still pending.
  for (const _ of ['fails', 'answers']) {
    const asked = controller.refresh();
    await time.advance(30_000);
    await asked;
  }
  // A single offline entry proves that the second attempt did not briefly show the cloud as
  // online.
  expect(shown).toEqual(['unknown', 'online', 'offline', 'online']);
});

test.each([
  ['http://localhost:27110/rest?x=1', 'http://127.0.0.1:27111'],
  ['http://localhost:27114', null],
  ['not an address', null],
  [undefined, null],
])('the web application of %s is %s', (backend, origin) => {
  expect(webApplicationOrigin(backend)).toBe(origin);
});
