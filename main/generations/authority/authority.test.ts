/*
 * Checks how long a confirmation of the policy is relied on, and what a silent, refusing or
 * outdated backend does to it. The tests with a running world move its clock and change its
 * policy, then look at answers and gateway calls. The last one compares resolved catalogues
 * directly, without a world.
 */
import { expect, test } from 'vitest';
import { MAIL, MODEL, READ_MAIL, testSkill, TestPolicy } from '../../chat/testing/policy.ts';
import { uuid } from '../../support/testing/uuid.ts';
import { runningWorld } from '../testing/world.ts';
import { runningCatalog } from './running-catalogue.ts';

/**
 * Node's fetch rejects with this kind of error when no answer arrives at all.
 */
const OFFLINE = new TypeError('fetch failed');
/**
 * Here the backend did answer, which voids the last confirmation, whereas OFFLINE leaves it in
 * place.
 */
const REFUSED = Object.assign(new Error('Refused'), { status: 403 });

// The first ten calls share one check. At 29,000 ms its age is below the limit of 30,000, so it is
// reused; at exactly 30,000 it no longer is, and one more check follows.
test('one confirmation serves all model calls for 30 seconds', async () => {
  const { first, policy, time } = await runningWorld();
  const tenCalls = () => Promise.all(Array.from({ length: 10 }, () => first.model()));
  const before = policy.revisionChecks;
  await tenCalls();
  await time.advance(29_000);
  await tenCalls();
  expect(policy.revisionChecks).toBe(before + 1);
  await time.advance(1000);
  await tenCalls();
  expect(policy.revisionChecks).toBe(before + 2);
});

test('while the cloud is away a prompt is still shaped and an approval still waits, but no model is called', async () => {
  const { first, policy, time, provide, gateway } = await runningWorld();
  provide({ approval: () => ({ allowed: true }) });
  await first.ask('context');
  await time.advance(40_000);
  policy.failure = OFFLINE;
  expect(await first.ask('context')).toMatchObject({ skillNames: [] });
  expect(await first.ask('approval.wait', { callId: 'call_1', tool: 'bash' })).toEqual({ allowed: true });
  expect((await first.model()).status).toBe(503);
  expect(gateway.calls).toEqual([]);

  policy.failure = REFUSED;
  expect(await first.ask('context')).toMatchObject({ ok: false });
  // The refusal has voided the confirmation, so being offline again no longer leaves an earlier
  // check to fall back on.
  policy.failure = OFFLINE;
  expect(await first.ask('context')).toMatchObject({ ok: false });
});

test('a backend that answers with an older policy is not believed', async () => {
  const { first, policy, time } = await runningWorld();
  policy.revision = 2;
  await first.model();
  await time.advance(30_000);
  // Revision 1 is below the adopted 2, which counts as a race. It is read again until the attempts
  // run out, and then the reason reaches the caller.
  policy.revision = 1;
  expect((await first.model()).headers.get('x-ostrel-authority-reason')).toBe('authority-raced');
});

test('capabilities that a revocation overtook while they were issued are never sent', async () => {
  const { first, policy, issuer, gateway, ready } = await runningWorld();
  policy.userCapabilityRevocationEpoch = 1;
  await ready();
  // The epoch rises while the second pair is being issued, so the revision reads before and after
  // it differ. That pair is dropped, and the retry sends llm-3.
  issuer.before = async () => issuer.count === 2 && (policy.userCapabilityRevocationEpoch = 2);
  await first.model();
  expect(gateway.calls.map(({ headers }) => headers.authorization)).toEqual(['Bearer llm-3']);
});

test('the running catalogue loses what was withdrawn or changed, and gains only skills of new lineages', async () => {
  const policy = new TestPolicy();
  policy.modelIds = [MODEL];
  const [kept, withdrawn] = [testSkill(50), testSkill(51)];
  const pinned = await policy.resolve([kept, withdrawn]);
  Object.assign(policy, { modelIds: [MODEL, uuid(12)], mcpToolIds: [READ_MAIL] });
  // Skill 51 is gone, 52 shares the lineage of the pinned 50 and stays out, and 53 starts a
  // lineage of its own. Model 12 is granted but was never pinned, so it stays out too.
  const fresh = await policy.resolve([kept, testSkill(52, { lineageRootId: kept.id }), testSkill(53)]);
  expect(runningCatalog(pinned, fresh).effectiveConfiguration.permissions).toEqual({
    modelIds: [MODEL],
    mcpServerIds: [MAIL],
    mcpToolIds: [READ_MAIL],
    libraryBranchIds: [uuid(50), uuid(53)],
  });

  const changed = runningCatalog(pinned, {
    ...fresh,
    models: fresh.models.map((model) => ({ ...model, baseUrl: 'https://elsewhere.example' })),
    runtimeMcpServers: fresh.runtimeMcpServers.map((server) => ({ ...server, activeRevision: 2 })),
  });
  expect([changed.models, changed.mcpServers, changed.connectorServerIds.size]).toEqual([[], [], 0]);
  const foreign = { ...fresh, effectiveConfiguration: { ...fresh.effectiveConfiguration, userId: uuid(8) } };
  expect(() => runningCatalog(pinned, foreign)).toThrow(expect.objectContaining({ reason: 'revoked' }));
});
