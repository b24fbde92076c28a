/*
 * Lists the locally run connectors for owners and administrators and opens the dialogs that add
 * one, change its data sets or set its shared login. The rows come from the same list reading that
 * other views can use, narrowed to the kind 'api'. Closing a row's dialog refreshes that list.
 */
import { useId, useState } from 'react';
import type { IntegrationView } from '../../../../main/contracts/product-api/integrations/integrations.ts';
import { useAccount } from '../../../app/account.tsx';
import { useReading, useRuntime } from '../../../data/context.tsx';
import { settle } from '../../../data/outcome.ts';
import { useTexts } from '../../../i18n/context.tsx';
import { Button } from '../../../parts/button.tsx';
import { LIST } from '../connectors/connection.ts';
import { Row } from '../rows.tsx';
import css from './local-connectors.module.css';
import { NewConnectorDialog, UpdateDialog } from './setup-dialog.tsx';
import { SharedLoginDialog } from './shared-login-dialog.tsx';

/** Where administrators set up the connectors that run on members' computers. Other members see nothing. */
export function LocalConnectorAdministration() {
  // Checked outside Section, so for other members its hooks do not run and it does not ask for the
  // list.
  const { organizationRole } = useAccount();
  return organizationRole === 'owner' || organizationRole === 'administrator' ? <Section /> : null;
}

function Section() {
  const { t } = useTexts();
  // The default covers only undefined; a null value passes through and is caught by the optional
  // call below.
  const { value: connectors = [] } = useReading('integrations.list', LIST);
  const [isAdding, setAdding] = useState(false);
  const heading = useId();
  return (
    <section className={css.section} aria-labelledby={heading}>
      <h3 id={heading}>{t('connectorSetup.title')}</h3>
      <p className={css.quiet}>{t('connectorSetup.text')}</p>
      {connectors
        ?.filter(({ localKind }) => localKind === 'api')
        .map((connector) => (
          <ConnectorRow key={connector.id} connector={connector} />
        ))}
      <Button onClick={() => setAdding(true)}>{t('connectorSetup.add')}</Button>
      {isAdding && <NewConnectorDialog onClose={() => setAdding(false)} />}
    </section>
  );
}

function ConnectorRow({ connector }: { readonly connector: IntegrationView }) {
  const { t } = useTexts();
  const { desktop, readings } = useRuntime();
  // One state for both dialogs, so a row can never have the two open together.
  const [dialog, setDialog] = useState<'update' | 'login' | null>(null);
  const { id: serverId, name } = connector;
  // Runs after a cancel as well as after a save. The dialog goes first and does not wait for the
  // refresh; the reading is loaded again only after the refresh has settled, whatever its outcome,
  // as an earlier reload could still get the old list.
  const close = () => {
    setDialog(null);
    // The catalogue may have changed in the cloud.
    void settle(desktop.product['integrations.list']({ refresh: true })).then(() =>
      readings.reload('integrations.list', LIST),
    );
  };
  // The buttons read the same in each row, so their accessible label adds the connector's name
  // while the visible text stays short.
  const named = (label: string) => ({
    'aria-label': t('common.pair', { label, value: name }),
    children: label,
  });
  return (
    <Row
      name={name}
      text={t(connector.sharedLogin ? 'connectors.remarks.shared' : 'connectors.remarks.local')}
    >
      <Button small onClick={() => setDialog('update')} {...named(t('connectorSetup.dataSets'))} />
      {!connector.authenticationStrategies.includes('none') && (
        <Button small onClick={() => setDialog('login')} {...named(t('connectorSetup.sharedLogin'))} />
      )}
      {dialog === 'update' && <UpdateDialog serverId={serverId} name={name} onClose={close} />}
      {dialog === 'login' && <SharedLoginDialog serverId={serverId} name={name} onClose={close} />}
    </Row>
  );
}
