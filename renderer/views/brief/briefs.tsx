import { lazy, Suspense, useCallback, useState } from 'react';
import type { WhatsNewReleaseId } from '../../../main/ipc/product-contract/member/scope.ts';
import { useAccount } from '../../app/account.tsx';
import { useReading, useRuntime } from '../../data/context.tsx';
import { settle } from '../../data/outcome.ts';

export type Brief = 'welcome' | 'news';

/** The releases whose news this window can show; the others join with what they tell of. */
const RELEASE: WhatsNewReleaseId = 'map-and-monitor';

const Steps = lazy(() => import('./steps.tsx'));

interface BriefsProps {
  readonly shown: Brief | null;
  readonly close: () => void;
}

/** A new member is welcomed once, and everybody hears once of what is new. */
export function useBriefs(): BriefsProps & { readonly open: (brief: Brief) => void } {
  const { desktop } = useRuntime();
  const { userId, organizationId } = useAccount();
  const scope = { userId, organizationId };
  const welcome = useReading('onboarding.load', scope).value;
  const news = useReading('whatsNew.release.load', { ...scope, release: RELEASE }).value;
  const [asked, setAsked] = useState<Brief | null>(null);
  const [seen, setSeen] = useState<readonly Brief[]>([]);
  const due = welcome?.complete === false ? 'welcome' : welcome && news?.complete === false ? 'news' : null;
  const shown = asked ?? (due !== null && !seen.includes(due) ? due : null);
  const close = useCallback(() => {
    setAsked(null);
    // Whoever has been welcomed has seen everything new.
    setSeen(shown === 'welcome' ? ['welcome', 'news'] : ['news']);
    const member = { userId, organizationId };
    const { product } = desktop;
    void settle(
      shown === 'welcome'
        ? product['onboarding.complete'](member)
        : product['whatsNew.release.complete']({ ...member, release: RELEASE }),
    );
  }, [desktop, userId, organizationId, shown]);
  return { shown, close, open: setAsked };
}

export function Briefs({ shown, close }: BriefsProps) {
  if (shown === null) return null;
  return (
    <Suspense fallback={null}>
      <Steps key={shown} brief={shown} onClose={close} />
    </Suspense>
  );
}
