/*
 * Asks for a meeting title in a one-field form and hands the trimmed text to the caller's
 * `onSubmit`. The answer decides what follows: null closes the dialog, a sentence appears at the
 * field and leaves it open for another try. What is done with the title is up to the caller, who
 * also supplies the heading and the button's text.
 */
import { useState, type FormEvent } from 'react';
import { MAX_MEETING_TITLE_LENGTH } from '../../../main/contracts/meetings/methods.ts';
import { useIsShown } from '../../data/shown.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { Dialog, DialogActions, useRefusal } from '../../parts/dialog.tsx';
import { TextField } from '../../parts/field.tsx';

interface TitleDialogProps {
  readonly heading: string;
  readonly action: string;
  readonly initial: string;
  readonly note?: string | undefined;
  /** Returns null when done; otherwise the dialog stays open and shows the sentence. */
  readonly onSubmit: (title: string) => Promise<string | null>;
  readonly onClose: () => void;
}

export function TitleDialog({ heading, action, initial, note, onSubmit, onClose }: TitleDialogProps) {
  const { t } = useTexts();
  // The field's `maxLength` limits what is typed, not a value set from code, so a longer initial
  // title is cut here.
  const [title, setTitle] = useState(initial.slice(0, MAX_MEETING_TITLE_LENGTH));
  const [working, setWorking] = useState(false);
  const [fault, setFault] = useRefusal();
  const isShown = useIsShown();
  const submit = async (event: FormEvent) => {
    event.preventDefault();
    // Enter in the field submits the form as well, so a second request is held off while the first
    // one runs.
    if (working) return;
    setWorking(true);
    // A title of nothing but blanks arrives at `onSubmit` as an empty string; it is not refused
    // here.
    const refusal = await onSubmit(title.trim());
    setWorking(false);
    setFault(refusal);
    // The dialog can be gone by the time the answer arrives, and `onClose` is not called for it
    // then.
    if (refusal === null && isShown()) onClose();
  };
  return (
    <Dialog title={heading} width={420} short onClose={onClose}>
      <form style={{ display: 'contents' }} onSubmit={(event) => void submit(event)}>
        <TextField
          autoFocus
          label={t('meetings.name')}
          value={title}
          maxLength={MAX_MEETING_TITLE_LENGTH}
          placeholder={t('meetings.untitled')}
          fault={fault}
          {...(note !== undefined && { note })}
          onChange={(event) => setTitle(event.currentTarget.value)}
        />
        <DialogActions>
          <Button look="quiet" onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <Button type="submit" look="filled" working={working}>
            {action}
          </Button>
        </DialogActions>
      </form>
    </Dialog>
  );
}
