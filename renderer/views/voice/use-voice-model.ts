/*
 * Keeps a view's copy of the speech model current and turns it into texts. On mount the hook asks
 * for the model and subscribes to change notices; answers and notices pass through one revision
 * check, so the newest stays. The functions after the hook are pure and work from a single
 * snapshot.
 */
import { useEffect, useState } from 'react';
import type { VoiceModelSnapshot } from '../../../main/contracts/ipc/voice-model.ts';
import { useRuntime } from '../../data/context.tsx';
import type { Texts } from '../../i18n/texts.ts';
import { resultOf } from '../chats/state/relay.ts';

type Operation = 'getModel' | 'downloadModel' | 'cancelModelDownload' | 'removeModel';

/** The speech model as it stands, and `run`, which returns whether an operation on it was accepted. */
export function useVoiceModel() {
  const { voice } = useRuntime().desktop;
  const [model, setModel] = useState<VoiceModelSnapshot | 'failed' | null>(null);
  // Built once per mount, so run and show keep their identity and the effect does not subscribe
  // again on each render.
  const [{ run, show }] = useState(() => {
    // An answer may be overtaken by a later notice.
    const showNewer = (next: VoiceModelSnapshot) =>
      setModel((known) => (known && known !== 'failed' && known.revision > next.revision ? known : next));
    return {
      show: showNewer,
      run: async (operation: Operation): Promise<boolean> => {
        const answer = await resultOf(voice[operation]());
        // A refused operation becomes 'failed' only while nothing is known; a model already shown
        // stays.
        if (answer.ok) showNewer(answer.value);
        else setModel((known) => known ?? 'failed');
        return answer.ok;
      },
    };
  });
  useEffect(() => {
    void run('getModel');
    return voice.onModelChanged(show);
  }, [voice, run, show]);
  return { model, run };
}

export const isInstalling = ({ state }: VoiceModelSnapshot) =>
  state === 'downloading' || state === 'verifying' || state === 'loading';

/**
 * Not rounded: 25 of 200 bytes gives 12.5. Needs a total above 0.
 */
export const percentOf = (model: VoiceModelSnapshot) => (100 * model.downloadedBytes) / model.totalBytes;

export function describeModel(model: VoiceModelSnapshot, { t, locale }: Texts): string {
  const { state, failure, totalBytes } = model;
  if (state === 'error') return t(`voice.model.failures.${failure === 'none' ? 'download' : failure}`);
  // Counts a megabyte as 1,000,000 bytes and rounds up, so 1,200,001 bytes reads as 2.
  const size = new Intl.NumberFormat(locale, { style: 'unit', unit: 'megabyte' }).format(
    Math.ceil(totalBytes / 1e6),
  );
  return state === 'not-downloaded' ? t('voice.model.missing', { size }) : t(`voice.model.states.${state}`);
}

/** Undefined where a download has nothing to do, or cannot work. */
export function downloadLabel({ state, failure }: VoiceModelSnapshot) {
  if (state === 'not-downloaded') return 'voice.model.download';
  if (state === 'paused') return 'voice.model.resume';
  return state === 'error' && failure !== 'unconfigured' ? 'common.retry' : undefined;
}
