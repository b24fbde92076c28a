// The composer is on the first screen, so all of dictation but its button is loaded at the first press.
import { Check, Mic } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useSettings } from '../../app/settings.tsx';
import { Cell, useCellValue } from '../../data/cell.ts';
import { useRuntime } from '../../data/context.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { IconButton } from '../../parts/button.tsx';
import type { Dictation, DictationState } from './dictation.ts';

const IDLE = new Cell<DictationState>({ phase: 'idle' });

/** A new `onText` means another draft: a running dictation ends, and its words go to the old one. */
export function useDictation(onText: (text: string) => void) {
  const { voice } = useRuntime().desktop;
  const microphoneId = useSettings().settings?.meetings.microphoneId ?? null;
  const [latest, setLatest] = useState<{ dictation: Dictation; onText: typeof onText } | null>(null);
  const dictation = latest?.onText === onText ? latest.dictation : null;
  useEffect(() => {
    void dictation?.start();
    return () => dictation?.leave();
  }, [dictation]);
  const start = async () => {
    const { createDictation } = await import('./dictation.ts');
    setLatest({ onText, dictation: createDictation({ voice, onText }, microphoneId) });
  };
  return { dictation, start };
}

/** One button through all phases, so that it keeps the focus. */
export function DictationButton({ dictation, start }: ReturnType<typeof useDictation>) {
  const { t } = useTexts();
  const phase = useCellValue(dictation?.state ?? IDLE, (state) => state.phase);
  const listening = phase === 'listening';
  const working = phase === 'starting' || phase === 'transcribing' || phase === 'waiting';
  const Icon = listening ? Check : Mic;
  return (
    <IconButton
      small
      label={t(listening ? 'voice.dictation.finish' : 'voice.dictation.start')}
      look={listening ? 'outlined' : 'quiet'}
      working={working}
      onClick={() => void (listening ? dictation?.finish() : start())}
    >
      {!working && <Icon size={16} strokeWidth={1.75} aria-hidden="true" />}
    </IconButton>
  );
}
