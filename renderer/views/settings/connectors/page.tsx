/*
 * Puts the connector settings together: a remark, the gallery without a narrowing list of ids, and
 * the administration of local connectors.
 */
import { useTexts } from '../../../i18n/context.tsx';
import { LocalConnectorAdministration } from '../local-connectors/section.tsx';
import css from '../settings.module.css';
import { ConnectorGallery } from './gallery.tsx';

export function ConnectorSettings() {
  const { t } = useTexts();
  return (
    <>
      <p className={css.remark}>{t('connectors.text')}</p>
      <ConnectorGallery />
      <LocalConnectorAdministration />
    </>
  );
}
