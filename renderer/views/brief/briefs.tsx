/*
 * Decides which briefs a member still has to see, and mounts the dialog for them. `useBriefs`
 * derives the list from the onboarding reading and one reading for each release; `Briefs` draws
 * that list and hands `close` on. Closing marks the readings complete locally and then tells the
 * product, so the dialog does not wait for an answer.
 */
import { lazy, Suspense, useState } from 'react';
import type { WhatsNewReleaseId } from '../../../main/contracts/product-api/member/scope.ts';
import { useAccount } from '../../app/account.tsx';
import { useReading, useRuntime } from '../../data/context.tsx';
import { settle } from '../../data/outcome.ts';
import type { Brief } from './steps.tsx';

const Steps = lazy(() => import('./steps.tsx'));

interface BriefsProps {
  readonly shown: readonly Brief[];
  readonly close: () => void;
}

/** A new member is welcomed once, and everybody is told once of each release. */
export function useBriefs(): BriefsProps & { readonly showNews: () => void } {
  const { desktop, readings } = useRuntime();
  const { userId, organizationId } = useAccount();
  const scope = { userId, organizationId };
  const welcome = useReading('onboarding.load', scope).value;
  // The `satisfies` makes the type checker demand an entry for every release id, and the keys of
  // this object drive all the loops below.
  const news = {
    'map-and-monitor': useReading('whatsNew.release.load', { ...scope, release: 'map-and-monitor' }).value,
    'item-chat': useReading('whatsNew.release.load', { ...scope, release: 'item-chat' }).value,
  } satisfies Record<WhatsNewReleaseId, unknown>;
  const releases = Object.keys(news) as WhatsNewReleaseId[];
  const isKnown = welcome && releases.every((release) => news[release]);
  // Nothing counts as unseen until the welcome and every release have been read, so no brief
  // appears on half the facts. With 'map-and-monitor' incomplete and 'item-chat' complete, this
  // gives ['map-and-monitor'].
  const unseen = isKnown ? releases.filter((release) => !news[release]?.complete) : [];
  const isNew = welcome?.complete === false;
  const [isAsked, setAsked] = useState(false);
  const close = () => {
    const { product } = desktop;
    setAsked(false);
    // What could not be kept is shown again with the next start, not at once.
    const complete = { complete: true };
    readings.put('onboarding.load', scope, complete);
    for (const release of releases) readings.put('whatsNew.release.load', { ...scope, release }, complete);
    // Whoever has been welcomed has seen everything new.
    if (isNew) void settle(product['onboarding.complete'](scope));
    else
      for (const release of unseen) void settle(product['whatsNew.release.complete']({ ...scope, release }));
  };
  // The welcome wins over everything else. News that was asked for lists all releases, seen or
  // not, until `close` resets `isAsked`.
  return { shown: isNew ? ['welcome'] : isAsked ? releases : unseen, close, showNews: () => setAsked(true) };
}

export function Briefs({ shown, close }: BriefsProps) {
  if (shown.length === 0) return null;
  return (
    <Suspense fallback={null}>
      <Steps key={shown.join()} briefs={shown} onClose={close} />
    </Suspense>
  );
}
