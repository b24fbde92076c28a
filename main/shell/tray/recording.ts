/*
 * Turns the state of a recording into finished text for the tray: a status line, level bars,
 * button labels and a short title. Idle gives null, which callers take as no recording to show.
 * The same state and texts give an equal result, so it can be compared with the last one to spare
 * a redraw.
 */
import { cutText } from '../../contracts/values/text.ts';
import { en, type NativeTexts } from '../native-texts/en.ts';

/**
 * The ellipsis counts as well: a title of 47 letters keeps 39 and the mark.
 */
const MAX_TRAY_TITLE = 40;
const LEVEL_STEPS = 5;

export type TrayRecordingText = NativeTexts['meetings']['tray'];
export const DEFAULT_TRAY_RECORDING_TEXT: TrayRecordingText = en.meetings.tray;

export type TrayRecordingState =
  | { readonly kind: 'idle' }
  | {
      readonly kind: 'recording' | 'paused';
      readonly title: string;
      readonly elapsedSeconds: number;
      /** How loud each side is, from 0 to 1. */
      readonly levels: { readonly you: number; readonly meeting: number };
    };

export interface TrayRecordingPresentation {
  readonly paused: boolean;
  readonly statusLabel: string;
  readonly levelsLabel: string;
  readonly pauseLabel: string;
  readonly stopLabel: string;
  readonly statusBarTitle: string;
}

export function createRuntimeTrayRecordingPresentation(
  state: TrayRecordingState,
  text: TrayRecordingText = DEFAULT_TRAY_RECORDING_TEXT,
): TrayRecordingPresentation | null {
  if (state.kind === 'idle') return null;
  const paused = state.kind === 'paused';
  const time = formatRecordingElapsed(state.elapsedSeconds);
  const title = cutText(state.title, MAX_TRAY_TITLE);
  return Object.freeze({
    paused,
    statusLabel: fill(paused ? text.paused : text.recording, { title, time }),
    levelsLabel: fill(text.levels, {
      you: formatRecordingLevel(state.levels.you),
      meeting: formatRecordingLevel(state.levels.meeting),
    }),
    pauseLabel: paused ? text.resume : text.pause,
    stopLabel: text.stop,
    statusBarTitle: `${paused ? '❚❚' : '●'} ${time}`,
  });
}

/**
 * 3725 seconds are 62 minutes and 5 seconds: the clock part is 02:05, and the hour goes before it,
 * 1:02:05. Hours appear from 60 minutes on and are not padded; fractions are dropped and negative
 * values count as 0.
 */
export function formatRecordingElapsed(elapsedSeconds: number): string {
  const whole = Math.max(Math.trunc(elapsedSeconds), 0);
  const padded = (value: number) => String(value).padStart(2, '0');
  const minutes = Math.floor(whole / 60);
  const clock = `${padded(minutes % 60)}:${padded(whole % 60)}`;
  return minutes >= 60 ? `${Math.floor(minutes / 60)}:${clock}` : clock;
}

export function formatRecordingLevel(level: number): string {
  // NaN and the infinities give an empty bar. Finite values are held between 0 and 1, as repeat
  // throws on a negative count.
  const loudness = Number.isFinite(level) ? Math.min(Math.max(level, 0), 1) : 0;
  // A level of 0.5 makes 2.5 steps, rounded up to 3 of 5.
  const full = Math.round(loudness * LEVEL_STEPS);
  return '▮'.repeat(full) + '▯'.repeat(LEVEL_STEPS - full);
}

/** In one pass: a meeting whose title looks like a placeholder keeps it. */
function fill(text: string, values: Readonly<Record<string, string>>): string {
  // A name without a value stays in the text as written, percent signs included.
  return text.replace(/%([a-z]+)%/g, (whole, name: string) => values[name] ?? whole);
}
