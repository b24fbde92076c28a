import { useState } from 'react';
import { useTexts } from '../../../i18n/context.tsx';
import { Button } from '../../../parts/button.tsx';
import { Dialog, DialogActions, DialogText, Refusal } from '../../../parts/dialog.tsx';
import { TextField } from '../../../parts/field.tsx';
import css from './connectors.module.css';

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
  const [username, setUsername] = useState('');
  const [secret, setSecret] = useState('');
  const [working, setWorking] = useState(false);
  const [refusal, setRefusal] = useState<string | null>(null);
  const isToken = kind === 'token';
  // Basic authentication joins name and password with a colon.
  const hasColon = kind === 'basic' && username.includes(':');
  const isComplete = isToken ? secret.trim() !== '' : username.trim() !== '' && secret !== '' && !hasColon;
  const save = async () => {
    setWorking(true);
    setRefusal(
      await onSave(isToken ? { token: secret.trim() } : { username: username.trim(), password: secret }),
    );
    setWorking(false);
  };
  return (
    <Dialog title={title} width={480} short persistent onClose={() => working || onCancel()}>
      <DialogText>{text}</DialogText>
      <form
        className={css.form}
        onSubmit={(event) => {
          event.preventDefault();
          if (isComplete && !working) void save();
        }}
      >
        {!isToken && (
          <TextField
            label={t('connectors.login.username')}
            {...(kind === 'windows' && { note: t('connectors.login.domain') })}
            fault={hasColon ? t('connectors.login.colon') : null}
            autoComplete="off"
            spellCheck={false}
            maxLength={256}
            readOnly={working}
            value={username}
            onChange={({ currentTarget }) => setUsername(currentTarget.value)}
          />
        )}
        <TextField
          label={t(isToken ? 'connectors.login.token' : 'signIn.password')}
          type="password"
          autoComplete="off"
          maxLength={isToken ? 4096 : 1024}
          readOnly={working}
          value={secret}
          onChange={({ currentTarget }) => setSecret(currentTarget.value)}
        />
        <Refusal text={refusal} />
        <DialogActions>
          <Button look="quiet" off={working} onClick={onCancel}>
            {t('common.cancel')}
          </Button>
          <Button type="submit" look="filled" off={!isComplete} working={working}>
            {t('common.save')}
          </Button>
        </DialogActions>
      </form>
    </Dialog>
  );
}
