/*
 * Draws the settings row for the interface language: the options come from the locale descriptors,
 * the current locale is selected, and a choice goes straight to the language context.
 */
import { localeDescriptors } from '../../../main/contracts/desktop/locales.ts';
import { useChooseLanguage, useTexts } from '../../i18n/context.tsx';
import { Select } from '../../parts/menu.tsx';
import { Row } from './rows.tsx';

export function LanguageSettings() {
  const { t, locale } = useTexts();
  const choose = useChooseLanguage();
  return (
    <Row name={t('settings.language')} text={t('settings.languageText')}>
      <Select
        label={t('settings.language')}
        value={locale}
        options={localeDescriptors.map(({ code, label }) => ({ value: code, label }))}
        onChange={choose}
      />
    </Row>
  );
}
