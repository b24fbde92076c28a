import { afterAll, beforeEach } from 'vitest';
import { startGateway } from '../../standins/gateway/testing/member.ts';
import { TestEngine } from './engine.ts';

/** One engine and its gateway for all tests of a file. Each test finds the gateway without prepared answers. */
export async function startSharedEngine(configuration?: object) {
  const gateway = await startGateway();
  const engine = await TestEngine.start(gateway, configuration);
  beforeEach(async () => {
    await gateway.control.reset();
    engine.events.length = 0;
  });
  afterAll(async () => {
    await engine.stop();
    await gateway.backend.close();
  });
  return { gateway, engine };
}
