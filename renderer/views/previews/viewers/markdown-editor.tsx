/*
 * Edits a Markdown file's text and saves it against the revision last read. The parent holds the
 * draft: typing hands back the new text together with the checksum of the stored text it began
 * from. Comparing that base with the checksum of what is stored now shows whether the file has
 * changed underneath. A save or a discard ends through onDone, while a conflict calls onStale to
 * have the file looked at again.
 */
import { useMemo, useState, type KeyboardEvent } from 'react';
import { MAX_ARTIFACT_PREVIEW_TEXT_CHARS } from '../../../../main/contracts/ipc/limits.ts';
import { useRuntime } from '../../../data/context.tsx';
import { useTexts } from '../../../i18n/context.tsx';
import { Button } from '../../../parts/button.tsx';
import { Confirmation } from '../../../parts/dialog.tsx';
import { FaultLine } from '../../../parts/fault-line.tsx';
import { useToast } from '../../../parts/toasts.tsx';
import { resultOf } from '../../chats/state/relay.ts';
import { checksum, type Draft } from '../draft.ts';
import css from '../previews.module.css';
import type { OpenFile } from '../use-file.ts';

interface EditorProps {
  readonly file: OpenFile;
  /** The file at the last look. */
  readonly stored: { readonly text: string; readonly revision?: string | undefined };
  /** Null until the member types. */
  readonly draft: Draft | null;
  readonly onChange: (draft: Draft) => void;
  /** The file is not as it was at the last look. */
  readonly onStale: () => void;
  readonly onDone: () => void;
}

export function MarkdownEditor({ file, stored, draft, onChange, onStale, onDone }: EditorProps) {
  const { t } = useTexts();
  const { artifacts } = useRuntime().desktop;
  const toast = useToast();
  const [state, setState] = useState<'editing' | 'saving' | 'failed' | 'discarding'>('editing');
  const storedChecksum = useMemo(() => checksum(stored.text), [stored.text]);
  // Without a draft the base is the current checksum, so there is no conflict. Once typing starts
  // the base stays put: a draft begun on A conflicts when a later look brings B.
  const { text, base } = draft ?? { text: stored.text, base: storedChecksum };
  const hasConflict = base !== storedChecksum;
  // A text of exactly the limit can still be saved.
  const isTooLong = text.length > MAX_ARTIFACT_PREVIEW_TEXT_CHARS;

  const save = async () => {
    // Without a revision there is nothing to save against, so this fails before any request is
    // made.
    if (stored.revision === undefined) return setState('failed');
    setState('saving');
    // The revision comes from the latest look, not from the draft's start. That is what lets an
    // overwrite go through after a conflict has been reloaded.
    const request = {
      previewHandleId: file.previewHandleId,
      expectedRevision: stored.revision,
      text,
    };
    const saved = await resultOf(artifacts.saveText(request));
    if (saved.ok) {
      toast({ tone: 'success', text: t('previews.edit.saved', { name: file.displayName }) });
      return onDone();
    }
    // Set before the reload, so the failure shows at once. When the changed text arrives, the
    // conflict message takes its place.
    setState('failed');
    if (saved.code === 'conflict') onStale();
  };
  // Text that matches its base again, even after typing and undoing, closes without a question.
  const cancel = () => (checksum(text) === base ? onDone() : setState('discarding'));
  const onKeyDown = (event: KeyboardEvent) => {
    const isSave = event.key === 's' && (event.ctrlKey || event.metaKey);
    // Other keys go on to the text field, and during a save neither shortcut acts.
    if (state === 'saving' || (!isSave && event.key !== 'Escape')) return;
    event.preventDefault();
    if (!isSave) cancel();
    // Writing over somebody else's change takes the button that says so.
    else if (!hasConflict && !isTooLong) void save();
  };
  // The order matters when several hold: excess length comes first because it blocks even an
  // overwrite, and a conflict says more than a plain failure.
  const fault = isTooLong ? 'tooLong' : hasConflict ? 'conflict' : state === 'failed' && 'failed';
  return (
    <>
      <div className={css.tools}>
        <Button
          small
          look={hasConflict ? 'critical' : 'filled'}
          off={isTooLong}
          working={state === 'saving'}
          onClick={() => void save()}
        >
          {t(hasConflict ? 'previews.edit.overwrite' : 'common.save')}
        </Button>
        <Button small look="quiet" off={state === 'saving'} onClick={cancel}>
          {t('common.cancel')}
        </Button>
      </div>
      {fault && (
        <div className={css.fault}>
          <FaultLine>{t(`previews.edit.${fault}`)}</FaultLine>
        </div>
      )}
      <textarea
        autoFocus
        aria-label={t('previews.edit.text')}
        className={css.editor}
        value={text}
        readOnly={state === 'saving'}
        onChange={({ target }) => onChange({ base, text: target.value })}
        onKeyDown={onKeyDown}
      />
      {state === 'discarding' && (
        <Confirmation
          critical
          title={t('previews.edit.discardTitle')}
          text={t('previews.edit.discardText')}
          action={t('previews.edit.discard')}
          decline={t('previews.edit.keep')}
          onConfirm={onDone}
          onClose={() => setState('editing')}
        />
      )}
    </>
  );
}
