/*
 * Asks for a new name in a small dialog that closes itself only when the passed callback reports
 * no failure; otherwise the failure is shown and the typed text stays for another try.
 */
import { useState } from 'react';
import { useIsShown } from '../../data/shown.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { Dialog, DialogActions, Refusal, useRefusal } from '../../parts/dialog.tsx';
import { TextField } from '../../parts/field.tsx';
import css from './chats.module.css';

interface RenameDialogProps {
  readonly title: string;
  readonly name: string;
  readonly maxLength: number;
  /** Returns the sentence of a failure, or null. */
  readonly onRename: (name: string) => Promise<string | null>;
  readonly onClose: () => void;
}

export function RenameDialog({ title, name, maxLength, onRename, onClose }: RenameDialogProps) {
  const { t } = useTexts();
  const [typed, setTyped] = useState(name);
  const [working, setWorking] = useState(false);
  const [refusal, setRefusal] = useRefusal();
  const isShown = useIsShown();
  // The check, the button and the saved name all use the trimmed text, so three spaces count as
  // empty.
  const wanted = typed.trim();
  const save = async () => {
    setWorking(true);
    const failure = await onRename(wanted);
    setWorking(false);
    setRefusal(failure);
    // The member can cancel while the call is pending, so this is asked after the await; onClose
    // is then not called a second time.
    if (failure === null && isShown()) onClose();
  };
  return (
    <Dialog title={title} width={420} short onClose={onClose}>
      <form
        className={css.form}
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and load a page.
          event.preventDefault();
          // Enter submits as well, so an empty name and a second save are stopped here too.
          if (wanted !== '' && !working) void save();
        }}
      >
        <TextField
          label={t('chats.name')}
          value={typed}
          maxLength={maxLength}
          onFocus={({ currentTarget }) => currentTarget.select()}
          onChange={({ currentTarget }) => setTyped(currentTarget.value)}
        />
        <Refusal text={refusal} />
        <DialogActions>
          <Button look="quiet" onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <Button type="submit" look="filled" off={wanted === ''} working={working}>
            {t('common.save')}
          </Button>
        </DialogActions>
      </form>
    </Dialog>
  );
}
