/*
 * Exercises ConnectorAuthentication against faked ports. One mutable state object plays the
 * catalogue, the clock and the active scope, and polling moves on only when a test releases it.
 * Prompts collect in a list, so a test starts ensure without awaiting it, waits for the prompt at
 * an index, answers it or changes the state, and then checks the outcome. Withdrawn prompts stay
 * in the list, so its length counts every prompt shown so far.
 */
import { expect, test, vi } from 'vitest';
import { raceSignal } from '../../../support/wait.ts';
import { ConnectorDiscoveryFailure } from '../failures.ts';
import { ConnectorAuthentication } from './authentication.ts';
import type { AskToSignIn, SignInEntry, SignInPrompt } from './run.ts';

const SCOPE = { accountId: 'mara', organizationId: 'northfold' };
const OAUTH = 'oauth_authorization_code_pkce';
type Status = SignInEntry['connection']['status'];
type Answer = Awaited<ReturnType<AskToSignIn>>;

/** A backend with one connection, and a member who sees each prompt. */
function world(status: Status) {
  // The revision is both the authority text and the connection's revision, so raising it makes a
  // remembered entry outdated and the connection look new.
  const state = { status, revision: 1, now: 0, active: true };
  const shown: (SignInPrompt & { answer: (answer: Answer) => void })[] = [];
  let poll = Promise.withResolvers<void>();
  const openBrowser = vi.fn(async () => undefined);
  const ports = {
    assertScope() {
      if (!state.active) throw new Error('Connector authentication scope changed.');
    },
    authority: async () => String(state.revision),
    read: vi.fn(async (_scope: unknown, id: string): Promise<SignInEntry> => ({
      id,
      name: 'Notes',
      faviconUrl: null,
      authenticationStrategies: [OAUTH],
      oauthClients: [],
      gatewayRouteId: 'notes',
      connection: {
        serverId: id,
        status: state.status,
        ownerMode: 'user_connection',
        authenticationStrategy: OAUTH,
        accountLabel: null,
        personalConnectionId: 'connection',
        personalConnectionRevision: state.revision,
        problem: null,
      },
    })),
    start: vi.fn(async () => ({ expiresAt: new Date(state.now + 600_000).toISOString(), openBrowser })),
    probe: vi.fn(async () => undefined),
    now: () => state.now,
    // Waits for the test's poll instead of a timer; an abort still ends the wait.
    delay: (signal: AbortSignal) => raceSignal(poll.promise, signal),
  };
  const authentication = new ConnectorAuthentication(ports);
  authentication.setPrompt((prompt) =>
    raceSignal(new Promise<Answer>((answer) => shown.push({ ...prompt, answer })), prompt.signal),
  );
  return {
    ...ports,
    state,
    shown,
    openBrowser,
    authentication,
    /** Resolves to true, false or the failure's code. */
    ensure: (intent = {}, signal = new AbortController().signal, id = 'notes') =>
      authentication.ensure(SCOPE, id, signal, intent).catch((error: any) => error.code ?? error.message),
    // Retries until the list has an entry at this index, since a prompt appears only after several
    // awaits.
    prompt: (index: number) => vi.waitUntil(() => shown[index], { interval: 1, timeout: 20_000 }),
    async become(next: Status) {
      // The revision rises even when the status stays the same, which is how a reconnection shows.
      Object.assign(state, { status: next, revision: state.revision + 1 });
      await this.poll();
    },
    async poll() {
      const due = poll;
      // Replaced before the old one resolves, so that the next wait blocks again. The setImmediate
      // below lets the released promise chain run before the test goes on.
      poll = Promise.withResolvers();
      due.resolve();
      await new Promise(setImmediate);
    },
  };
}

test('a working connection is probed each time, and read again only when the member’s access changed', async () => {
  const { ensure, read, probe, state } = world('connected');
  // The first call reads and probes, the second only probes. After the revision changes, the third
  // does both, which makes 2 reads and 3 probes.
  expect([await ensure(), await ensure()]).toEqual([false, false]);
  state.revision += 1;
  await ensure();
  expect([read.mock.calls.length, probe.mock.calls.length]).toEqual([2, 3]);
});

test('callers share one prompt, which stays until the new connection shows in the catalogue', async () => {
  const w = world('connected');
  const leaving = new AbortController();
  // The second call joins before the run has judged its entry, so its force counts: the run skips
  // the probe and asks for a new sign-in.
  const [first, second] = [w.ensure({}, leaving.signal), w.ensure({ force: true })];
  expect(await w.prompt(0)).toMatchObject({ reason: 'reauthentication_required', waiting: false });
  leaving.abort();
  // Only this caller leaves; the run goes on for the second one.
  expect(await first).toBe('authentication_cancelled');
  w.shown[0]?.answer('authenticate');
  const waiting = await w.prompt(1);
  // The old connection still reads "connected".
  await w.poll();
  expect([waiting.waiting, waiting.signal.aborted]).toEqual([true, false]);
  // The status is the same, but the revision goes from 1 to 2, so the attempt has arrived.
  await w.become('connected');
  expect([await second, waiting.signal.aborted, w.start.mock.calls.length]).toEqual([true, true, 1]);
});

test('a member who closed the page gets it again, and a new one once it has expired', async () => {
  const w = world('authorizing');
  void w.ensure();
  const starts: number[] = [];
  // The page from time 0 expires at 600,000. It is opened again at 599,999, while exactly 600,000
  // counts as expired and takes a second start.
  for (const [index, now] of [0, 599_999, 600_000].entries()) {
    w.state.now = now;
    (await w.prompt(index)).answer('authenticate');
    await w.prompt(index + 1);
    starts.push(w.start.mock.calls.length);
  }
  expect([starts, w.openBrowser.mock.calls.length]).toEqual([[1, 1, 2], 3]);
  w.authentication.close();
});

test('a start that fails offers another try, and does not claim that the browser is open', async () => {
  const w = world('available');
  w.start.mockRejectedValueOnce(new Error('offline'));
  const ensured = w.ensure();
  (await w.prompt(0)).answer('authenticate');
  // The start failed before any attempt was recorded, hence waiting is false.
  expect(await w.prompt(1)).toMatchObject({ waiting: false, retry: true });
  w.authentication.close();
  expect(await ensured).toBe('authentication_cancelled');
});

test('a sign-in that ends without a connection fails', async () => {
  const w = world('authorizing');
  const ensured = w.ensure();
  await w.prompt(0);
  // An authorization was already under way, so leaving that status without a personal connection
  // is a failure, not a reason to ask again.
  await w.become('error');
  expect(await ensured).toBe('connector_verification_failed');
});

test('after "cancel" agents do not ask for five minutes, but the member may', async () => {
  const w = world('available');
  const cancel = async (index: number, intent = {}) => {
    const ensured = w.ensure(intent);
    (await w.prompt(index)).answer('cancel');
    expect(await ensured).toBe('authentication_cancelled');
  };
  await cancel(0);
  // The last millisecond of the cool-down that began at 0: the call fails without a second prompt.
  w.state.now = 299_999;
  expect([await w.ensure(), w.shown.length]).toEqual(['authentication_cancelled', 1]);
  // An explicit request passes the cool-down, but its cancel starts a new one, from 299,999 to
  // 599,999. The next step lands exactly on that end, where asking is allowed again.
  await cancel(1, { explicit: true });
  w.state.now += 300_000;
  await cancel(2);
  // The message that the agent was working on, and the next one.
  for (const [writtenAt, shown] of [
    [w.state.now, 3],
    [w.state.now + 1, 4],
  ] as const) {
    // A message written at the very time of the cancel does not end the cool-down; one written a
    // millisecond later does.
    w.authentication.askAgain(SCOPE, 'notes', writtenAt);
    const ensured = w.ensure();
    await new Promise(setImmediate);
    w.shown[3]?.answer('cancel');
    expect([await ensured, w.shown.length]).toEqual(['authentication_cancelled', shown]);
  }
  // The computer's clock was ahead, and is set right.
  w.state.now = 0;
  // At time 0 the cool-down lies in the future, so it is ignored and a fifth prompt appears.
  await cancel(4);
});

test('when the last caller leaves, the prompt goes and the next one may ask', async () => {
  const w = world('available');
  const leaving = new AbortController();
  const ensured = w.ensure({}, leaving.signal);
  const { signal } = await w.prompt(0);
  leaving.abort();
  await ensured;
  expect(signal.aborted).toBe(true);
  // An aborted run starts no cool-down, so this call may ask without being explicit.
  const next = w.ensure();
  await w.prompt(1);
  w.state.active = false;
  await w.poll();
  expect(await next).toBe('Connector authentication scope changed.');
});

test.each([
  [new ConnectorDiscoveryFailure('connector_policy_denied', 403), 'connector_policy_denied'],
  [new TypeError('fetch failed'), 'connector_execution_failed'],
])('a probe that fails with %s asks for no sign-in', async (failure, code) => {
  const w = world('connected');
  // A policy denial is final. After the network error the entry is read again and still says
  // connected, so a sign-in would not help.
  w.probe.mockRejectedValue(failure);
  expect([await w.ensure(), w.shown.length]).toEqual([code, 0]);
});

test('a 17th connector is refused while 16 wait', async () => {
  const w = world('available');
  const waiting = Array.from({ length: 16 }, (_, index) => w.ensure({}, undefined, `connector${index}`));
  // Joining a run that already waits takes no new place, so only the call for "notes" below is
  // refused.
  const joined = w.ensure({}, undefined, 'connector0');
  expect(await w.ensure()).toBe('limit_exceeded');
  w.authentication.close();
  expect(new Set(await Promise.all([...waiting, joined]))).toEqual(new Set(['authentication_cancelled']));
});
