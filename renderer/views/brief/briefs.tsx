import { lazy, Suspense, useCallback, useState } from 'react';
import type { WhatsNewReleaseId } from '../../../main/contracts/product-api/member/scope.ts';
import { useAccount } from '../../app/account.tsx';
import { useReading, useRuntime } from '../../data/context.tsx';
import { settle } from '../../data/outcome.ts';
import type { Brief } from './steps.tsx';

/** The releases whose news this window can show; the others join with what they tell of. */
const RELEASE: WhatsNewReleaseId = 'map-and-monitor';

const Steps = lazy(() => import('./steps.tsx'));

interface BriefsProps {
  readonly shown: Brief | null;
  readonly close: () => void;
}

/** A new member is welcomed once, and everybody hears once of what is new. */
export function useBriefs(): BriefsProps & { readonly open: (brief: Brief) => void } {
  const { desktop, readings } = useRuntime();
  const { userId, organizationId } = useAccount();
  const welcome = useReading('onboarding.load', { userId, organizationId }).value;
  const news = useReading('whatsNew.release.load', { userId, organizationId, release: RELEASE }).value;
  const [asked, setAsked] = useState<Brief | null>(null);
  const due = welcome?.complete === false ? 'welcome' : welcome && news?.complete === false ? 'news' : null;
  const shown = asked ?? due;
  const close = useCallback(() => {
    const scope = { userId, organizationId };
    const release = { ...scope, release: RELEASE };
    const { product } = desktop;
    setAsked(null);
    // What could not be kept is shown again with the next start, not at once.
    const complete = { complete: true };
    if (shown === 'welcome') readings.put('onboarding.load', scope, complete);
    // Whoever has been welcomed has seen everything new.
    readings.put('whatsNew.release.load', release, complete);
    void settle(
      shown === 'welcome'
        ? product['onboarding.complete'](scope)
        : product['whatsNew.release.complete'](release),
    );
  }, [desktop, readings, userId, organizationId, shown]);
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
