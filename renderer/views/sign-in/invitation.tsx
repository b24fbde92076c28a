/*
 * Leads an invited person through three stages: address, code, then name and password. Each stage
 * submits one onboarding command through run, and the step in the answer, not the form, decides
 * which stage comes next. The code, name and password live in the component, so they outlast a
 * change of stage, while the address belongs to the parent. The last stage ends with the session
 * reload inside the onboard command.
 */
import { useState } from 'react';
import type { InvitationOnboardingCommand } from '../../../main/contracts/product-api/auth/invitation.ts';
import { useTexts } from '../../i18n/context.tsx';
import { TextField } from '../../parts/field.tsx';
import { isStrong } from './account-steps.tsx';
import { useSignInCommands } from './commands.ts';
import { AuthForm } from './form.tsx';
import { EmailField, NameField, PasswordField } from './account-fields.tsx';
import type { SignInStep } from './steps.ts';

type Stage = 'email' | 'code' | 'account';

interface UseInvitationProps {
  readonly email: string | null;
  readonly onEmail: (email: string) => void;
  readonly onStep: (step: SignInStep) => void;
}

/** An invited person proves their address with a code and gets an account, without leaving the window. */
export function UseInvitation({ email, onEmail, onStep }: UseInvitationProps) {
  const { t } = useTexts();
  const commands = useSignInCommands();
  const [stage, setStage] = useState<Stage>('email');
  const [code, setCode] = useState('');
  const [displayName, setDisplayName] = useState('');
  const [password, setPassword] = useState('');

  const run = async (command: InvitationOnboardingCommand) => {
    const result = await commands.onboard(command);
    if (!result.ok) {
      // The address stage is the one that sends begin, so starting over means going back there.
      if (result.error === 'restart_required') setStage('email');
      return result.text;
    }
    switch (result.step) {
      case 'code':
        setStage('code');
        return null;
      case 'verified':
        // Fills in the name that came with the answer, or an empty one if there was none; the
        // person can still change it before completing.
        setDisplayName(result.displayName ?? '');
        setStage('account');
        return null;
      case 'missing':
        return t('signIn.invitationMissing');
      // For these two steps, as for a missing invitation, the stage stays as it is and the
      // sentence is shown like a refusal.
      case 'password':
      case 'recovery':
        return t('signIn.invitationKnown');
      case 'complete':
        return null;
    }
  };
  // The cancel is not waited for, so the password step appears at once whatever becomes of it.
  const leave = () => {
    void commands.onboard({ action: 'cancel' });
    onStep('password');
  };

  // All three stages return an AuthForm in the same place. The key makes each a new one; without
  // it a refusal from the code stage would still stand in the address stage after going back.
  if (stage === 'account') {
    return (
      <AuthForm
        key={stage}
        title={t('signIn.accountTitle')}
        submit={t('signIn.accountSubmit')}
        onSubmit={() =>
          isStrong(password)
            ? run({ action: 'complete', displayName, password })
            : Promise.resolve(t('signIn.faults.weak_password'))
        }
        onBack={leave}
      >
        <NameField value={displayName} onChange={setDisplayName} />
        <PasswordField fresh value={password} onChange={setPassword} />
      </AuthForm>
    );
  }
  // Going back from here only changes the stage and sends no cancel. The code is trimmed on
  // sending, so spaces pasted around it do no harm.
  if (stage === 'code') {
    return (
      <AuthForm
        key={stage}
        title={t('signIn.verifyTitle')}
        text={t('signIn.codeText', { email: email ?? '' })}
        submit={t('signIn.codeSubmit')}
        onSubmit={() => run({ action: 'verify', email: email ?? '', code: code.trim() })}
        onBack={() => setStage('email')}
      >
        <TextField
          large
          required
          autoFocus
          label={t('signIn.code')}
          autoComplete="one-time-code"
          value={code}
          onChange={(event) => setCode(event.currentTarget.value)}
        />
      </AuthForm>
    );
  }
  return (
    <AuthForm
      key={stage}
      title={t('signIn.invitationTitle')}
      text={t('signIn.invitationText')}
      submit={t('signIn.invitationSubmit')}
      onSubmit={() => run({ action: 'begin', email: email ?? '' })}
      onBack={leave}
    >
      <EmailField autoFocus value={email ?? ''} onChange={onEmail} />
    </AuthForm>
  );
}
