/*
 * Frames the Email and Calendar pages: it shows their content once there is an account, and
 * otherwise a prompt to connect one, a failure or a skeleton. Everything hangs on the revision
 * that useRevision keeps for each scope. Raising it makes the scope's readings load again, which
 * happens on a notice from the service, on a change of connection or settings, on a retry and
 * after a manual refresh. AccountNotice is for a page that already has content, where a second
 * account may have expired unseen.
 */
import { KeyRound, RefreshCw } from 'lucide-react';
import { use, useEffect, useState, type ReactNode } from 'react';
import { SERVER_KEYS } from '../../../main/contracts/mail/server-keys.ts';
import { OfflineNotice } from '../../app/offline.tsx';
import { SettingsDialogContext } from '../../app/settings.tsx';
import { useIsCloudUnreachable, useReading, useRuntime } from '../../data/context.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { Button, IconButton, LinkButton } from '../../parts/button.tsx';
import { ViewFrame } from '../../parts/frame.tsx';
import { Empty, Failure, OfflineStrip, SkeletonRows } from '../../parts/states.tsx';
import { useToast } from '../../parts/toasts.tsx';
import { LIST } from '../settings/connectors/connection.ts';
import { failureText, useCall, useRevision, useServiceReading, type Loaded, type Scope } from './calls.ts';

interface PageProps<Account> {
  readonly scope: Scope;
  readonly accounts: Loaded<readonly Account[]>;
  /**
   * Called only with at least one account, so a page may use the first without a check.
   */
  readonly children: (accounts: readonly [Account, ...Account[]]) => ReactNode;
}

/** Keeps a page's data fresh while it is shown, and stands in for it until an account can be read. */
export function ConnectedPage<Account>({ scope, accounts, children }: PageProps<Account>) {
  const { t } = useTexts();
  const { desktop, health } = useRuntime();
  const settings = use(SettingsDialogContext);
  const call = useCall();
  const revision = useRevision(scope);
  const offline = useIsCloudUnreachable();
  const availability = useServiceReading(scope, 'availability', { scope });
  // When this value, the offline state or the settings dialog's open state changes, the cleanup of
  // the second effect below raises the revision. As it is a cleanup, the first render raises
  // nothing.
  const connections = health?.cacheCollectionRevisions?.['integration_connections'];

  // Tells the service that the scope is active while the window is visible, and inactive when it
  // is hidden or the page goes away. The outcome is ignored, so a failed call shows nothing.
  useEffect(() => {
    const show = (active: boolean) => void call('setActive', { scope, active });
    const follow = () => show(!document.hidden);
    follow();
    document.addEventListener('visibilitychange', follow);
    // Changes of the other scope are skipped, so new mail does not reload the calendar.
    const unsubscribe = desktop.mail.onChanged((change) => {
      if (change.scope === scope) revision.set(revision.get() + 1);
    });
    return () => {
      unsubscribe();
      document.removeEventListener('visibilitychange', follow);
      show(false);
    };
  }, [desktop, call, scope, revision]);
  // The service announces neither of these.
  useEffect(() => () => revision.set(revision.get() + 1), [revision, settings.isOpen, offline, connections]);

  // A reading that fails for want of a connection keeps its last value, so the page stays up
  // offline. After "forbidden", "not_found" or "failed_precondition" the value is dropped, and the
  // states below take over.
  const [first, ...others] = accounts.value ?? [];
  if (first) return children([first, ...others]);
  // A known reason for having no account is shown before either failure, since trying again would
  // not connect one. The skeleton remains for when there is neither a reason nor a failure.
  const failure = availability.failure ?? accounts.failure;
  const kind = availability.value?.kind;
  return (
    <ViewFrame
      title={t(scope === 'mail' ? 'navigation.email' : 'navigation.calendar')}
      strip={<OfflineNotice />}
    >
      {kind === 'not_connected' || kind === 'blocked' ? (
        <NoAccount scope={scope} blocked={kind === 'blocked'} onConnect={settings.showConnectors} />
      ) : failure ? (
        <Failure
          title={t(`${scope}.failed`)}
          text={failureText(failure, t)}
          onRetry={() => revision.set(revision.get() + 1)}
        />
      ) : (
        <SkeletonRows count={8} />
      )}
    </ViewFrame>
  );
}

/** The service does not tell an expired sign-in from none. */
function useExpiredConnector(scope: Scope) {
  // Finds the first such connector only, so with two expired sign-ins one is named at a time.
  // While the list is not loaded the result is undefined, the same as when none has expired.
  return useReading('integrations.list', LIST).value?.find(
    ({ serverKey, status }) => status === 'error' && SERVER_KEYS[scope].includes(serverKey ?? ''),
  );
}

/** Also names the account that is missing beside the others because its sign-in has expired. */
export function AccountNotice({ scope }: { readonly scope: Scope }) {
  const { t } = useTexts();
  const settings = use(SettingsDialogContext);
  const expired = useExpiredConnector(scope);
  return (
    <>
      <OfflineNotice />
      {expired && (
        <OfflineStrip icon={KeyRound}>
          <LinkButton onClick={settings.showConnectors}>
            {t('connectors.signIn.againTitle', { name: expired.name })}
          </LinkButton>
        </OfflineStrip>
      )}
    </>
  );
}

interface NoAccountProps {
  readonly scope: Scope;
  readonly blocked: boolean;
  readonly onConnect: () => void;
}

function NoAccount({ scope, blocked, onConnect }: NoAccountProps) {
  const { t } = useTexts();
  const expired = useExpiredConnector(scope);
  // Being blocked outranks an expired sign-in, which in turn outranks the general invitation to
  // connect.
  const [title, text] = blocked
    ? [t('mail.blocked'), t('mail.blockedText')]
    : expired
      ? [t('connectors.signIn.againTitle', { name: expired.name }), t('mail.expiredText')]
      : [t(`${scope}.connect`), t(`${scope}.connectText`)];
  return (
    <Empty
      title={title}
      text={text}
      action={
        <Button look="filled" onClick={onConnect}>
          {t('mail.openConnectors')}
        </Button>
      }
    />
  );
}

export function RefreshButton({ scope }: { readonly scope: Scope }) {
  const { t } = useTexts();
  const call = useCall();
  const toast = useToast();
  const revision = useRevision(scope);
  const [working, setWorking] = useState(false);
  const refresh = async () => {
    setWorking(true);
    const outcome = await call('refresh', { scope });
    setWorking(false);
    // Raised after a failed refresh too, so the page reads again whatever the service holds by
    // then.
    revision.set(revision.get() + 1);
    if (!outcome.ok) toast({ tone: 'warning', text: failureText(outcome, t) });
  };
  return (
    <IconButton small label={t(`${scope}.refresh`)} working={working} onClick={() => void refresh()}>
      {!working && <RefreshCw size={14} strokeWidth={1.75} aria-hidden="true" />}
    </IconButton>
  );
}
