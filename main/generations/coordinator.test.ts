/*
 * Runs the coordinator in a test world whose policy, session, local data, engine and clock the
 * tests can alter, and checks which generation serves the member afterwards. Many tests start with
 * generation 1 running, change one thing, then ask for readiness as a prompt does or let queued
 * work drain. Outcomes are read from the engine's starts, the open data sessions and requests to a
 * relay. Time moves by explicit advances, so a promise that may hang is raced against settle and
 * fails at once instead of blocking the test.
 */
import { expect, test } from 'vitest';
import { scope } from '../chat/testing/device.ts';
import { MAIL, MODEL, SMALL_MODEL, unanswered } from '../chat/testing/policy.ts';
import { settle } from '../cloud/testing/manual-time.ts';
import { uuid } from '../support/testing/uuid.ts';
import { sleep } from '../support/wait.ts';
import { DesktopGovernedHarnessCoordinatorError, diagnosticFailureCode } from './errors.ts';
import { generationWorld, runningWorld } from './testing/world.ts';

type World = Awaited<ReturnType<typeof runningWorld>>;

/** Waits for all that the coordinator has queued. */
const drained = ({ coordinator }: Pick<World, 'coordinator'>) =>
  coordinator.recoverAfterGatewayRejection({ organizationId: uuid(99), generation: 0 });

/**
 * Reports work as running until end is called. The flag falls before the listener is told, since a
 * listener that asks again at once must find the work over; until the coordinator subscribes, end
 * does nothing.
 */
function runWork({ coordinator }: World) {
  const work = { running: true, end: () => undefined as void };
  coordinator.setRuntimeActivity(
    () => work.running,
    (listener) => {
      work.end = () => {
        work.running = false;
        listener();
      };
      return () => undefined;
    },
  );
  return work;
}

test('a member gets a governed engine at once, and signing out leaves nothing of it open', async () => {
  const world = await generationWorld();
  const { coordinator, engine, localData, session, agentData } = world;
  // A started coordinator with no projection yet must leave the engine alone; the fresh projection
  // below is what brings it up.
  localData.change({ phase: 'activating', projection: null });
  coordinator.start();
  await drained(world);
  expect(engine.starts).toEqual([]);

  localData.change({ phase: 'fresh', projection: { generationId: 'first' } });
  await drained(world);
  const relay = world.relay();
  expect((await relay.model()).status).toBe(200);
  localData.change({ projection: { generationId: 'second' } });
  await drained(world);
  // The session keeps its name and now points at the second projection. A new projection renews
  // the data session and does not cost a new generation, so governed appears once in the starts
  // below.
  expect([...agentData.sessions]).toEqual([['harness-generation-1', 'second']]);

  session.change({ phase: 'signed_out', user: null });
  await drained(world);
  expect(engine.starts).toEqual(['governed', 'signed out']);
  expect(agentData.sessions.size).toBe(0);
  await expect(relay.model()).rejects.toThrow('fetch failed');
});

test('without a model the engine starts locally and says why; the first model brings it up', async () => {
  const { coordinator, engine, policy, ready } = await generationWorld();
  policy.modelIds = [];
  await expect(coordinator.reconcile()).rejects.toMatchObject({ code: 'model_not_configured' });
  expect(engine.snapshot).toMatchObject({ phase: 'ready', reasonCode: 'model-not-configured' });
  expect(await coordinator.prepareAiOnboarding(scope)).toBe(false);

  Object.assign(policy, { modelIds: [MODEL], revision: 2 });
  // The local start used the first number, so the first governed engine is generation 2.
  expect(await ready()).toEqual({ disposition: 'rotated', generation: 2 });
  await expect(ready({ organizationId: uuid(7) })).rejects.toMatchObject({ code: 'scope_mismatch' });
  expect(engine.starts).toEqual(['local', 'governed']);
});

// The last column pairs the model ids that remain with the number of connector servers. Losing the
// small model leaves [MODEL] and 1 server; losing the mail connector leaves both models and 0.
test.each([
  ['model', SMALL_MODEL, [[MODEL], 1]],
  ['connector', MAIL, [[MODEL, SMALL_MODEL], 0]],
])('a %s that cannot be read costs only itself', async (_kind, id, usable) => {
  const world = await generationWorld();
  world.policy.unreadable.add(id);
  await world.ready();
  const { models, connectorServerIds } = await world.coordinator.loadExecutionCatalog(scope);
  expect([models.map((model) => model.id), connectorServerIds.size]).toEqual(usable);
  expect((await world.relay().model()).status).toBe(200);
});

// The number is the generation expected after the change: 1 keeps the engine, 2 replaces it. A new
// epoch alone is no reason to replace; it counts when the permissions read under it differ.
test.each<[string, (world: World) => unknown, number]>([
  ['nothing changed', () => undefined, 1],
  ['a new policy', ({ policy }) => (policy.revision = 2), 2],
  ['a new epoch that changes nothing', ({ policy }) => (policy.sourcePolicyEpoch = 2), 1],
  [
    'a new epoch that takes a model',
    ({ policy }) => Object.assign(policy, { sourcePolicyEpoch: 2, modelIds: [MODEL] }),
    2,
  ],
  ['a new name', ({ session }) => session.change({ user: { id: scope.accountId, displayName: 'Bea' } }), 2],
  ['an engine that exited', ({ engine }) => engine.change({ phase: 'degraded' }), 2],
])('before a prompt, %s', async (_case, change, generation) => {
  const world = await runningWorld();
  change(world);
  expect(await world.ready()).toMatchObject({ generation });
  expect(await world.ready()).toEqual({ disposition: 'ready', generation });
  expect([...world.agentData.sessions.keys()]).toEqual([`harness-generation-${generation}`]);
});

test('running work puts a replacement off, but a withdrawn model is refused at once', async () => {
  const world = await runningWorld();
  const { policy, ready, first, events } = world;
  const work = runWork(world);
  Object.assign(policy, { revision: 2, modelIds: [MODEL] });
  await ready();
  expect(await ready()).toEqual({ disposition: 'ready', generation: 1 });
  expect(events.filter(({ code }) => code === 'replacement.deferred')).toHaveLength(1);
  expect((await first.model()).status).toBe(200);
  // The running engine was configured with this model, so the refusal has to come from the relay,
  // which goes by the current policy.
  const refused = await first.model({ model: SMALL_MODEL });
  expect([refused.status, refused.headers.get('x-ostrel-authority-reason')]).toEqual([
    403,
    'catalog-changed',
  ]);

  // No prompt follows: the end of the work alone makes the coordinator carry out the postponed
  // replacement.
  work.end();
  await drained(world);
  expect(world.engine.configuration?.models.map(({ id }) => id)).toEqual([MODEL]);
  await expect(first.model()).rejects.toThrow('fetch failed');
});

test('a replacement that fails before the engine is touched leaves the running generation at work', async () => {
  const { coordinator, issuer, first, agentData } = await runningWorld();
  // The capabilities are issued after the new generation has opened its data session but before
  // the engine rotates. The rollback therefore closes harness-generation-2, and generation 1 keeps
  // its session and relay.
  issuer.before = () => Promise.reject(new Error('Refused'));
  await expect(coordinator.restart()).rejects.toMatchObject({ code: 'gateway_capability_unavailable' });
  expect([...agentData.sessions.keys()]).toEqual(['harness-generation-1']);
  expect((await first.model()).status).toBe(200);
});

test.each<[string, (world: World) => void, string]>([
  [
    'the new engine fails to start',
    () => {
      throw new Error('No start');
    },
    'runtime_activation_failed',
  ],
  [
    'the member leaves meanwhile',
    ({ session }) => session.change({ selectedOrganizationId: uuid(7) }),
    'scope_mismatch',
  ],
])('when %s, neither the old nor the new generation stays', async (_case, disturb, code) => {
  const world = await runningWorld();
  // Both cases strike once the engine is being replaced. The first fails inside the assembly; the
  // second lets the engine start and is caught by the member check that follows the assembly.
  world.engine.duringActivation = () => disturb(world);
  await expect(world.coordinator.restart()).rejects.toMatchObject({ code });
  expect(world.agentData.sessions.size).toBe(0);
  await expect(world.coordinator.loadExecutionCatalog(scope)).rejects.toMatchObject({ code: 'not_ready' });
  await expect(world.relay().model()).rejects.toThrow('fetch failed');
});

test('the lease is renewed in time, and again every five seconds while that fails', async () => {
  const { time, policy, engine, ready } = await runningWorld();
  const checks = policy.revisionChecks;
  policy.failure = new TypeError('fetch failed');
  await time.advance(869_000);
  expect(policy.revisionChecks).toBe(checks);
  await time.advance(11_000);
  // The three checks fall between 869 and 880 seconds. With repeats five seconds apart, that puts
  // them at about 870, 875 and 880.
  expect(policy.revisionChecks).toBe(checks + 3);
  policy.failure = undefined;
  await time.advance(800_000);
  // One check succeeds after the failures, and the renewed lease then outlasts the rest of the 800
  // seconds, so the count rises by just 1.
  expect(policy.revisionChecks).toBe(checks + 4);
  await ready();
  expect(engine.starts).toEqual(['governed']);
});

test.each<[string, (world: World) => void]>([
  ['the access token', ({ session }) => (session.waitForAccessToken = unanswered)],
  ['the policy revision', ({ policy }) => (policy.silent = 'checkEffectiveConfigurationRevision')],
  ['the policy', ({ policy }) => (policy.silent = 'loadEffectiveConfiguration')],
  ['the models and connectors', ({ policy }) => (policy.silent = 'loadRuntimeCatalog')],
  ['the skills', ({ policy }) => (policy.silent = 'loadGovernedSkills')],
  ['the gateway', ({ issuer }) => (issuer.before = unanswered)],
])('while %s gets no answer, a prompt is refused in ten seconds, and the next goes on', async (_, hush) => {
  const world = await runningWorld();
  const { policy, ready, coordinator, time, session, issuer } = world;
  const answering = [{ waitForAccessToken: session.waitForAccessToken }, { before: issuer.before }] as const;
  policy.revision = 2;
  hush(world);
  // The list begins four seconds before the prompt, so the prompt arrives behind a read that is
  // already stuck. After 14 seconds both must have ended; chaining them makes the race fail if
  // either still hangs.
  const list = coordinator.loadChatCatalog(scope).catch(() => null);
  await time.advance(4000);
  const refusal = ready().catch(() => 'refused');
  await time.advance(10_000);
  expect(await Promise.race([list.then(() => refusal), settle()])).toBe('refused');

  Object.assign(session, answering[0]);
  Object.assign(issuer, answering[1]);
  policy.silent = undefined;
  const next = ready();
  await time.advance(10_000);
  expect(await Promise.race([next, settle()])).toMatchObject({ generation: 2 });
});

test('a line that is too slow for one prompt brings the engine up for the next', async () => {
  const { policy, ready, time } = await runningWorld();
  policy.revision = 2;
  // Two waits of 4 seconds fit into the ten, three take 12. The refused prompt does not stop the
  // work, which gets 30 more seconds to finish.
  policy.slowness = () => sleep(4000, undefined, time);
  const refusal = ready().catch(() => 'refused');
  await time.advance(10_000);
  expect(await Promise.race([refusal, settle()])).toBe('refused');
  await time.advance(30_000);
  const next = ready();
  await time.advance(10_000);
  // The disposition is ready, not rotated: generation 2 was up before this prompt came.
  expect(await Promise.race([next, settle()])).toEqual({ disposition: 'ready', generation: 2 });
});

test('a data session that was lost while the computer slept leads to a new generation', async () => {
  const { time, policy, agentData, ready } = await runningWorld();
  policy.failure = new TypeError('fetch failed');
  await time.advance(1_000_000);
  agentData.sessions.clear();
  policy.failure = undefined;
  expect(await ready()).toEqual({ disposition: 'rotated', generation: 2 });
});

test('a change of authority during the renewal does not cost the prompt that waits for it', async () => {
  const { time, policy, agentData, first, ready } = await runningWorld();
  policy.failure = new TypeError('fetch failed');
  await time.advance(880_000);
  policy.failure = undefined;
  const { renewSession } = agentData;
  const statuses: number[] = [];
  // Withdraws the small model in the middle of the renewal. The relay refuses that model straight
  // away, while the waiting prompt still gets generation 1 instead of having to wait for a
  // replacement.
  agentData.renewSession = async (request) => {
    Object.assign(policy, { revision: 2, modelIds: [MODEL] });
    await time.advance(30_000);
    statuses.push((await first.model({ model: SMALL_MODEL })).status);
    return renewSession(request);
  };
  expect(await ready()).toEqual({ disposition: 'ready', generation: 1 });
  expect(statuses).toEqual([403]);
});

test('a shutdown ends the wait for a projection', async () => {
  const { coordinator, localData } = await runningWorld();
  localData.change({ phase: 'refreshing', projection: null });
  const restart = coordinator.restart().catch((error: unknown) => error);
  await settle();
  await coordinator.shutdown();
  expect(await restart).toMatchObject({ code: 'closed' });
  expect(() => coordinator.start()).toThrow(DesktopGovernedHarnessCoordinatorError);
});

test('a newly permitted connector is marked until an engine has loaded it', async () => {
  const world = await generationWorld();
  const { policy, coordinator, ready } = world;
  policy.mcpServerIds = [];
  await ready();
  Object.assign(policy, { revision: 2, mcpServerIds: [MAIL] });
  expect((await coordinator.loadChatCatalog(scope)).connectors).toMatchObject([
    { id: MAIL, pendingReload: true },
  ]);
  // The second read shows the mark gone without a prompt in between: the coordinator has replaced
  // the engine by itself, as generation 2 confirms.
  expect((await coordinator.loadChatCatalog(scope)).connectors[0]).not.toHaveProperty('pendingReload');
  expect(world.engine.generation).toBe(2);
});

// In the second row the outermost of three levels is dropped and underscores and spaces become
// hyphens; a-_b shows a run of separators shrinking to one. In the last row joining both codes
// with a dot would give 65 characters, and the result is the 63 letters with no trailing dot.
test.each([
  ['text', 'unknown'],
  [
    { code: 'a', cause: { code: 'catalog_unavailable', cause: { name: 'Cloud Error' } } },
    'catalog-unavailable.cloud-error',
  ],
  [{ code: 'a-_b' }, 'a-b'],
  [{ code: 'a'.repeat(63), cause: { code: 'b' } }, 'a'.repeat(63)],
])('a failure code always has the form that the engine runtime accepts: %j', (failure, code) => {
  expect(diagnosticFailureCode(failure)).toBe(code);
});
