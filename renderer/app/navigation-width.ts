import { useEffect, useEffectEvent, useState } from 'react';
import { SIDEBAR_DEFAULT_WIDTH } from '../../main/contracts/product-api/settings/device-settings.ts';
import { useDelayed } from '../data/delayed.ts';
import { useSettings } from './settings.tsx';

/** A drag passes through many widths. */
const SAVE_DELAY_MS = 300;

/** How wide the member has made the navigation, and the way to change it. */
export function useNavigationWidth(): readonly [width: number, change: (width: number) => void] {
  const { settings, change } = useSettings();
  const [dragged, setDragged] = useState<number | null>(null);
  const settled = useDelayed(dragged, SAVE_DELAY_MS);
  const save = useEffectEvent((sidebarWidth: number) => void change({ sidebarWidth }));
  useEffect(() => {
    if (settled !== null) save(settled);
  }, [settled]);
  return [dragged ?? settings?.sidebarWidth ?? SIDEBAR_DEFAULT_WIDTH, setDragged];
}
