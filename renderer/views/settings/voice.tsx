/*
 * Shows the settings for the voice model: its download, its removal and its current state in
 * words. The model and the operations on it come from useVoiceModel; the component itself only
 * remembers whether the removal is being confirmed. Which buttons appear is derived from the model
 * on each render, so they follow it from state to state.
 */
import { useState } from 'react';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { Confirmation } from '../../parts/dialog.tsx';
import { ProgressTrack } from '../../parts/progress-track.tsx';
import { Failure, SkeletonRows } from '../../parts/states.tsx';
import { useToast } from '../../parts/toasts.tsx';
import {
  describeModel,
  downloadLabel,
  isInstalling,
  percentOf,
  useVoiceModel,
} from '../voice/use-voice-model.ts';
import { Row } from './rows.tsx';
import css from './settings.module.css';

export function VoiceSettings() {
  const texts = useTexts();
  const { t } = texts;
  const toast = useToast();
  const { model, run } = useVoiceModel();
  const [removing, setRemoving] = useState(false);
  // Null means the model's state is not known yet, while 'failed' means it could not be read and
  // offers another try.
  if (model === null) return <SkeletonRows count={2} />;
  if (model === 'failed')
    return <Failure title={t('voice.model.unknown')} onRetry={() => void run('getModel')} />;

  const installing = isInstalling(model);
  // May be empty when there is nothing to download; the main button then turns into the one for
  // removal.
  const label = installing ? 'voice.model.pause' : downloadLabel(model);
  // A partial download can be removed too, but not while it is still running: it has to be paused
  // first.
  const removable = !installing && model.downloadedBytes > 0;
  // Pauses a running download and starts or continues one otherwise. Only a download that did not
  // start is reported; a pause that fails shows no toast.
  const toggleDownload = async () => {
    const taken = await run(installing ? 'cancelModelDownload' : 'downloadModel');
    if (!taken && !installing) toast({ tone: 'warning', text: t('voice.model.failures.download') });
  };
  // Null tells the confirmation that it worked, a text that it did not.
  const remove = async () => ((await run('removeModel')) ? null : t('voice.model.notRemoved'));
  const askToRemove = () => setRemoving(true);
  // With a paused download that has bytes on disk, both buttons show: a quiet one to remove and
  // the main one to go on. With nothing left to download, label is empty and the main button alone
  // does the removing. With neither a label nor anything to remove, the row has no button.
  return (
    <>
      <p className={css.remark}>{t('voice.about')}</p>
      <Row name={t('voice.model.name')}>
        {label && removable && (
          <Button small look="quiet" onClick={askToRemove}>
            {t('voice.model.remove')}
          </Button>
        )}
        {/* One button for the next step, so that the focus stays on it from state to state. */}
        {(label || removable) && (
          <Button small onClick={label ? () => void toggleDownload() : askToRemove}>
            {t(label ?? 'voice.model.remove')}
          </Button>
        )}
      </Row>
      {(installing || model.state === 'paused') && (
        <ProgressTrack label={t('voice.model.name')} percent={percentOf(model)} />
      )}
      <p role="status" className={css.remark}>
        {describeModel(model, texts)}
      </p>
      {removing && (
        <Confirmation
          critical
          title={t('voice.model.removeTitle')}
          text={t('voice.model.removeText')}
          action={t('voice.model.remove')}
          onConfirm={remove}
          onClose={() => setRemoving(false)}
        />
      )}
    </>
  );
}
