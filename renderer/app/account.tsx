import { createContext, use, useCallback, useEffect, useMemo, useState, type ReactNode } from 'react';
import type { AuthState } from '../../main/ipc/product-contract/auth/state.ts';
import { useRuntime } from '../data/context.tsx';
import { settlePlain } from '../data/outcome.ts';

export type Account = Extract<AuthState, { readonly kind: 'ready' }>;

/** A member whose network comes back need not press anything. */
const RETRY_MS = 5_000;

interface AccountAccess {
  readonly state: AuthState;
  /** Asks anew where the member stands, after anything that may have changed it. */
  readonly reload: () => Promise<void>;
}

const AccountContext = createContext<AccountAccess>({
  state: { kind: 'loading' },
  reload: () => Promise.resolve(),
});

export const useAccountAccess = () => use(AccountContext);

/** The signed-in member; only for what shows inside the shell. */
export function useAccount(): Account {
  const account = accountOf(useAccountAccess().state);
  if (!account) throw new Error('Nobody is signed in.');
  return account;
}

/** A member whose agents are not set up yet works with everything else. */
export function accountOf(state: AuthState): Account | null {
  if (state.kind === 'ready') return state;
  return state.kind === 'ai_setup_required' ? state.account : null;
}

export function AccountProvider({ children }: { readonly children: ReactNode }) {
  const { desktop, readings, health } = useRuntime();
  const [state, setState] = useState<AuthState>({ kind: 'loading' });
  const reload = useCallback(async () => {
    const outcome = await settlePlain(desktop.product['auth.loadState']({}));
    if (!outcome.ok) return;
    const next = outcome.value;
    setState((current) => {
      // While a sign-in or sign-out is going on, the member stays where they started it and can still cancel.
      if (next.kind === 'loading') return current;
      if (scopeOf(current) !== scopeOf(next)) readings.clear();
      return next;
    });
  }, [desktop, readings]);
  const authentication = health?.authentication;
  useEffect(() => {
    void reload();
  }, [reload, authentication]);
  const unreachable = state.kind === 'unavailable';
  useEffect(() => {
    if (!unreachable) return;
    const timer = setInterval(() => void reload(), RETRY_MS);
    return () => clearInterval(timer);
  }, [unreachable, reload]);
  return (
    <AccountContext value={useMemo(() => ({ state, reload }), [state, reload])}>{children}</AccountContext>
  );
}

function scopeOf(state: AuthState): string | null {
  const account = accountOf(state);
  return account && `${account.userId}:${account.organizationId}`;
}
