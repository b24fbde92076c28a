import { createContext, use, useCallback, useEffect, useMemo, useRef, useState, type ReactNode } from 'react';
import type { AuthState } from '../../main/contracts/product-api/auth/state.ts';
import type { PersonView } from '../../main/contracts/product-api/people/people.ts';
import { useRuntime } from '../data/context.tsx';
import { settle, settlePlain } from '../data/outcome.ts';

type Account = Extract<AuthState, { readonly kind: 'ready' }>;

/** A member whose network comes back need not press anything. */
const RETRY_MS = 5_000;
/** A sign-in or sign-out can end before the window hears that it began, and then nothing else tells of its end. */
const SETTLING_MS = 500;
const EXPIRED: AuthState = { kind: 'expired', message: 'The session has ended.' };
const REMOVED: AuthState = { kind: 'suspended', message: 'Organization access ended.' };

interface AccountAccess {
  readonly state: AuthState;
  /** Asks anew where the member stands, after anything that may have changed it. */
  readonly reload: (options?: { readonly atOnce?: true }) => Promise<void>;
  /** The member is signed out here in any case. */
  readonly signOut: () => Promise<void>;
  /** The last sign-out did not reach the cloud, where the session may go on. */
  readonly signOutFailed: boolean;
}

const AccountContext = createContext<AccountAccess>({
  state: { kind: 'loading' },
  reload: () => Promise.resolve(),
  signOut: () => Promise.resolve(),
  signOutFailed: false,
});

export const useAccountAccess = () => use(AccountContext);

/** The signed-in member; only for what shows inside the shell. */
export function useAccount(): Account {
  const account = accountOf(useAccountAccess().state);
  if (!account) throw new Error('Nobody is signed in.');
  return account;
}

/** The signed-in member as people are shown. */
export function useMe(): PersonView {
  const { userId: id, userName: name, userInitials: initials } = useAccount();
  return { id, name, initials };
}

/** A member whose agents are not set up yet works with everything else. */
export function accountOf(state: AuthState): Account | null {
  if (state.kind === 'ready') return state;
  return state.kind === 'ai_setup_required' ? state.account : null;
}

export function AccountProvider({ children }: { readonly children: ReactNode }) {
  const { desktop, readings, health } = useRuntime();
  const [state, setState] = useState<AuthState>({ kind: 'loading' });
  const [settling, setSettling] = useState(false);
  const [signOutFailed, setSignOutFailed] = useState(false);
  const leaving = useRef(false);
  const reload = useCallback<AccountAccess['reload']>(
    async (options = {}) => {
      const outcome = await settlePlain(desktop.product['auth.loadState'](options));
      if (!outcome.ok) return;
      const next = outcome.value;
      const askedFor = leaving.current;
      if (next.kind === 'signed_out') leaving.current = false;
      else if (next.kind !== 'loading') setSignOutFailed(false);
      setSettling(next.kind === 'loading');
      setState((current) => {
        // While a sign-in or sign-out is going on, the member stays where they started it and can still cancel.
        if (next.kind === 'loading' || JSON.stringify(next) === JSON.stringify(current)) return current;
        if (scopeOf(current) !== scopeOf(next)) readings.clear();
        // Who did not ask for it is told why they have to sign in again.
        const wasThere = accountOf(current) !== null || current.kind === 'expired';
        if (next.kind === 'signed_out' && wasThere && !askedFor) return EXPIRED;
        const isTold = current === REMOVED && next.kind === 'organization_required' && !options.atOnce;
        return isTold || hasLostOrganization(current, next) ? REMOVED : next;
      });
    },
    [desktop, readings],
  );
  const signOut = useCallback(async () => {
    leaving.current = true;
    const outcome = await settle(desktop.product['auth.signOut']({}));
    setSignOutFailed(!outcome.ok);
    await reload();
  }, [desktop, reload]);
  const authentication = health?.authentication;
  // The check whether agents are set up can pass only once the engine is there, and a sooner one would start it again.
  const canCheckAgents = state.kind === 'ai_setup_required' && health?.harness === 'ready';
  useEffect(() => {
    void reload();
  }, [reload, authentication, canCheckAgents]);
  const unreachable = state.kind === 'unavailable';
  useEffect(() => {
    if (!settling && !unreachable) return;
    const timer = setInterval(() => void reload(), settling ? SETTLING_MS : RETRY_MS);
    return () => clearInterval(timer);
  }, [settling, unreachable, reload]);
  return (
    <AccountContext
      value={useMemo(
        () => ({ state, reload, signOut, signOutFailed }),
        [state, reload, signOut, signOutFailed],
      )}
    >
      {children}
    </AccountContext>
  );
}

function hasLostOrganization(current: AuthState, next: AuthState): boolean {
  const left = accountOf(current)?.organizationId;
  if (left === undefined || next.kind !== 'organization_required') return false;
  return !next.organizations.some(({ id }) => id === left);
}

function scopeOf(state: AuthState): string | null {
  const account = accountOf(state);
  return account && `${account.userId}:${account.organizationId}`;
}
