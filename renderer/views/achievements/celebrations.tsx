/*
 * Draws nothing itself: it watches the achievements for one whose celebration is pending and may
 * answer with a toast and a sound. Whether it does depends on how long ago the last celebration
 * was. Either way the achievement is acknowledged to the runtime.
 */
import { Sunrise } from 'lucide-react';
import { useEffect, useEffectEvent } from 'react';
import type { AchievementView } from '../../../main/contracts/product-api/achievements/achievements.ts';
import { Cell } from '../../data/cell.ts';
import { useRuntime } from '../../data/context.tsx';
import { useKept } from '../../data/kept.tsx';
import { settle } from '../../data/outcome.ts';
import { loadAchievementCatalogue } from '../../i18n/achievements/index.ts';
import { useTexts } from '../../i18n/context.tsx';
import { useToast } from '../../parts/toasts.tsx';
import { achievementText, mayCelebrate } from '../../rules/achievements.ts';
import { useSound } from '../../sounds/use-sound.ts';
import css from './celebrations.module.css';
import { useAchievements } from './list.ts';

/** Tells of an unlock now and then; the others are found among the achievements. */
export function Celebrations({ onShow }: { readonly onShow: () => void }) {
  const { t, locale } = useTexts();
  const { desktop } = useRuntime();
  const toast = useToast();
  const play = useSound();
  const { list } = useAchievements();
  const pending = list?.find(({ pendingCelebration }) => pendingCelebration);
  const latest = useKept('latest-celebration', () => new Cell<number | null>(null));
  const celebrate = async (achievement: AchievementView) => {
    // Set before the catalogue is awaited, so another unlock arriving meanwhile already counts
    // this one.
    latest.set(performance.now());
    const catalogue = await loadAchievementCatalogue(locale).catch(() => null);
    toast({
      tone: 'success',
      mark: <Sunrise className={css.sun} size={20} strokeWidth={1.75} aria-hidden="true" />,
      text: t('achievements.celebration', { title: achievementText(catalogue, achievement, 'title') }),
      action: { label: t('achievements.show'), run: onShow },
    });
    play('achievements');
  };
  // As an effect event it sees the current language and callbacks without making the effect run
  // again when they change.
  const onPending = useEffectEvent(() => {
    if (!pending) return;
    const now = performance.now();
    const last = latest.get();
    // Null stands for no celebration so far; otherwise the elapsed milliseconds are passed, such
    // as 65000 - 5000 = 60000.
    if (mayCelebrate(now, last === null ? null : now - last)) void celebrate(pending);
    // Nothing else can be unlocked until this one is acknowledged, seen or not.
    void settle(desktop.product['achievements.acknowledge']({ key: pending.key }));
  });
  // Depends on the key alone, so a fresh list with the same pending achievement does not celebrate
  // it twice.
  useEffect(() => onPending(), [pending?.key]);
  return null;
}
