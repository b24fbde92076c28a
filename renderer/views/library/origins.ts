import { useMemo } from 'react';
import { useAccount } from '../../app/account.tsx';
import { useTexts } from '../../i18n/context.tsx';
import type { LibraryItem } from './items.ts';
import { useShares } from './shares.ts';

type Origin = Pick<LibraryItem, 'id' | 'branchKind' | 'ownerName' | 'createdAt'>;

/** Tells whose an item is, and whom the member has their copy from. */
export function useOrigins(): (item: Origin) => string {
  const { t } = useTexts();
  const { userName } = useAccount();
  const received = useShares('received');
  return useMemo(() => {
    const copies = new Map(received.map((share) => [share.copiedBranchId, share]));
    return ({ id, branchKind, ownerName, createdAt = '' }) => {
      if (branchKind === 'built_in' || branchKind === 'standard') return t(`library.origins.${branchKind}`);
      if (branchKind === 'shared') return t('library.origins.shared', { name: ownerName });
      if (ownerName !== userName) return ownerName;
      const share = copies.get(id);
      // Who keeps their own version accepts the offer too, but has nothing from its sender.
      const isCopy = share && Date.parse(createdAt) >= Date.parse(share.createdAt);
      return isCopy ? t('library.origins.copied', { name: share.sender.name }) : t('library.origins.own');
    };
  }, [received, t, userName]);
}
