/*
 * Runs the plan service against real child processes: a shell script is downloaded as the tool,
 * and its state is a few files in the member's configuration folder. `setUp` builds a service
 * whose clock, network and member are under the test's control; changing `world` switches the
 * member or the permitted providers. The helpers build on each other: `install` comes first, then
 * `beginSignIn` or the complete `signIn`. What the script does shows up later, so tests poll with
 * `reaches` instead of reading the state at once.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { PlanCliId, PlanProvidersRequest } from '../contracts/ipc/plan-providers.ts';
import { PLAN_AUTH_HOSTS } from '../contracts/ipc/plan-sign-in-pages.ts';
import { parsePlanProvidersView } from '../contracts/ipc/plan-view.ts';
import { developmentSignatureLine, type PlanCliRelease } from '../contracts/plans/releases.ts';
import { sha256 } from '../support/digest.ts';
import { isProcessAlive } from '../support/process-alive.ts';
import { testFolder } from '../support/testing/folder.ts';
import { ManualScheduler } from '../support/testing/scheduler.ts';
import { planConfigFolder, type PlanAccount } from './folders.ts';
import {
  PlanProviderService,
  verifyDevelopmentSignature,
  type PlanProviderServiceOptions,
} from './service.ts';
import { LOGIN_DEADLINE_MS, STATUS_DEADLINE_MS } from './sign-in/controller.ts';

const SIGNER = { appleTeamId: 'TEAM000001', windowsSubject: 'Vendor Ltd' };
const PAGE = `https://${PLAN_AUTH_HOSTS['claude-code'][0]}/sign-in`;
/** Keeps the pasted code as its sign-in, and shows it as the plan's name. */
const TOOL = `#!/bin/sh
cd "$CLAUDE_CONFIG_DIR"
case "$2" in
  login) echo $$ > pid; echo "Visit ${PAGE}"; printf 'Paste code: '; read code && echo "$code" > code ;;
  logout) rm code ;;
  status) [ -f hang ] && exec sleep 600
    [ -f code ] && echo '{"loggedIn":true,"subscriptionType":"'$(cat code)'"}' || echo '{}' ;;
esac${developmentSignatureLine(SIGNER)}`;
const [ANA, BEN] = ['ana', 'ben'].map((accountId) => ({
  accountId,
  organizationId: 'acme',
  userName: accountId,
})) as [PlanAccount, PlanAccount];
const CLAUDE = { providerKey: 'claude-plan' };
/**
 * Nothing keeps the controller, so this signal cannot be aborted.
 */
const never = new AbortController().signal;

function release(id: PlanCliId, signer = SIGNER): PlanCliRelease {
  // Download and binary share one size and digest because the encoding is `identity`. `length`
  // counts UTF-16 units, so it equals the number of bytes only while the script is pure ASCII.
  const pinned = { bytes: TOOL.length, sha256: sha256(TOOL) };
  const artifact = { url: 'https://feed.test/', ...pinned, binary: { fileName: 'tool', ...pinned } };
  return {
    id,
    version: '1.0.0',
    redirectHosts: [],
    signer,
    platforms: { 'darwin-arm64': { ...artifact, encoding: 'identity' } },
  };
}

function setUp(options: Partial<PlanProviderServiceOptions> = {}) {
  // The service reads these fields through closures at each use, so a test can change them after
  // the service has been built.
  const world = {
    account: ANA as PlanAccount | null,
    permitted: ['claude-plan', 'chatgpt-plan'],
    opened: [] as string[],
  };
  // Passing the folder of an earlier service gives a second one the same installed tool and
  // sign-in files.
  const userDataPath = options.userDataPath ?? testFolder();
  const scheduler = new ManualScheduler();
  const service = new PlanProviderService({
    userDataPath,
    system: 'darwin',
    platform: 'darwin-arm64',
    releases: {
      'claude-code': release('claude-code'),
      codex: release('codex', { ...SIGNER, appleTeamId: 'OTHER00001' }),
    },
    ambient: { PATH: '/usr/bin:/bin' },
    account: () => world.account,
    loadPermittedProviders: async () => new Set(world.permitted),
    openExternal: async (address) => void world.opened.push(address),
    verifySignature: verifyDevelopmentSignature,
    // A new `Response` for each call, since a body can be read only once.
    fetch: async () => new Response(TOOL),
    scheduler,
    ...options,
  });
  onTestFinished(() => service.dispose());
  // Each view passes through the contract's parser, so a view it refuses fails the test that reads
  // it.
  const view = () => parsePlanProvidersView(service.view());
  const auth = () => view().providers[0]!.auth;
  const ask = (action: PlanProvidersRequest['action'], more: object = { id: 'claude-code' }) =>
    service.handle({ schemaVersion: 1, action, ...more } as PlanProvidersRequest, never);
  const reaches = (expected: object) => expect.poll(auth, { timeout: 20_000 }).toMatchObject(expected);
  const fileOf = ({ accountId }: PlanAccount, name: string) =>
    path.join(planConfigFolder(userDataPath, accountId, 'claude-code'), name);
  // `load` has to come first: it fetches the permitted providers, and until then `download` is
  // refused.
  const install = async () => {
    await ask('load', {});
    await ask('download');
  };
  const beginSignIn = async () => {
    await ask('sign-in');
    await reaches({ state: 'signing-in', authorizationUrl: PAGE });
    // The script writes `pid` before it prints the address, so the file is there once
    // `authorizationUrl` has been seen.
    return Number(readFileSync(fileOf(world.account!, 'pid'), 'utf8'));
  };
  const signIn = async (code: string) => {
    await beginSignIn();
    await ask('submit-code', { id: 'claude-code', code });
    await reaches({ state: 'signed-in', plan: code });
  };
  return {
    service,
    world,
    userDataPath,
    scheduler,
    view,
    auth,
    ask,
    reaches,
    fileOf,
    install,
    beginSignIn,
    signIn,
  };
}

test('a member installs a tool, signs in with a code and signs out', async () => {
  const { service, world, ask, auth, reaches, install, beginSignIn } = setUp();
  // No `load` has run yet, so the permitted set is still empty.
  await expect(ask('download')).rejects.toThrow('not offered');
  await install();
  await expect(ask('use-code')).rejects.toThrow('No sign-in is waiting');
  await beginSignIn();
  expect(auth().acceptsCode).toBe(false);
  await ask('use-code');
  await reaches({ acceptsCode: true });
  expect(world.opened).toEqual([PAGE]);
  await ask('submit-code', { id: 'claude-code', code: 'gold' });
  await reaches({ state: 'signed-in', plan: 'gold', authorizationUrl: null });
  expect(service.planModelAvailable('claude-plan')).toBe(true);
  await ask('sign-out');
  expect(service.planModelAvailable('claude-plan')).toBe(false);
});

// The script carries the signature line of `TEAM000001`, while the codex release expects
// `OTHER00001`. In the second row the release has no entry for `win32-x64`.
test.each([
  ['of another signer', {}, { state: 'error', failure: 'signature' }],
  ['without a release for this computer', { platform: 'win32-x64' }, { state: 'unsupported' }],
] as const)('a tool %s is never run', async (_, options, tool) => {
  const { ask, service } = setUp(options);
  await ask('load', {});
  // `download` resolves although the tool failed; the failure is read from the tool's snapshot in
  // the returned view.
  expect((await ask('download', { id: 'codex' })).providers[1]?.tool).toMatchObject(tool);
  await ask('sign-in', { id: 'codex' });
  expect(service.auth.codex.snapshot()).toMatchObject({ state: 'error', failure: 'tool-missing' });
});

test('each member is asked for their own sign-in, as often as they take turns', async () => {
  const { service, world, auth, install, signIn } = setUp();
  await install();
  await signIn('anas-plan');
  for (const account of [BEN, ANA, BEN]) {
    world.account = account;
    // The order matters: the first call notices the new member and starts their read, but answers
    // from what is known so far. That is false and no plan even for Ana, whose sign-in is on disk.
    expect([service.planModelAvailable('claude-plan'), auth().plan]).toEqual([false, null]);
    await service.planModelAvailabilityRead('claude-plan');
    expect(service.planModelAvailable('claude-plan')).toBe(account === ANA);
  }
});

test('a sign-in left waiting ends with its member, and never gets the next one’s code', async () => {
  const { service, world, ask, auth, fileOf, install, beginSignIn, signIn } = setUp();
  await install();
  const pid = await beginSignIn();
  world.account = BEN;
  service.accountChanged();
  expect(auth()).toMatchObject({ state: 'unknown', authorizationUrl: null });
  // Ben starts with an empty permitted set. Without this `load` the next request would fail as not
  // offered, and would not show that Ana's sign-in is gone.
  await ask('load', {});
  await expect(ask('submit-code', { id: 'claude-code', code: 'bens-plan' })).rejects.toThrow('No sign-in');
  await signIn('bens-plan');
  await vi.waitUntil(() => !isProcessAlive(pid), { timeout: 20_000 });
  // The code was pasted after the switch, so it must not have reached Ana's process and, through
  // it, her folder.
  expect(existsSync(fileOf(ANA, 'code'))).toBe(false);
});

test('a tool can be removed during a sign-in', async () => {
  const { ask, install, beginSignIn } = setUp();
  await install();
  const pid = await beginSignIn();
  expect((await ask('remove')).providers[0]?.tool.state).toBe('not-downloaded');
  // No polling here: `remove` waits for the sign-in to stop, so the process has to be gone once
  // the answer is there.
  expect(isProcessAlive(pid)).toBe(false);
});

test('a sign-in or status read that takes too long is stopped', async () => {
  const { ask, scheduler, reaches, fileOf, install, beginSignIn } = setUp();
  await install();
  const pid = await beginSignIn();
  await scheduler.expire(LOGIN_DEADLINE_MS);
  await reaches({ state: 'error', failure: 'timeout', authorizationUrl: null });
  expect(isProcessAlive(pid)).toBe(false);

  // With this file present the script's `status` sleeps for 600 seconds, so only the deadline can
  // end the read within the test.
  writeFileSync(fileOf(ANA, 'hang'), '');
  // Both run together because `load` waits for the status read, which ends only when the scheduler
  // lets its deadline expire.
  await Promise.all([ask('load', {}), scheduler.expire(STATUS_DEADLINE_MS)]);
  await reaches({ state: 'error', failure: 'failed' });
});

test('the member is asked to reconnect only for a plan that is not ready, and nobody else is', async () => {
  const before = setUp();
  await before.install();
  await before.signIn('gold');
  // A second service over the same folder has to find the sign-in on disk, since it saw none of
  // the steps above.
  const { service, world, view, ask } = setUp({ userDataPath: before.userDataPath });
  await service.requestReconnect(CLAUDE);
  expect(view().reconnect).toBeNull();

  // Signing out through the first service leaves the second with its old signed-in state, so the
  // next request needs `recheck` to learn of it. Its session id of 160 characters comes back as
  // null, while the task id is kept.
  await before.ask('sign-out');
  await service.requestReconnect({ ...CLAUDE, recheck: true, sessionId: 's'.repeat(160), taskId: 'task' });
  expect(view().reconnect).toEqual({
    id: 'claude-code',
    reason: 'sign-in',
    sessionId: null,
    taskId: 'task',
    sequence: 1,
  });
  world.account = BEN;
  expect(view().reconnect).toBeNull();

  world.permitted = [];
  await service.requestReconnect(CLAUDE);
  // The sequence goes on from Ana's request, although Ben never saw that one.
  expect(view().reconnect).toMatchObject({ reason: 'unavailable', sequence: 2 });
  expect((await ask('dismiss-reconnect', {})).reconnect).toBeNull();
});

test('a limit is announced once for each step and window', () => {
  const { service, view } = setUp();
  const reports = [
    [75, 0],
    [75, 30_000],
    [90, 0],
    [75, 0],
    [100, 0],
    [75, 60_000],
    [75, null],
  ] as const;
  // Expected step by step: 75 is announced as 1, and a reset time 30,000 ms later still counts as
  // the same window. 90 is a higher step and gives 2; falling back to 75 gives nothing new, and
  // 100 arrives as `reached`, which `noteLimit` skips. A reset time of 60,000 opens another
  // window, hence 3, and an unknown one gives 4.
  const sequences = reports.map(([level, resetsAtMs]) => {
    const state = level === 100 ? 'reached' : 'near';
    service.noteLimit('codex', { state, window: 'weekly', usedPercent: level, resetsAtMs, level });
    return view().limit?.sequence;
  });
  expect(sequences).toEqual([1, 1, 2, 2, 2, 3, 4]);
});
