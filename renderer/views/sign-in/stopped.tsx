/*
 * Tells the member why the session cannot go on and offers a retry or signing out. The retry
 * reloads the session; if that brings another kind of state, the parent replaces this view.
 */
import { useState } from 'react';
import type { AuthState } from '../../../main/contracts/product-api/auth/state.ts';
import { useAccountAccess } from '../../app/account.tsx';
import { useCell } from '../../data/cell.ts';
import { useRuntime } from '../../data/context.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { useSignInCommands } from './commands.ts';
import { AuthForm } from './form.tsx';

type StoppedState = Extract<AuthState, { readonly kind: 'suspended' | 'unavailable' }>;

const TEXTS = {
  suspended: ['signIn.suspendedTitle', 'signIn.suspendedText'],
  unavailable: ['signIn.unavailableTitle', 'signIn.unavailableText'],
  storage_full: ['signIn.storageFullTitle', 'signIn.storageFullText'],
  update_required: ['signIn.updateRequiredTitle', 'signIn.updateRequiredText'],
} as const;

/** The member cannot go on at the moment; the one way on is to try again, or to leave. */
export function Stopped({ state }: { readonly state: StoppedState }) {
  const { t } = useTexts();
  const { reload } = useAccountAccess();
  const proxyRefuses = useCell(useRuntime().cloud.proxyRefuses);
  const commands = useSignInCommands();
  const [tries, setTries] = useState(0);
  // Only an unavailable state has its reason looked up, and one without a reason gets the general
  // texts. The proxy's sentence can replace that general text alone, so storage_full keeps its
  // own.
  const [title, text] = state.kind === 'suspended' ? TEXTS.suspended : TEXTS[state.reason ?? 'unavailable'];
  const retry = async () => {
    await reload({ atOnce: true });
    // Counting up changes the form's key, so a retry that leads back here gets a new form with its
    // button focused again.
    setTries(tries + 1);
    return null;
  };
  return (
    <AuthForm
      key={tries}
      title={t(title)}
      text={t(text === 'signIn.unavailableText' && proxyRefuses ? 'shell.proxyRefuses' : text)}
      submit={t('common.retry')}
      onSubmit={retry}
      backLabel={t('signIn.otherAccount')}
      onBack={() => void commands.signOut()}
    />
  );
}
