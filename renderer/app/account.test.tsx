/*
 * Mounts the real account provider over a scripted desktop and reads what it exposes from outside
 * React. A test feeds it either through the answers of `auth.loadState` or through the listener
 * the provider hands to `onRuntimeChanged`. The tests pin down when a failed sign-out is shown,
 * which health change leads to a new question, and how long a removed member stays suspended.
 */
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { DesktopApi } from '../../bridge/desktop-api.ts';
import type { AuthState } from '../../main/contracts/product-api/auth/state.ts';
import { RuntimeProvider } from '../data/context.tsx';
import { AccountProvider, useAccountAccess } from './account.tsx';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

const ready: AuthState = {
  kind: 'ready',
  organizationId: 'o',
  organizationName: 'Acme',
  userId: 'u',
  userName: 'Ann',
  userInitials: 'A',
};

const away = { ok: false, issue: 'unavailable', message: 'The cloud is away.', retryable: true };

/** Returns what the window knows of the account at any moment. */
async function open(desktop: DesktopApi) {
  // Faked before the mount, so that the polling interval of the provider moves only when a test
  // advances it.
  vi.useFakeTimers();
  let access: ReturnType<typeof useAccountAccess> | undefined;
  const Reader = () => {
    access = useAccountAccess();
    return null;
  };
  const root = createRoot(document.createElement('div'));
  onTestFinished(async () => {
    await act(async () => root.unmount());
    vi.useRealTimers();
  });
  await act(async () =>
    root.render(
      <RuntimeProvider desktop={desktop}>
        <AccountProvider>
          <Reader />
        </AccountProvider>
      </RuntimeProvider>,
    ),
  );
  // A function, since each change of the account makes a new object and one read earlier would go
  // stale.
  return () => access!;
}

test('a sign-out without the cloud shows, also when the runtime was still busy with it', async () => {
  // The mount takes `ready`, the reload within `signOut` takes the first `loading`, and polling
  // every 500 ms takes the second at 500 and `signed_out` at 1,000. Neither kind resets the
  // failure, and the sign-out was asked for, so the state does not become `expired`.
  const answers: AuthState[] = [ready, { kind: 'loading' }, { kind: 'loading' }, { kind: 'signed_out' }];
  const desktop = {
    product: {
      'system.loadRuntime': () => new Promise(() => undefined),
      'auth.loadState': async () => ({ ok: true, value: answers.length > 1 ? answers.shift() : answers[0] }),
      'auth.signOut': async () => ({ ok: true, value: away }),
    },
    onRuntimeChanged: () => () => undefined,
  } as unknown as DesktopApi;
  const access = await open(desktop);
  expect(access().state.kind).toBe('ready');
  await act(async () => access().signOut());
  expect(access().state.kind).toBe('ready');
  await act(() => vi.advanceTimersByTimeAsync(2_000));
  expect(access()).toMatchObject({ state: { kind: 'signed_out' }, signOutFailed: true });
});

test('an engine that keeps failing is not asked about the account each time, which would start it again', async () => {
  const loadState = vi.fn(async () => ({
    ok: true,
    value: { kind: 'ai_setup_required', account: ready, checkFailed: true },
  }));
  let tell: (health: { readonly harness: string }) => void = () => undefined;
  const access = await open({
    product: { 'system.loadRuntime': () => new Promise(() => undefined), 'auth.loadState': loadState },
    onRuntimeChanged: (listener: typeof tell) => ((tell = listener), () => undefined),
  } as unknown as DesktopApi);
  expect(access().state.kind).toBe('ai_setup_required');
  // Forgets the question asked at the mount.
  loadState.mockClear();
  // None of these is `ready`, so `canCheckAgents` stays false and the effect that reloads does not
  // run again.
  for (const harness of ['starting', 'stopped', 'starting', 'degraded'])
    await act(async () => tell({ harness }));
  expect(loadState).not.toHaveBeenCalled();
  await act(async () => tell({ harness: 'ready' }));
  expect(loadState).toHaveBeenCalledOnce();
});

test('a member who was removed reads so until they go on, however often the window asks', async () => {
  const answers: AuthState[] = [ready];
  const access = await open({
    product: {
      'system.loadRuntime': () => new Promise(() => undefined),
      'auth.loadState': async () => ({ ok: true, value: answers[0] }),
    },
    onRuntimeChanged: () => () => undefined,
  } as unknown as DesktopApi);
  // The empty list lacks organization `o`, which the member was in, so the provider shows
  // `suspended` instead of this answer.
  answers[0] = {
    kind: 'organization_required',
    userName: 'Ann',
    userEmail: 'ann@acme.example',
    organizations: [],
  };
  // The focus and the closed data both make the window ask.
  await act(async () => {
    // The second answer meets the suspended state already set and must not replace it; only
    // `atOnce` lets it through.
    await Promise.all([access().reload(), access().reload()]);
  });
  expect(access().state.kind).toBe('suspended');
  await act(async () => access().reload({ atOnce: true }));
  expect(access().state.kind).toBe('organization_required');
});
