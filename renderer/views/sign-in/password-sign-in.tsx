/*
 * Signs a member in with a password or through the browser, and leads to the steps for a new
 * account, an invitation or a forgotten password. The password way is a plain submit whose refusal
 * AuthForm shows. The browser way swaps the form for a waiting one until its command returns, and
 * keeps its refusal in fault, since it does not pass through the submit.
 */
import { ExternalLink } from 'lucide-react';
import { useRef, useState } from 'react';
import { useAccountAccess } from '../../app/account.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { Button, LinkButton } from '../../parts/button.tsx';
import { useSignInCommands } from './commands.ts';
import { AuthForm } from './form.tsx';
import { EmailField, PasswordField } from './account-fields.tsx';
import css from './sign-in.module.css';
import type { SignInStep } from './steps.ts';

interface PasswordSignInProps {
  readonly email: string;
  readonly onEmail: (email: string) => void;
  readonly onStep: (step: SignInStep) => void;
  /** The member was signed in until a moment ago. */
  readonly expired: boolean;
}

export function PasswordSignIn({ email, onEmail, onStep, expired }: PasswordSignInProps) {
  const { t } = useTexts();
  const commands = useSignInCommands();
  const { signOutFailed } = useAccountAccess();
  // Fixed at the first render and never set again, so typing an address neither brings up the
  // welcome nor changes which field was meant to have the focus.
  const [startedWithEmail] = useState(email !== '');
  const [password, setPassword] = useState('');
  const [inBrowser, setInBrowser] = useState(false);
  const [fault, setFault] = useState<string | null>(null);
  // A ref, not state: continueInBrowser is still waiting when cancel runs, and its closure would
  // see the state of an older render.
  const cancelled = useRef(false);

  const continueInBrowser = async () => {
    cancelled.current = false;
    setFault(null);
    setInBrowser(true);
    const refusal = await commands.signInInBrowser();
    // After a cancel the refusal is the member's own doing, so it is not shown as a fault.
    setFault(cancelled.current ? null : refusal);
    setInBrowser(false);
  };
  // Leaves the waiting form up; it goes only when the browser command returns and inBrowser is
  // reset.
  const cancel = () => {
    cancelled.current = true;
    void commands.signOut();
  };

  // An expired session goes before a failed sign-out, and both before the welcome. Without a
  // remembered address the last line gives false, which spreads to no props.
  const remark = () => {
    if (expired) return { text: t('signIn.expiredText') };
    if (signOutFailed) return { text: t('signIn.signOutFailed') };
    return startedWithEmail && { text: t('signIn.welcome') };
  };
  // The password is held in this component, so what was typed is still there when the form comes
  // back.
  if (inBrowser) {
    return (
      <AuthForm
        title={t('signIn.browserWaiting')}
        text={t('signIn.browserWaitingText')}
        backLabel={t('common.cancel')}
        onBack={cancel}
      />
    );
  }
  return (
    <AuthForm
      title={t(expired ? 'signIn.expiredTitle' : 'signIn.title')}
      {...remark()}
      submit={t('signIn.submit')}
      fault={fault}
      onSubmit={() => commands.signInWithPassword(email, password)}
      after={
        <>
          <p className={css.or}>{t('signIn.or')}</p>
          <Button className={css.wide} onClick={() => void continueInBrowser()}>
            <ExternalLink size={16} strokeWidth={1.75} aria-hidden="true" />
            {t('signIn.browser')}
          </Button>
          <p className={css.others}>
            <span>{t('signIn.newHere')}</span>
            <span className={css.ways}>
              <LinkButton onClick={() => onStep('create')}>{t('signIn.create')}</LinkButton>
              <span aria-hidden="true">·</span>
              <LinkButton onClick={() => onStep('invitation')}>{t('signIn.invitation')}</LinkButton>
            </span>
          </p>
        </>
      }
    >
      <EmailField value={email} onChange={onEmail} autoFocus={!startedWithEmail} />
      <PasswordField
        value={password}
        onChange={setPassword}
        autoFocus={startedWithEmail}
        aside={<LinkButton onClick={() => onStep('recover')}>{t('signIn.forgot')}</LinkButton>}
      />
    </AuthForm>
  );
}
