import type { ReactNode } from 'react';
import type { DeviceSettingsView } from '../../../main/contracts/product-api/settings/device-settings.ts';
import { useSettings } from '../../app/settings.tsx';
import { useReading } from '../../data/context.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { classes } from '../../parts/classes.ts';
import { Failure, SkeletonRows } from '../../parts/states.tsx';
import { useToast } from '../../parts/toasts.tsx';
import css from './settings.module.css';

/** The settings, and a way to change them that tells the member when a change could not be kept. */
export function useDeviceSettings() {
  const { t } = useTexts();
  const { settings, change } = useSettings();
  const toast = useToast();
  // Returns at once without a promise, so callers cannot wait for the result; a change that was
  // not kept shows up only as a toast.
  const apply = (changed: Partial<DeviceSettingsView>) => {
    void change(changed).then((kept) => {
      if (!kept) toast({ tone: 'warning', text: t('settings.notSaved') });
    });
  };
  return { settings, apply };
}

export function SettingsMissing() {
  const { t } = useTexts();
  // Reads the settings only to learn how loading stands: a fault offers a retry, anything else
  // counts as still loading.
  const { fault, reload } = useReading('settings.load', {});
  return fault ? <Failure title={t('settings.failed')} onRetry={reload} /> : <SkeletonRows count={8} />;
}

interface RowProps {
  readonly name: string;
  readonly text?: string;
  readonly icon?: ReactNode;
  /**
   * Changes only the look of the name. The controls inside have to be turned off by the caller.
   */
  readonly off?: boolean;
  readonly children: ReactNode;
}

export function Row({ name, text, icon, off, children }: RowProps) {
  return (
    <div className={css.row}>
      {icon}
      <span className={classes(css.name, off && css.off)}>{name}</span>
      {text && <span className={css.text}>{text}</span>}
      <div className={css.controls}>{children}</div>
    </div>
  );
}
