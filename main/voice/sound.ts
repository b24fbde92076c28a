/*
 * Decides where recorded audio holds sound, so that text the model made up over silence can be
 * told apart. The samples become one energy per 20 ms frame, the energies become flags against a
 * threshold that depends on the source, and a stretch counts as sound when enough of its flags are
 * set.
 */
import { BYTES_PER_SAMPLE, SPEECH_SAMPLE_RATE } from '../contracts/media/wav.ts';
import type { MeetingSource } from '../contracts/meetings/records.ts';
import type { TranscriptionSegment } from './whisper.ts';

const FRAME_MILLISECONDS = 20;
const FRAME_SAMPLES = (SPEECH_SAMPLE_RATE * FRAME_MILLISECONDS) / 1000;
const SOUND_FRAME_RMS = 200;
const MICROPHONE_SOUND_FRAME_RMS = 50;
/**
 * A factor on energy, so it asks for roughly 3.2 times the amplitude.
 */
const MICROPHONE_SOUND_ABOVE_QUIET = 10;
const QUIET_PERCENTILE = 0.1;
const MIN_SOUND_FRAMES = 10;
const SEGMENT_SOUND_MARGIN_MILLISECONDS = 500;

/**
 * Turns an RMS level into the sum of squares of a full frame, so frames are compared without a
 * division or a root.
 */
const energyAt = (rms: number) => rms ** 2 * FRAME_SAMPLES;

function frameEnergies(pcm: Uint8Array): Float64Array {
  // The offset matters because `pcm` may be a view into a larger buffer.
  const view = new DataView(pcm.buffer, pcm.byteOffset, pcm.byteLength);
  const samples = Math.floor(pcm.byteLength / BYTES_PER_SAMPLE);
  // Rounding up gives leftover samples a shorter last frame; an odd trailing byte is ignored.
  return new Float64Array(Math.ceil(samples / FRAME_SAMPLES)).map((_, frame) => {
    const end = Math.min(samples, (frame + 1) * FRAME_SAMPLES);
    let energy = 0;
    for (let at = frame * FRAME_SAMPLES; at < end; at++) {
      const sample = view.getInt16(at * BYTES_PER_SAMPLE, true);
      energy += sample * sample;
    }
    return energy;
  });
}

/** A noisy microphone needs sound well above its own background. */
function microphoneThreshold(energies: Float64Array): number {
  // Takes the tenth percentile, index 10 of 101 frames. Sorting a copy keeps the frames in time
  // order, and empty audio falls back to 0.
  const quiet = energies.toSorted()[Math.floor((energies.length - 1) * QUIET_PERCENTILE)] ?? 0;
  return Math.max(energyAt(MICROPHONE_SOUND_FRAME_RMS), quiet * MICROPHONE_SOUND_ABOVE_QUIET);
}

/** One flag for each frame of the audio. */
export function soundFrames(pcm: Uint8Array, source: MeetingSource): boolean[] {
  const energies = frameEnergies(pcm);
  const threshold = source === 'you' ? microphoneThreshold(energies) : energyAt(SOUND_FRAME_RMS);
  return Array.from(energies, (energy) => energy > threshold);
}

/**
 * Ten frames are 200 ms in total and need not be adjacent.
 */
export function hasSound(flags: readonly boolean[]): boolean {
  return flags.filter(Boolean).length >= MIN_SOUND_FRAMES;
}

/** The model invents text on silence, so a segment counts only where something was heard. */
export function overSound(flags: readonly boolean[], segment: TranscriptionSegment): boolean {
  // A segment from 1000 to 2000 ms is widened to 500 and 2500, which gives frames 25 up to but not
  // including 125. A start below zero is clamped, because `slice` would count it from the end.
  const from = Math.floor(
    (segment.fromMilliseconds - SEGMENT_SOUND_MARGIN_MILLISECONDS) / FRAME_MILLISECONDS,
  );
  const to = Math.ceil((segment.toMilliseconds + SEGMENT_SOUND_MARGIN_MILLISECONDS) / FRAME_MILLISECONDS);
  return hasSound(flags.slice(Math.max(0, from), to));
}
