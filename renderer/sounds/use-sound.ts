import { useCallback } from 'react';
import type { SoundCategory } from '../../main/contracts/product-api/settings/sounds.ts';
import { useSettings } from '../app/settings.tsx';
import { queueSound } from './sounds.ts';

/** Plays the sound that the member chose for a category, unless they have silenced it. */
export function useSound(): (category: SoundCategory) => void {
  const sounds = useSettings().settings?.sounds;
  return useCallback(
    (category) => {
      if (sounds?.enabled && sounds[category].enabled) queueSound(sounds[category].soundId, sounds.volume);
    },
    [sounds],
  );
}
