/*
 * Drives LocalConnectorAuthentication with a fake engine and a prompt that stays open until the
 * test answers it. The world function builds both, records the prompts shown, and hands out the
 * set of signed-in members so that a test can sign someone out midway. The tests cover sharing one
 * prompt among refused calls, the single retry, logins that are not the member's to type, and
 * withdrawal at sign-out.
 */
import { expect, test, vi } from 'vitest';
import { CapabilityFailure } from '../../../contracts/agents/failures.ts';
import { raceSignal } from '../../../support/wait.ts';
import type { LocalConnectorBinding } from '../../local.ts';
import { LocalConnectorAuthentication, type CredentialPrompt } from './prompts.ts';

const SCOPE = { userId: 'mara', organizationId: 'northfold' };
const LOGIN = { kind: 'basic', username: 'mara', password: 'new' } as const;
const NEVER = new AbortController().signal;

const target = (kind = 'basic', sharedLogin: object | null = null) =>
  ({
    server: { id: 'erp', displayName: 'ERP', sharedLogin },
    toolset: { authentication: { kind } },
  }) as LocalConnectorBinding;

function world() {
  const shown: (CredentialPrompt & { answer: (saved: boolean) => void })[] = [];
  const signedIn = new Set(['mara']);
  // needsCredentials stays true even after a save, so a "missing" request does not return early.
  const engine = { needsCredentials: async () => true, saveCredentials: async () => undefined };
  const authentication = new LocalConnectorAuthentication(engine, (userId) => signedIn.has(userId));
  authentication.setPrompt((prompt) =>
    raceSignal(new Promise<boolean>((answer) => shown.push({ ...prompt, answer })), prompt.signal),
  );
  // ensure reaches the prompt only after asynchronous steps, so the tests wait for the first entry
  // instead of reading it at once.
  const prompt = () => vi.waitUntil(() => shown[0], { interval: 1, timeout: 20_000 });
  const typeLogin = async () => {
    // The order matters: the save is counted before the answer lets the waiting calls go on.
    const { save, answer } = await prompt();
    await save(LOGIN);
    answer(true);
  };
  return { authentication, shown, signedIn, prompt, typeLogin };
}

const rejected = () => new CapabilityFailure('reauthentication_required');

test('calls that were refused with the old password share one prompt, however late their refusal comes', async () => {
  const { authentication, shown, typeLogin } = world();
  const late = Promise.withResolvers<string>();
  // The first execution gives the outcome passed in, and the retry gives "done".
  const run = (first: Promise<string>) =>
    authentication.executeWithLocalCredentials(
      SCOPE,
      target(),
      NEVER,
      vi.fn(async () => 'done').mockReturnValueOnce(first),
    );
  const calls = [run(Promise.reject(rejected())), run(Promise.reject(rejected())), run(late.promise)];
  await typeLogin();
  await calls[0];
  // This call started with no saves counted and is refused when the count is 1. The difference
  // shows that its refusal concerns the old login, so it is retried without a second prompt.
  late.reject(rejected());
  expect(await Promise.all(calls)).toEqual(['done', 'done', 'done']);
  expect(shown).toMatchObject([{ name: 'ERP', kind: 'basic', reason: 'rejected' }]);
});

// A refused login is asked for and the call sent again, which makes 2; the second refusal goes to
// the caller. Another failure is passed on after 1 attempt, so no login is typed for it.
test.each([
  ['reauthentication_required', 2],
  ['connector_execution_failed', 1],
] as const)('a call that keeps failing with %s is sent %i times', async (code, times) => {
  const { authentication, typeLogin } = world();
  const execute = vi.fn(() => Promise.reject(new CapabilityFailure(code)));
  const call = authentication.executeWithLocalCredentials(SCOPE, target(), NEVER, execute);
  await Promise.all([expect(call).rejects.toMatchObject({ code }), times > 1 && typeLogin()]);
  expect(execute).toHaveBeenCalledTimes(times);
});

test('nothing is asked without a login of the member’s own', async () => {
  const { authentication, shown } = world();
  await authentication.ensure(SCOPE, target('none'), NEVER, 'rejected');
  // An empty object is enough to count as a shared login, and even "update" then asks nothing.
  await authentication.ensure(SCOPE, target('basic', {}), NEVER, 'update');
  expect(shown).toEqual([]);
});

test('a sign-out withdraws that member’s prompt only', async () => {
  const { authentication, prompt } = world();
  const asking = authentication.ensure(SCOPE, target(), undefined, 'update');
  const { signal } = await prompt();
  // Accounts are kept by user id, so signing out someone else leaves this signal alone.
  authentication.cancelAccount('tomas');
  expect(signal.aborted).toBe(false);
  authentication.cancelAccount('mara');
  await expect(asking).rejects.toThrow('signed_out');
});

test('whoever comes next is not asked for the login of a member who has signed out meanwhile', async () => {
  const { authentication, shown, signedIn } = world();
  const asking = authentication.ensure(SCOPE, target(), undefined, 'missing');
  // ensure is still waiting for needsCredentials here and has not created the account yet.
  // cancelAccount therefore finds nothing to abort, and the sign-in check after that wait is what
  // stops the prompt.
  signedIn.clear();
  authentication.cancelAccount('mara');
  await expect(asking).rejects.toThrow('signed_out');
  expect(shown).toEqual([]);
});
