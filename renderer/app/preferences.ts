import { useCallback } from 'react';
import type {
  MemberPreferenceChange,
  MemberPreferences,
} from '../../main/contracts/product-api/member/preferences.ts';
import { useReading, useRuntime } from '../data/context.tsx';
import { settle } from '../data/outcome.ts';
import { useAccount } from './account.tsx';

interface Preferences {
  /** Undefined until they have been read. */
  readonly preferences: MemberPreferences | undefined;
  /** Acts at once. What could not be kept still holds until the window closes. */
  readonly prefer: (change: MemberPreferenceChange) => void;
}

/** What the window remembers for the member on this computer. */
export function usePreferences(): Preferences {
  const { desktop, readings } = useRuntime();
  const { userId, organizationId } = useAccount();
  const { value: preferences } = useReading('preferences.load', { userId, organizationId });
  const prefer = useCallback(
    (change: MemberPreferenceChange) => {
      const scope = { userId, organizationId };
      const known = readings.get('preferences.load', scope).value;
      if (known) readings.put('preferences.load', scope, { ...known, [change.key]: change.value });
      void settle(desktop.product['preferences.save']({ scope, change }));
    },
    [desktop, readings, userId, organizationId],
  );
  return { preferences, prefer };
}
