import { useCallback, useEffect, useState } from 'react';
import type { AchievementView } from '../../../main/contracts/product-api/achievements/achievements.ts';
import { useRuntime } from '../../data/context.tsx';
import { settle } from '../../data/outcome.ts';

/** The member's achievements: read once, then pushed by the runtime. Null until they are known. */
export function useAchievements() {
  const { desktop } = useRuntime();
  const [list, setList] = useState<readonly AchievementView[] | null>(null);
  const [hasFailed, setFailed] = useState(false);
  const reload = useCallback(async () => {
    const outcome = await settle(desktop.product['achievements.list']({}));
    setFailed(!outcome.ok);
    if (outcome.ok) setList(outcome.value);
  }, [desktop]);
  useEffect(() => {
    void reload();
    // The list is empty while the runtime has none to tell of.
    return desktop.onAchievementsChanged((next) => setList(next.length > 0 ? next : null));
  }, [desktop, reload]);
  return { list, hasFailed, reload };
}
