import { Sunrise } from 'lucide-react';
import { useEffect, useEffectEvent } from 'react';
import type { AchievementView } from '../../../main/contracts/product-api/achievements/achievements.ts';
import { useRuntime } from '../../data/context.tsx';
import { settle } from '../../data/outcome.ts';
import { loadAchievementCatalogue } from '../../i18n/achievements/index.ts';
import { useTexts } from '../../i18n/context.tsx';
import { useToast } from '../../parts/toasts.tsx';
import { achievementText } from '../../rules/achievements.ts';
import { useSound } from '../../sounds/use-sound.ts';
import css from './celebrations.module.css';
import { useAchievements } from './list.ts';

/** Tells of each unlock once, also of one that was earned while the window was closed. */
export function Celebrations({ onShow }: { readonly onShow: () => void }) {
  const { t, locale } = useTexts();
  const { desktop } = useRuntime();
  const toast = useToast();
  const play = useSound();
  const { list } = useAchievements();
  const pending = list?.find(({ pendingCelebration }) => pendingCelebration);
  const celebrate = async (achievement: AchievementView) => {
    const catalogue = await loadAchievementCatalogue(locale).catch(() => null);
    toast({
      tone: 'success',
      mark: <Sunrise className={css.sun} size={20} strokeWidth={1.75} aria-hidden="true" />,
      text: t('achievements.celebration', { title: achievementText(catalogue, achievement, 'title') }),
      action: { label: t('achievements.show'), run: onShow },
    });
    // Nothing else can be unlocked until this one has been seen.
    await settle(desktop.product['achievements.acknowledge']({ key: achievement.key }));
  };
  const onPending = useEffectEvent(() => pending && void celebrate(pending));
  useEffect(() => onPending(), [pending?.key]);
  useEffect(() => desktop.onAchievementUnlocked(() => play('achievements')), [desktop, play]);
  return null;
}
