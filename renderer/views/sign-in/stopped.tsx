import { useState } from 'react';
import { useAccountAccess } from '../../app/account.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { useSignInCommands } from './commands.ts';
import { AuthForm } from './form.tsx';

/** The member cannot go on at the moment; the one way on is to try again, or to leave. */
export function Stopped({ kind }: { readonly kind: 'suspended' | 'unavailable' }) {
  const { t } = useTexts();
  const { reload } = useAccountAccess();
  const commands = useSignInCommands();
  const [tries, setTries] = useState(0);
  const retry = async () => {
    await reload();
    setTries(tries + 1);
    return null;
  };
  return (
    <AuthForm
      key={tries}
      title={t(kind === 'suspended' ? 'signIn.suspendedTitle' : 'signIn.unavailableTitle')}
      text={t(kind === 'suspended' ? 'signIn.suspendedText' : 'signIn.unavailableText')}
      submit={t('common.retry')}
      onSubmit={retry}
      backLabel={t('signIn.otherAccount')}
      onBack={() => void commands.signOut()}
    />
  );
}
