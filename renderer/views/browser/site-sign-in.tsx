/*
 * Asks the member for the user name and password that a web site wants and sends them as a
 * 'signIn' request. Submitting sends the credentials, while cancelling or closing the dialog sends
 * null. The dialog doesn't close itself: it goes when signIn leaves the tab's state. The panel
 * keys it by the request's id, so another request starts with empty fields.
 */
import { useState, type FormEvent } from 'react';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { Dialog, DialogActions, DialogText, Refusal } from '../../parts/dialog.tsx';
import { TextField } from '../../parts/field.tsx';
import css from './browser.module.css';
import type { BrowserTab } from './state.ts';
import type { BrowserCommands } from './use-commands.ts';

interface SiteSignInProps {
  readonly tabId: string;
  readonly request: NonNullable<BrowserTab['signIn']>;
  readonly commands: BrowserCommands;
}

/** A web site's own login box, which no agent can answer. */
export function SiteSignIn({ tabId, request, commands }: SiteSignInProps) {
  const { t } = useTexts();
  const [username, setUsername] = useState('');
  const [password, setPassword] = useState('');
  // Null is the member's refusal. The requestId ties the answer to this one request, as the same
  // tab may ask again, for instance after a rejected password.
  const answer = (credentials: { username: string; password: string } | null) =>
    void commands.send({ kind: 'signIn', tabId, requestId: request.id, credentials });
  const submit = (event: FormEvent) => {
    // Without this the form would submit natively and navigate the app's own window.
    event.preventDefault();
    answer({ username, password });
  };
  return (
    <Dialog persistent title={t('browser.signIn.title', { host: request.host })} onClose={() => answer(null)}>
      <form className={css.signIn} onSubmit={submit}>
        <DialogText>{t('browser.signIn.text')}</DialogText>
        {!request.secure && <DialogText>{t('browser.signIn.insecure')}</DialogText>}
        <Refusal text={request.rejected ? t('browser.signIn.rejected') : null} />
        <TextField
          required
          label={t('browser.signIn.username')}
          {...(request.windows && { note: t('browser.signIn.domain') })}
          autoComplete="off"
          maxLength={256}
          value={username}
          onChange={({ target }) => setUsername(target.value)}
        />
        <TextField
          required
          type="password"
          label={t('browser.signIn.password')}
          autoComplete="off"
          maxLength={1024}
          value={password}
          onChange={({ target }) => setPassword(target.value)}
        />
        <DialogActions>
          <Button look="quiet" onClick={() => answer(null)}>
            {t('common.cancel')}
          </Button>
          <Button type="submit" look="filled">
            {t('browser.signIn.submit')}
          </Button>
        </DialogActions>
      </form>
    </Dialog>
  );
}
