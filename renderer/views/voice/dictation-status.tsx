/*
 * Shows in the message box what a dictation is doing, following the phase in its state cell.
 * Nothing appears while it starts or rests without a fault. A fault gets a line of text, with a
 * link where the user can do something about it. The other phases show a status and a button to
 * discard, or the state of the speech model when that is not ready.
 */
import { X } from 'lucide-react';
import type { CSSProperties } from 'react';
import { useCell } from '../../data/cell.ts';
import { useRuntime } from '../../data/context.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { Button, IconButton, LinkButton } from '../../parts/button.tsx';
import { FaultLine } from '../../parts/fault-line.tsx';
import { ProgressTrack } from '../../parts/progress-track.tsx';
import { resultOf } from '../chats/state/relay.ts';
import type { Dictation } from './dictation.ts';
import { describeModel, downloadLabel, isInstalling, percentOf, useVoiceModel } from './use-voice-model.ts';
import css from './voice.module.css';

/** What dictation is doing, or why it cannot, inside the message box. */
export default function DictationStatus({ dictation }: { readonly dictation: Dictation }) {
  const { t } = useTexts();
  const { permissions } = useRuntime().desktop;
  const state = useCell(dictation.state);
  if (state.phase === 'starting') return null;
  if (state.phase === 'idle') {
    // Of the faults only 'failed' leaves recorded audio behind, so only there can `finish` send it
    // again.
    if (!state.fault) return null;
    return (
      <FaultLine>
        {t(`voice.dictation.faults.${state.fault}`)}{' '}
        {state.fault === 'failed' && (
          <LinkButton onClick={() => void dictation.finish()}>{t('common.retry')}</LinkButton>
        )}
        {state.fault === 'denied' && (
          <LinkButton onClick={() => void resultOf(permissions.openMicrophoneSettings())}>
            {t('settings.system.open')}
          </LinkButton>
        )}
      </FaultLine>
    );
  }
  // In this phase nothing has been recorded yet, so the button speaks of closing, though it calls
  // the same `discard`.
  const needsModel = state.phase === 'needsModel';
  return (
    <div className={css.status}>
      {state.phase === 'listening' && <Level {...state} />}
      {needsModel ? <ModelStatus /> : <p role="status">{t(`voice.dictation.${state.phase}`)}</p>}
      <IconButton
        small
        icon={X}
        label={t(needsModel ? 'common.close' : 'voice.dictation.discard')}
        onClick={() => dictation.discard()}
      />
    </div>
  );
}

/**
 * The square root lifts quiet speech: a level of 0.04 is drawn as 0.2, while 0 and 1 stay. 65
 * seconds read as 1:05. Screen readers get the status text instead.
 */
function Level({ level, seconds }: { readonly level: number; readonly seconds: number }) {
  return (
    <span className={css.level} style={{ '--level': Math.sqrt(level) } as CSSProperties} aria-hidden="true">
      <i />
      <i />
      <i />
      {Math.floor(seconds / 60)}:{String(seconds % 60).padStart(2, '0')}
    </span>
  );
}

function ModelStatus() {
  const texts = useTexts();
  const { t } = texts;
  const { model, run } = useVoiceModel();
  if (model === null) return <p />;
  if (model === 'failed') return <p role="status">{t('voice.dictation.faults.unavailable')}</p>;
  // Decides whether a download is offered: without a label there is no button.
  const label = downloadLabel(model);
  return (
    <>
      <p role="status">{describeModel(model, texts)}</p>
      {isInstalling(model) && <ProgressTrack label={t('voice.model.name')} percent={percentOf(model)} />}
      {label && (
        <Button small onClick={() => void run('downloadModel')}>
          {t(label)}
        </Button>
      )}
    </>
  );
}
