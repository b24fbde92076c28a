/*
 * Turns the auth calls of the desktop bridge into commands that the forms can await. Most go
 * through finish, which settles the reply, words a failure as one translated sentence, and on
 * success reloads the session before answering null. That reload is what moves the window on,
 * since the forms do not navigate after a success themselves. The onboard command differs: it
 * hands back the whole result, because its caller has to branch on the step.
 */
import { useMemo } from 'react';
import type {
  AUTH_ERRORS,
  AuthCommandResult,
  SignUpCommandResult,
} from '../../../main/contracts/product-api/auth/results.ts';
import type {
  InvitationOnboardingCommand,
  InvitationOnboardingResult,
} from '../../../main/contracts/product-api/auth/invitation.ts';
import type { ProductPayload } from '../../../main/contracts/product-api/requests.ts';
import type { IpcResult } from '../../../main/contracts/ipc/envelope.ts';
import { useAccountAccess } from '../../app/account.tsx';
import { useRuntime } from '../../data/context.tsx';
import { settle, settlePlain, type Fault } from '../../data/outcome.ts';
import { useTexts } from '../../i18n/context.tsx';

type Refusal = string | null;
type SignInError =
  | (typeof AUTH_ERRORS)[number]
  | Extract<InvitationOnboardingResult, { readonly ok: false }>['error'];

/** What the steps of the sign-in can do. Each answers one sentence when it did not work, else null. */
export function useSignInCommands() {
  const { cloud, desktop } = useRuntime();
  const { reload } = useAccountAccess();
  const { t } = useTexts();
  return useMemo(() => {
    const { product } = desktop;
    /** A failure for which the network's proxy may be the reason. */
    const lostText = (text: string) => (cloud.proxyRefuses.get() ? t('shell.proxyRefuses') : text);
    // Only the two unavailable errors can give way to the proxy's sentence; a refusal with another
    // cause keeps its own text even while the proxy refuses.
    const refusalText = (error: SignInError) => {
      const text = t(`signIn.faults.${error}`);
      return error === 'unavailable' || error === 'setup_unavailable' ? lostText(text) : text;
    };
    /** An address without a domain, for one, is refused before anything is sent. */
    const unsentText = (fault: Fault | 'saved') =>
      fault === 'invalid_argument' ? t('common.faults.invalid_argument') : refusalText('unavailable');
    // Two layers can fail: the call itself, worded by unsentText, and the answer it brought,
    // worded by its code. Neither failure reloads the session.
    const finish = async (
      reply: Promise<IpcResult<AuthCommandResult | SignUpCommandResult>>,
    ): Promise<Refusal> => {
      const outcome = await settlePlain(reply);
      if (!outcome.ok) return unsentText(outcome.fault);
      if (!outcome.value.ok) return refusalText(outcome.value.code);
      await reload();
      return null;
    };
    /** The sign-in offers the address of whoever got in last. */
    const remember = async (email: string) => {
      // Failing to store the address is swallowed, because the member is in by then and a refusal
      // here would report a sign-in that worked as failed.
      await desktop.saveAuthEmailPreference(email).catch(() => undefined);
    };
    return {
      signInWithPassword: async (email: string, password: string): Promise<Refusal> => {
        const refusal = await finish(product['auth.signInWithPassword']({ email, password }));
        if (refusal === null) await remember(email);
        return refusal;
      },
      // Reloads whether or not the browser sign-in worked, so the session shown matches what came
      // of it.
      signInInBrowser: async (): Promise<Refusal> => {
        const outcome = await settle(product['auth.signIn']({}));
        await reload();
        return outcome.ok ? null : lostText(t('signIn.faults.browser'));
      },
      signUp: async (input: ProductPayload<'auth.signUp'>): Promise<Refusal> => {
        const refusal = await finish(product['auth.signUp'](input));
        if (refusal === null) await remember(input.email);
        return refusal;
      },
      resendVerification: () => finish(product['auth.resendVerification']({})),
      cancelVerification: () => finish(product['auth.cancelVerification']({})),
      recoverPassword: (email: string) => finish(product['auth.recoverPassword']({ email })),
      createOrganization: (input: ProductPayload<'auth.createOrganization'>) =>
        finish(product['auth.createOrganization'](input)),
      selectOrganization: async (organizationId: string): Promise<Refusal> => {
        const outcome = await settle(product['auth.selectOrganization']({ organizationId }));
        await reload();
        return outcome.ok ? null : lostText(t('shell.organizationFailed'));
      },
      // Answers null even when the call fails; the reload then shows whichever state the session
      // is really in.
      signOut: async (): Promise<Refusal> => {
        await settle(product['auth.signOut']({}));
        await reload();
        return null;
      },
      // Failures gain a text beside their error, so the caller can show one and branch on the
      // other. A call that did not come through is always reported as unavailable, though its text
      // may name an invalid argument. The address is remembered once its code is verified, and the
      // session is reloaded only at the complete step, so the stages before it stay on screen.
      onboard: async (command: InvitationOnboardingCommand) => {
        const outcome = await settlePlain(product['auth.onboard'](command));
        if (!outcome.ok) return { ok: false, error: 'unavailable', text: unsentText(outcome.fault) } as const;
        const result = outcome.value;
        if (!result.ok) return { ...result, text: refusalText(result.error) };
        if (command.action === 'verify') await remember(command.email);
        if (result.step === 'complete') await reload();
        return result;
      },
    };
  }, [cloud, desktop, reload, t]);
}
