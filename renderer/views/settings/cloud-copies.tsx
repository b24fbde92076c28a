/*
 * Offers two limits for cloud copies as rows of fixed choices and writes the picked one to the
 * device settings. The settings hold numbers and the switcher works with strings, so each amount
 * is converted on the way in and back.
 */
import { useTexts } from '../../i18n/context.tsx';
import { Switcher } from '../../parts/choices.tsx';
import { Row, SettingsMissing, useDeviceSettings } from './rows.tsx';
import css from './settings.module.css';

/**
 * Amounts from 1024 on are labelled in gigabytes: 200 reads as 200 megabytes, 10,240 as 10
 * gigabytes. 0 is labelled as "never" and not as a size.
 */
const WHOLE_MEGABYTES = [0, 200, 1024, 10_240];
const SPACE_GIGABYTES = [1, 5, 20, 100];

export function CloudCopySettings() {
  const { t, locale } = useTexts();
  const { settings, apply } = useDeviceSettings();
  if (!settings) return <SettingsMissing />;
  const size = (amount: number, unit: string) => amount.toLocaleString(locale, { style: 'unit', unit });
  const wholeSize = (megabytes: number) => {
    if (megabytes === 0) return t('folders.settings.never');
    return megabytes < 1024 ? size(megabytes, 'megabyte') : size(megabytes / 1024, 'gigabyte');
  };
  // The first entry forms the text keys of the row, the second names the setting that is written.
  const rows = [
    ['whole', 'cloudCopyWholeMegabytes', WHOLE_MEGABYTES, wholeSize],
    ['space', 'cloudCopySpaceGigabytes', SPACE_GIGABYTES, (gigabytes: number) => size(gigabytes, 'gigabyte')],
  ] as const;
  return (
    <>
      <p className={css.remark}>{t('folders.settings.text')}</p>
      {rows.map(([name, setting, amounts, label]) => (
        <Row key={name} name={t(`folders.settings.${name}`)} text={t(`folders.settings.${name}Text`)}>
          <Switcher
            label={t(`folders.settings.${name}`)}
            value={String(settings[setting])}
            options={amounts.map((amount) => ({ value: String(amount), label: label(amount) }))}
            onChange={(value) => apply({ [setting]: Number(value) })}
          />
        </Row>
      ))}
    </>
  );
}
