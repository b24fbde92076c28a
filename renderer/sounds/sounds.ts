import type { SoundId } from '../../main/contracts/product-api/settings/sounds.ts';

const files = import.meta.glob<string>('./files/*.aac', { eager: true, query: '?url', import: 'default' });

let playing: HTMLAudioElement | null = null;
let waiting: readonly [SoundId, number] | null = null;

/** Plays one sound; a newer one cuts it short. */
export function playSound(id: SoundId, volume: number): void {
  playing?.pause();
  const sound = new Audio(files[`./files/${id}.aac`]);
  playing = sound;
  waiting = null;
  sound.volume = volume;
  const playNext = () => {
    if (playing !== sound) return;
    playing = null;
    if (waiting) playSound(...waiting);
  };
  sound.addEventListener('pause', playNext);
  sound.addEventListener('error', playNext);
  // A computer without a sound device is no fault.
  void sound.play().catch(playNext);
}

/** Lets the current sound finish: an answer and its achievement arrive together. Only the newest waits. */
export function queueSound(id: SoundId, volume: number): void {
  if (playing) waiting = [id, volume];
  else playSound(id, volume);
}
