import { localeDescriptors } from '../../../main/contracts/desktop/locales.ts';
import { useChooseLanguage, useTexts } from '../../i18n/context.tsx';
import { Select } from '../../parts/menu.tsx';
import css from './settings.module.css';

export function LanguageSettings() {
  const { t, locale } = useTexts();
  const choose = useChooseLanguage();
  return (
    <div className={css.row}>
      <span className={css.name}>{t('settings.language')}</span>
      <span>{t('settings.languageText')}</span>
      <div className={css.controls}>
        <Select
          label={t('settings.language')}
          value={locale}
          options={localeDescriptors.map(({ code, label }) => ({ value: code, label }))}
          onChange={choose}
        />
      </div>
    </div>
  );
}
