/*
 * Asks for a login and hands it to the caller through `onSave`. The typed text is kept here;
 * `loginOf` turns it into a login or null, and null keeps the save button off. While `onSave` runs
 * the fields are locked, and its sentence, if there is one, appears beside the text still in
 * place. Closing after success is up to the caller.
 */
import { useState } from 'react';
import { useTexts } from '../../../i18n/context.tsx';
import { Button } from '../../../parts/button.tsx';
import { Dialog, DialogActions, DialogForm, DialogText, Refusal } from '../../../parts/dialog.tsx';
import { EMPTY_LOGIN, LoginFields, loginOf } from './login-fields.tsx';

export type Login = { readonly token: string } | { readonly username: string; readonly password: string };

interface LoginDialogProps {
  readonly title: string;
  readonly text: string;
  readonly kind: 'basic' | 'token' | 'windows';
  /** Returns the sentence of a failure, or null. */
  readonly onSave: (login: Login) => Promise<string | null>;
  readonly onCancel: () => void;
}

export function LoginDialog({ title, text, kind, onSave, onCancel }: LoginDialogProps) {
  const { t } = useTexts();
  const [typed, setTyped] = useState(EMPTY_LOGIN);
  const [working, setWorking] = useState(false);
  const [refusal, setRefusal] = useState<string | null>(null);
  const fields = kind === 'token' ? 'bearer' : kind;
  const complete = loginOf(fields, typed);
  const save = async () => {
    // Guards the submit of the form itself, so that one login is not sent twice.
    if (!complete || working) return;
    // The kind served to check the fields; `onSave` takes the login without it.
    const { kind: _kind, ...login } = complete;
    setWorking(true);
    setRefusal(await onSave(login));
    setWorking(false);
  };
  // A close is ignored while saving, so the dialog is still there to show a failure.
  return (
    <Dialog title={title} width={480} short persistent onClose={() => working || onCancel()}>
      <DialogText>{text}</DialogText>
      <DialogForm onSubmit={() => void save()}>
        <LoginFields kind={fields} value={typed} locked={working} onChange={setTyped} />
        <Refusal text={refusal} />
        <DialogActions>
          <Button look="quiet" off={working} onClick={onCancel}>
            {t('common.cancel')}
          </Button>
          <Button type="submit" look="filled" off={!complete} working={working}>
            {t('common.save')}
          </Button>
        </DialogActions>
      </DialogForm>
    </Dialog>
  );
}
