/*
 * Shows the connectors as tiles, from which the member connects, disconnects or looks at the
 * tools. The gallery reads the list and repeats this while a connector is authorizing; a new
 * status reaches a tile only through a new list. A tile derives its badge, remark and buttons from
 * its connector, and keeps for itself just the open dialog, the running connection and the last
 * refusal. Its commands come from `useConnection`, which reloads the list before it returns the
 * sentence of a failure.
 */
import { Check, CircleAlert, Hourglass, Plug, type LucideIcon } from 'lucide-react';
import { useEffect, useId, useRef, useState, type ComponentProps } from 'react';
import type { IntegrationView } from '../../../../main/contracts/product-api/integrations/integrations.ts';
import { useIsCloudUnreachable, useReading, useRuntime } from '../../../data/context.tsx';
import { useTexts } from '../../../i18n/context.tsx';
import type { PlainTextKey } from '../../../i18n/texts.ts';
import { Button } from '../../../parts/button.tsx';
import { Confirmation, Refusal } from '../../../parts/dialog.tsx';
import { focusSoon } from '../../../parts/focus.ts';
import { Empty, Failure, OfflineStrip, SkeletonRows } from '../../../parts/states.tsx';
import { Pill } from '../../../parts/status.tsx';
import { LIST, useConnection, wayToConnect } from './connection.ts';
import css from './connectors.module.css';
import { ConnectorIcon } from './icon.tsx';
import { LoginDialog } from './login-dialog.tsx';
import { ToolsDialog } from './tools.tsx';

const POLL_INTERVAL_MS = 2000;

interface Badge {
  readonly label: PlainTextKey;
  readonly tone?: NonNullable<ComponentProps<typeof Pill>['tone']>;
  readonly icon?: LucideIcon;
}

/**
 * A record over all statuses, so that a new one does not compile until it has a badge.
 */
const BADGES: Readonly<Record<IntegrationView['status'], Badge>> = {
  available: { label: 'connectors.status.available' },
  authorizing: { label: 'connectors.status.authorizing', tone: 'info', icon: Hourglass },
  connected: { label: 'connectors.status.connected', tone: 'success', icon: Check },
  error: { label: 'connectors.status.error', tone: 'warning', icon: CircleAlert },
  unavailable: { label: 'connectors.status.unavailable' },
};

/** A login on this computer is saved untested, and stays after the service has rejected it. */
const LOGIN_SAVED: Badge = { label: 'connectors.status.saved', icon: Check };

/** The connectors that the member may use, each with its account; `only` narrows them to these ids. */
export function ConnectorGallery({ only }: { readonly only?: readonly string[] }) {
  const { t } = useTexts();
  const { value: connectors, fault, loading, reload } = useReading('integrations.list', LIST);
  // The fault of this reading counts as well, for it may show the loss before the general state
  // does.
  const offline = useIsCloudUnreachable() || fault === 'offline';
  const { cloud } = useRuntime();
  // An administrator may just have activated a connector.
  useEffect(() => cloud.refreshThrottled(), [cloud]);
  // Nothing tells this computer when a sign-in in the browser has ended.
  const waiting = connectors?.some(({ status }) => status === 'authorizing') === true && !loading;
  // One timeout for each round, not an interval. `waiting` is false during a read and true again
  // after it, and this change starts the next timer, so a slow reply does not lead to overlapping
  // reads. Without `loading` in it, the effect would have no reason to run a second time while
  // `reload` stays the same.
  useEffect(() => {
    if (!waiting) return undefined;
    const timer = setTimeout(reload, POLL_INTERVAL_MS);
    return () => clearTimeout(timer);
  }, [waiting, reload]);

  // Only without a list does a fault take the whole view. A list that is there stays, with the
  // offline strip above it. Being offline is enough for the failure, even before the reading
  // itself has reported a fault.
  if (!connectors) {
    if (!fault && !offline) return <SkeletonRows count={4} />;
    return (
      <Failure
        title={t('connectors.failed')}
        {...(offline && { text: t('connectors.offline') })}
        onRetry={reload}
      />
    );
  }
  if (connectors.length === 0)
    return <Empty small icon={Plug} title={t('connectors.none')} text={t('connectors.noneText')} />;
  // Without `only` the test gives undefined, which `?? true` lets through; an empty `only` lets no
  // connector through.
  return (
    <>
      {offline && <OfflineStrip>{t('connectors.offline')}</OfflineStrip>}
      <ul className={css.gallery}>
        {connectors
          .filter(({ id }) => only?.includes(id) ?? true)
          .map((connector) => (
            <Tile key={connector.id} connector={connector} />
          ))}
      </ul>
    </>
  );
}

function Tile({ connector }: { readonly connector: IntegrationView }) {
  const { t } = useTexts();
  const { name, status, canConnect, canDisconnect } = connector;
  const { connect, disconnect } = useConnection(connector);
  const [dialog, setDialog] = useState<'login' | 'tools' | 'disconnect' | null>(null);
  const [working, setWorking] = useState(false);
  const [refusal, setRefusal] = useState<string | null>(null);
  const heading = useId();
  const way = wayToConnect(connector);
  // For a login kept on this computer, "connected" does not prove that the service accepts it, so
  // the badge says no more than "saved".
  const badge = way === 'device' && status === 'connected' && canConnect ? LOGIN_SAVED : BADGES[status];
  const remark = remarkOf(connector);
  // A connector that is not connected still offers its tools, as soon as at least one is allowed.
  const hasTools = status === 'connected' || connector.allowedToolCount > 0;

  const tile = useRef<HTMLLIElement>(null);
  // Set when the member starts something on this tile. Without it, a status that changes through
  // polling could move the focus to a tile that nobody has used.
  const acted = useRef(false);
  // The button that was used may be gone with the new state.
  useEffect(() => {
    // Waits for the dialog to close, since the focus belongs to it until then.
    if (!acted.current || dialog !== null) return;
    // The focus moves only if it was left on the body or on a dialog itself; a member who has gone
    // on to another control keeps their place. The target is the first button that the tile still
    // has.
    focusSoon(() =>
      document.activeElement?.matches('body, [role="dialog"]') ? tile.current?.querySelector('button') : null,
    );
  }, [status, dialog]);

  const begin = async () => {
    acted.current = true;
    setRefusal(null);
    // A login that must be typed is sent by the dialog's `onSave`. The other two ways, "browser"
    // and "device", connect at once and without a login.
    if (way === 'basic' || way === 'token') return setDialog('login');
    setWorking(true);
    setRefusal(await connect());
    setWorking(false);
  };
  const close = () => setDialog(null);
  // Many tiles carry the same visible words, so the spoken name of a button adds the connector's
  // name to its label.
  const named = (label: string) => ({
    'aria-label': t('common.pair', { label, value: name }),
    children: label,
  });

  return (
    <li ref={tile} className={css.tile} aria-labelledby={heading}>
      <div className={css.head}>
        <ConnectorIcon url={connector.faviconUrl} local={connector.source === 'api_connector'} />
        <strong id={heading}>{name}</strong>
        <span role="status">
          <Pill {...(badge.tone && { tone: badge.tone })} {...(badge.icon && { icon: badge.icon })}>
            {t(badge.label)}
          </Pill>
        </span>
      </div>
      {connector.description && <p>{connector.description}</p>}
      {status === 'connected' && connector.accountLabel && (
        <p className={css.quiet}>{connector.accountLabel}</p>
      )}
      {remark && <p className={css.quiet}>{t(remark)}</p>}
      <Refusal text={refusal} />
      <div className={css.actions}>
        {canConnect && (
          <Button
            small
            working={working}
            onClick={() => void begin()}
            {...named(t(connectLabel(connector)))}
          />
        )}
        {hasTools && (
          <Button small onClick={() => setDialog('tools')} {...named(t('connectors.tools.open'))} />
        )}
        {canDisconnect && (
          <Button
            small
            look="quiet"
            onClick={() => {
              // Set as the dialog opens, so that the effect above looks after the focus when it
              // closes, after a cancel as well.
              acted.current = true;
              setDialog('disconnect');
            }}
            {...named(t('connectors.disconnect'))}
          />
        )}
      </div>
      {dialog === 'tools' && <ToolsDialog connector={connector} onClose={close} />}
      {dialog === 'login' && (
        <LoginDialog
          title={t('connectors.login.title', { name })}
          text={t('connectors.login.cloud')}
          kind={way === 'basic' ? 'basic' : 'token'}
          onSave={async (login) => {
            // Only success closes the dialog. A failure goes back as its sentence, and the typed
            // login stays for another try.
            const failure = await connect(login);
            if (failure === null) close();
            return failure;
          }}
          onCancel={close}
        />
      )}
      {dialog === 'disconnect' && (
        <Confirmation
          critical
          title={t('connectors.disconnectTitle', { name })}
          text={t('connectors.disconnectText')}
          action={t('connectors.disconnect')}
          onConfirm={disconnect}
          onClose={close}
        />
      )}
    </li>
  );
}

/**
 * The status decides first, the source only for what is left. With the status "error", a connector
 * of the source `api_connector` offers to change the login, another one to reconnect.
 */
function connectLabel({ status, source }: IntegrationView): PlainTextKey {
  if (status === 'available') return 'connectors.connect';
  if (status === 'authorizing') return 'connectors.openAgain';
  return source === 'api_connector' ? 'connectors.changeLogin' : 'connectors.reconnect';
}

/** What the state alone does not say, above all why there is no button. */
function remarkOf(connector: IntegrationView): PlainTextKey | null {
  // The first match wins, so the order is a ranking: a shared connector with a pending disconnect
  // shows only the remark about the disconnect.
  if (connector.connectionProblem === 'ambiguous') return 'connectors.remarks.ambiguous';
  if (connector.pendingDisconnect) return 'connectors.remarks.pendingDisconnect';
  if (connector.status === 'authorizing') return 'connectors.remarks.authorizing';
  if (connector.connectionOwner === 'shared_connection') return 'connectors.remarks.shared';
  if (connector.source === 'api_connector') return 'connectors.remarks.local';
  return connector.status !== 'connected' && !connector.canConnect
    ? 'connectors.remarks.needsAdministrator'
    : null;
}
