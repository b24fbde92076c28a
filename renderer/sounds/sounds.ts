import type { SoundId } from '../../main/contracts/product-api/settings/sounds.ts';

const files = import.meta.glob<string>('./files/*.aac', { eager: true, query: '?url', import: 'default' });

let playing: HTMLAudioElement | null = null;

/** Plays one sound; a newer one cuts it short. */
export function playSound(id: SoundId, volume: number): void {
  playing?.pause();
  playing = new Audio(files[`./files/${id}.aac`]);
  playing.volume = volume;
  // A computer without a sound device is no fault.
  void playing.play().catch(() => undefined);
}
