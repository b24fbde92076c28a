import { expect, test, vi } from 'vitest';
import { MEMBER, STRANGER, sessionFixture } from '../cloud/testing/session-fixture.ts';
import { parseRuntimeHealth } from '../contracts/product-api/system/runtime-health.ts';
import { DesktopRuntimeHealthAdapter } from './runtime-health.ts';
import { SCOPE } from './testing/application.ts';
import { TestLocalData } from './testing/local-data.ts';
import { webApplicationOrigin } from './web-origin.ts';

function fixture() {
  const { controller } = sessionFixture({ minutesLeft: 60 });
  const localData = new TestLocalData();
  const health = new DesktopRuntimeHealthAdapter({
    appVersion: '1.0.0',
    platform: 'linux',
    engine: { snapshot: { phase: 'unconfigured' }, generation: null, subscribeStatus: () => () => undefined },
    localData,
    session: controller,
    startup: { snapshot: { phase: 'ready' } as never, subscribe: () => () => undefined },
  });
  return { controller, health, localData };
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
  end();
  listener.mockClear();
  localData.publish('refreshing');
  expect(listener).not.toHaveBeenCalled();
  expect(health.load()).toMatchObject({ cache: 'stale', policy: 'stale' });
});

test.each([
  ['http://localhost:27110/rest?x=1', 'http://127.0.0.1:27111'],
  ['http://localhost:27114', null],
  ['not an address', null],
  [undefined, null],
])('the web application of %s is %s', (backend, origin) => {
  expect(webApplicationOrigin(backend)).toBe(origin);
});
