/*
 * Holds the forms for making an account, recovering a password and waiting for an address to be
 * confirmed, plus the password rule that the invitation form shares. The first two get the address
 * from their parent, so it outlives a change of step. A submit answers null or a sentence, which
 * AuthForm shows. The waiting form has no submit; it keeps reloading the session until a new state
 * takes it off the screen.
 */
import { useEffect, useState } from 'react';
import { useAccountAccess } from '../../app/account.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { useSignInCommands } from './commands.ts';
import { AuthForm } from './form.tsx';
import { EmailField, NameField, PasswordField } from './account-fields.tsx';
import css from './sign-in.module.css';
import type { SignInState, SignInStep } from './steps.ts';

interface StepProps {
  readonly email: string | null;
  readonly onEmail: (email: string) => void;
  readonly onStep: (step: SignInStep) => void;
}

export function CreateAccount({ email, onEmail, onStep }: StepProps) {
  const { t } = useTexts();
  const commands = useSignInCommands();
  const [displayName, setDisplayName] = useState('');
  const [password, setPassword] = useState('');
  return (
    <AuthForm
      title={t('signIn.createTitle')}
      text={t('signIn.createText')}
      submit={t('signIn.createSubmit')}
      onSubmit={() =>
        isStrong(password)
          ? commands.signUp({ displayName, email: email ?? '', password })
          : Promise.resolve(t('signIn.faults.weak_password'))
      }
      onBack={() => onStep('password')}
    >
      <NameField value={displayName} onChange={setDisplayName} />
      <EmailField value={email ?? ''} onChange={onEmail} />
      <PasswordField fresh value={password} onChange={setPassword} />
    </AuthForm>
  );
}

export function RecoverPassword({ email, onEmail, onStep }: StepProps) {
  const { t } = useTexts();
  const commands = useSignInCommands();
  // Switches between the two forms: null shows the request, an address shows the notice. It is set
  // only after the command answered null, to the address that was submitted.
  const [sentTo, setSentTo] = useState<string | null>(null);
  if (sentTo !== null) {
    return (
      <AuthForm
        title={t('signIn.verifyTitle')}
        text={t('signIn.recoverSent', { email: sentTo })}
        onBack={() => onStep('password')}
      />
    );
  }
  const send = async () => {
    const refusal = await commands.recoverPassword(email ?? '');
    if (refusal === null) setSentTo(email);
    return refusal;
  };
  return (
    <AuthForm
      title={t('signIn.recoverTitle')}
      text={t('signIn.recoverText')}
      submit={t('signIn.recoverSubmit')}
      onSubmit={send}
      onBack={() => onStep('password')}
    >
      <EmailField autoFocus value={email ?? ''} onChange={onEmail} />
    </AuthForm>
  );
}

const CHECK_EVERY_MS = 5_000;

/** Waits until the address is confirmed from the mail, in whatever browser that happens. */
export function VerifyEmail({
  state,
}: {
  readonly state: Extract<SignInState, { kind: 'verification_required' }>;
}) {
  const { t } = useTexts();
  const commands = useSignInCommands();
  const { reload } = useAccountAccess();
  const [refusal, setRefusal] = useState<string | null>(null);
  const wait = useSecondsUntil(state.resendAt);
  // Confirmation can happen outside this window, so the session is asked again every five seconds.
  // The cleanup stops the timer when the view goes.
  useEffect(() => {
    const timer = setInterval(() => void reload(), CHECK_EVERY_MS);
    return () => clearInterval(timer);
  }, [reload]);
  // Expiry goes before a failed check. A refusal from the resend button covers both until a resend
  // that works sets it back to null.
  const fault = state.expired
    ? t('signIn.verifyExpired')
    : state.checkFailed
      ? t('signIn.verifyCheckFailed')
      : null;
  return (
    <AuthForm
      title={t('signIn.verifyTitle')}
      text={t('signIn.verifyText', { email: state.email })}
      fault={refusal ?? fault}
      backLabel={t('signIn.otherAddress')}
      onBack={() => void commands.cancelVerification()}
    >
      <Button
        className={css.wide}
        off={wait > 0}
        onClick={() => void commands.resendVerification().then(setRefusal)}
      >
        {wait > 0 ? t('signIn.resendIn', { count: wait }) : t('signIn.resend')}
      </Button>
    </AuthForm>
  );
}

function useSecondsUntil(time: number): number {
  const [now, setNow] = useState(() => Date.now());
  // Rounds up, so the button stays off through the last part of a second: 2,500 ms left gives 3, 1
  // ms gives 1, and a time already past gives 0.
  const left = Math.max(0, Math.ceil((time - now) / 1000));
  useEffect(() => {
    if (left === 0) return undefined;
    const timer = setTimeout(() => setNow(Date.now()), 1000);
    return () => clearTimeout(timer);
  }, [left, now]);
  return left;
}

/** The same in every form that asks for a new password. */
export function isStrong(password: string): boolean {
  // Array.from counts code points, so a simple emoji counts once, not as two UTF-16 units. The
  // letter tests know ASCII only: Abcdefg1 passes, abcdefg1 fails for want of a capital.
  return (
    Array.from(password).length >= 8 &&
    /[a-z]/.test(password) &&
    /[A-Z]/.test(password) &&
    /\d/.test(password)
  );
}
