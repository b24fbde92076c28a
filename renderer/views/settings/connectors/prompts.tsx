/*
 * Shows the dialogs that connectors raise: a sign-in to confirm, or a login to type. Both arrive
 * as snapshots through subscriptions, and an answer goes back with the id of its prompt. Answering
 * does not close a dialog by itself; it goes once a snapshot no longer carries the prompt. An
 * answered sign-in is kept a little longer, so that the next step can take its place without a
 * gap. A notice about a shared login becomes a toast.
 */
import { lazy, Suspense, useEffect, useState } from 'react';
import type { connectorAuthApi, localConnectorCredentialApi } from '../../../../bridge/connector-prompts.ts';
import type {
  ConnectorAuthResponse,
  ConnectorAuthSnapshot,
} from '../../../../main/contracts/ipc/connector-auth.ts';
import type { LocalConnectorCredentialSnapshot } from '../../../../main/contracts/ipc/connector-credentials.ts';
import { useRuntime } from '../../../data/context.tsx';
import { useTexts } from '../../../i18n/context.tsx';
import { Button } from '../../../parts/button.tsx';
import { Dialog, DialogActions, DialogText, Refusal } from '../../../parts/dialog.tsx';
import { useToast } from '../../../parts/toasts.tsx';
import css from './connectors.module.css';
import { ConnectorIcon } from './icon.tsx';

/**
 * Loaded when a credential is first asked for. `lazy` expects a default export, so the named one
 * is wrapped.
 */
const LoginDialog = lazy(async () => ({ default: (await import('./login-dialog.tsx')).LoginDialog }));

/**
 * Declares types only; the objects must exist before this component mounts, as its effects
 * subscribe to them at once.
 */
declare global {
  const ostrelConnectorAuthentication: ReturnType<typeof connectorAuthApi>;
  const ostrelLocalConnectorCredentials: ReturnType<typeof localConnectorCredentialApi>;
}

type SignInPrompt = NonNullable<ConnectorAuthSnapshot['prompt']>;
type CredentialPrompt = NonNullable<LocalConnectorCredentialSnapshot['prompt']>;
type Choice = ConnectorAuthResponse['choice'];

/** The runtime withdraws an answered prompt before it shows the next step; the dialog bridges that gap. */
const LINGER_MS = 1500;
const SHOWN_NOTICE_KEY = 'connector-notice';

/** What connectors ask of the member while an agent waits. One dialog at a time. */
export function ConnectorPrompts() {
  const [signIn, setSignIn] = useState<SignInPrompt | null>(null);
  // Keeps the whole prompt and not just its id, because `signIn` may be null while the dialog is
  // still shown.
  const [answered, setAnswered] = useState<{ prompt: SignInPrompt; choice: Choice } | null>(null);
  const [local, setLocal] = useState<LocalConnectorCredentialSnapshot | null>(null);
  useEffect(
    () =>
      ostrelConnectorAuthentication.subscribe(({ prompt }) => {
        setSignIn(prompt);
        // Only a prompt with another id clears the answer. Say prompt 1 is answered and then
        // withdrawn: it stays on screen from `answered`, and prompt 2 replaces it as soon as it
        // arrives.
        setAnswered((last) => (prompt && prompt.id !== last?.prompt.id ? null : last));
      }),
    [],
  );
  useEffect(() => ostrelLocalConnectorCredentials.subscribe(setLocal), []);
  // The time runs from the answer, not from the withdrawal. When it is over, a withdrawn prompt
  // disappears, while one that is still current stays and its button stops showing work.
  useEffect(() => {
    if (!answered) return undefined;
    const timer = setTimeout(() => setAnswered(null), LINGER_MS);
    return () => clearTimeout(timer);
  }, [answered]);
  // Stands before the returns below, since React needs the same hooks in the same order on each
  // render.
  useSharedLoginNotice(local?.notice ?? null);

  // The credential first: the member may be typing it.
  if (local?.prompt) return <CredentialDialog key={local.prompt.id} prompt={local.prompt} />;
  const prompt = signIn ?? answered?.prompt;
  if (!prompt) return null;
  const answer = (choice: Choice) => {
    // Set before the reply, so the button shows work at once; if the reply fails, this is undone
    // and the member can choose again. A cancel is not kept, or the dialog would linger after its
    // withdrawal.
    setAnswered(choice === 'cancel' ? null : { prompt, choice });
    ostrelConnectorAuthentication.respond({ id: prompt.id, choice }).catch(() => setAnswered(null));
  };
  return <SignInDialog prompt={prompt} working={answered?.choice} onAnswer={answer} />;
}

interface SignInDialogProps {
  readonly prompt: SignInPrompt;
  readonly working: Choice | undefined;
  readonly onAnswer: (choice: Choice) => void;
}

function SignInDialog({ prompt, working, onAnswer }: SignInDialogProps) {
  const { t } = useTexts();
  const { name, waiting, retry } = prompt;
  const again = prompt.reason === 'reauthentication_required';
  // Waiting outranks the reason in the text, but not in the title: a repeated sign-in that is
  // waiting keeps its "again" title.
  return (
    <Dialog
      title={t(again ? 'connectors.signIn.againTitle' : 'connectors.signIn.title', { name })}
      width={480}
      short
      persistent
      onClose={() => onAnswer('cancel')}
    >
      <div className={css.asking}>
        <ConnectorIcon url={prompt.faviconUrl} />
        <div role="status">
          <DialogText>
            {t(
              waiting
                ? 'connectors.signIn.waiting'
                : again
                  ? 'connectors.signIn.againText'
                  : 'connectors.signIn.text',
              { name },
            )}
          </DialogText>
        </div>
      </div>
      <Refusal text={retry ? t('connectors.signIn.retry') : null} />
      <DialogActions>
        <Button look="quiet" onClick={() => onAnswer('cancel')}>
          {t('connectors.signIn.notNow')}
        </Button>
        <Button working={working === 'check'} onClick={() => onAnswer('check')}>
          {t('connectors.signIn.check')}
        </Button>
        <Button
          look="filled"
          data-autofocus
          working={working === 'authenticate'}
          onClick={() => onAnswer('authenticate')}
        >
          {t(waiting ? 'connectors.openAgain' : 'connectors.signIn.open')}
        </Button>
      </DialogActions>
    </Dialog>
  );
}

/**
 * The parent uses the prompt's id as key, so each prompt starts with empty fields and nothing
 * typed for one connector is carried over to the next.
 */
function CredentialDialog({ prompt: { id, name, kind, reason } }: { readonly prompt: CredentialPrompt }) {
  const { t } = useTexts();
  const { readings } = useRuntime();
  return (
    <Suspense>
      <LoginDialog
        title={t('connectors.login.title', { name })}
        text={`${t(`connectors.login.${reason}`, { name })} ${t('connectors.login.local')}`}
        kind={kind}
        onSave={async (login) => {
          try {
            await ostrelLocalConnectorCredentials.respond({ id, choice: 'save', ...login });
          } catch {
            // The sentence appears in the dialog, which keeps the typed login for another try.
            return t('connectors.login.notSaved');
          }
          // Saving may have changed the state of a connector. The dialog does not wait for this
          // read, and it closes when a snapshot comes without the prompt.
          void readings.reloadAll('integrations.list');
          return null;
        }}
        onCancel={() =>
          void ostrelLocalConnectorCredentials.respond({ id, choice: 'cancel' }).catch(() => undefined)
        }
      />
    </Suspense>
  );
}

/** Every snapshot repeats the last notice, also after a reload of the page. */
function useSharedLoginNotice(notice: LocalConnectorCredentialSnapshot['notice']): void {
  const { t } = useTexts();
  const toast = useToast();
  useEffect(() => {
    // Session storage outlasts a reload of the page, and only the last id is kept: notice 1, a
    // reload and notice 1 again give one toast, and notice 2 gives another.
    if (!notice || sessionStorage.getItem(SHOWN_NOTICE_KEY) === notice.id) return;
    // Noted before the toast, so a further run of the effect, as when `t` changes, stays silent.
    sessionStorage.setItem(SHOWN_NOTICE_KEY, notice.id);
    toast({ tone: 'warning', text: t('connectors.login.sharedRejected', { name: notice.name }) });
  }, [notice, t, toast]);
}
