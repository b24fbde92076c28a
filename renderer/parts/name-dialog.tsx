import { useState } from 'react';
import { useTexts } from '../i18n/context.tsx';
import { Button } from './button.tsx';
import { Dialog, DialogActions, DialogForm, Refusal, useDialogAction } from './dialog.tsx';
import { TextField } from './field.tsx';

interface NameDialogProps {
  readonly title: string;
  readonly label: string;
  readonly name?: string;
  readonly maxLength: number;
  /** What something without a name is called; without it a name is needed. */
  readonly unnamed?: string;
  readonly note?: string | undefined;
  readonly action?: string;
  /** Returns why the name was not taken, or null. */
  readonly onSave: (name: string) => Promise<string | null>;
  readonly onClose: () => void;
}

/** Asks for the name of one thing. */
export function NameDialog(props: NameDialogProps) {
  const { title, label, name = '', maxLength, unnamed, note, action, onSave, onClose } = props;
  const { t } = useTexts();
  // A name that came from elsewhere may be longer than one that can be given here.
  const [typed, setTyped] = useState(name.slice(0, maxLength));
  const { run, working, refusal } = useDialogAction(onClose);
  const wanted = typed.trim();
  const isMissing = wanted === '' && unnamed === undefined;
  return (
    <Dialog title={title} width={420} short onClose={onClose}>
      <DialogForm onSubmit={() => isMissing || void run(() => onSave(wanted))}>
        <TextField
          autoFocus
          label={label}
          value={typed}
          maxLength={maxLength}
          placeholder={unnamed}
          {...(note !== undefined && { note })}
          onFocus={({ currentTarget }) => currentTarget.select()}
          onChange={({ currentTarget }) => setTyped(currentTarget.value)}
        />
        <Refusal text={refusal} />
        <DialogActions>
          <Button look="quiet" onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <Button type="submit" look="filled" off={isMissing} working={working}>
            {action ?? t('common.save')}
          </Button>
        </DialogActions>
      </DialogForm>
    </Dialog>
  );
}
