/*
 * Shows the settings page for meetings: reminders, microphone, how long recordings are kept, and
 * the storage they take. The choices are fields of one meetings object in the device settings, and
 * change merges a single field into it before applying. MicrophoneChoice keeps its own list of
 * devices in step with the system. Storage stands apart from the settings: it reads a summary from
 * the desktop side and can delete everything after a confirmation.
 */
import { useEffect, useState } from 'react';
import type { DesktopApi } from '../../../bridge/desktop-api.ts';
import {
  MEETING_KEEP_DAYS,
  REMINDER_MINUTES,
  type MeetingSettings as Settings,
} from '../../../main/contracts/product-api/settings/meeting-settings.ts';
import { closeStream, listMicrophones, openMicrophone } from '../../capture/microphone.ts';
import { useRuntime } from '../../data/context.tsx';
import { settle } from '../../data/outcome.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { Switch, Switcher } from '../../parts/choices.tsx';
import { Confirmation } from '../../parts/dialog.tsx';
import { Select } from '../../parts/menu.tsx';
import { fileSizeText } from '../../rules/files.ts';
import { useMeetingReading } from '../meetings/use-meetings.ts';
import { Row, SettingsMissing, useDeviceSettings } from './rows.tsx';
import css from './settings.module.css';

/**
 * Stands for null in the list, because an option needs a string value. It is turned back into null
 * before it leaves MicrophoneChoice.
 */
const SYSTEM_MICROPHONE = 'default';

export function MeetingSettings() {
  const { t, locale } = useTexts();
  const { settings, apply } = useDeviceSettings();
  if (!settings) return <SettingsMissing />;
  const { meetings } = settings;
  // apply takes top-level fields, so the current meetings are spread in first; otherwise a change
  // of one setting would drop the others.
  const change = (changed: Partial<Settings>) => apply({ meetings: { ...meetings, ...changed } });
  // Lets the locale word number and unit: in English, 5 minutes become "5 min" and 30 days "30
  // days".
  const amount = (value: number, unit: 'minute' | 'day') =>
    value.toLocaleString(locale, { style: 'unit', unit, unitDisplay: unit === 'day' ? 'long' : 'short' });
  // The switchers work with strings, so numbers are turned into text for value and options and
  // back with Number on a change. The casts hold because the options come from the contract's own
  // lists. A reminder of 0 minutes is shown as off.
  return (
    <>
      <p className={css.remark}>{t('meetings.settings.text')}</p>
      <Row name={t('meetings.settings.reminder')} text={t('meetings.settings.reminderText')}>
        <Switcher
          label={t('meetings.settings.reminder')}
          value={String(meetings.reminderMinutes)}
          options={REMINDER_MINUTES.map((minutes) => ({
            value: String(minutes),
            label: minutes === 0 ? t('meetings.settings.off') : amount(minutes, 'minute'),
          }))}
          onChange={(value) => change({ reminderMinutes: Number(value) as Settings['reminderMinutes'] })}
        />
      </Row>
      {(['onlyWithVideoLink', 'remindToTellGuests'] as const).map((setting) => (
        <Row key={setting} name={t(`meetings.settings.${setting}`)}>
          <Switch
            label={t(`meetings.settings.${setting}`)}
            on={meetings[setting]}
            onChange={(on) => change({ [setting]: on })}
          />
        </Row>
      ))}
      <Row name={t('meetings.settings.microphone')}>
        <MicrophoneChoice
          chosen={meetings.microphoneId}
          onChange={(microphoneId) => change({ microphoneId })}
        />
      </Row>
      <Row name={t('meetings.settings.keep')} text={t('meetings.settings.keepText')}>
        <Switcher
          label={t('meetings.settings.keep')}
          value={String(meetings.keepDays)}
          options={MEETING_KEEP_DAYS.map((days) => ({ value: String(days), label: amount(days, 'day') }))}
          onChange={(value) => change({ keepDays: Number(value) as Settings['keepDays'] })}
        />
      </Row>
      <Storage />
    </>
  );
}

function MicrophoneChoice({
  chosen,
  onChange,
}: {
  /**
   * The label of the microphone, not its device id; null means the system's own choice.
   */
  readonly chosen: string | null;
  readonly onChange: (name: string | null) => void;
}) {
  const { t } = useTexts();
  const [microphones, setMicrophones] = useState<readonly MediaDeviceInfo[]>([]);
  // Lists the microphones on mount and again whenever a device is plugged in or removed. The
  // cleanup must get the same function, or the listener would outlive the page.
  useEffect(() => {
    const list = () => void listMicrophones().then(setMicrophones);
    list();
    navigator.mediaDevices.addEventListener('devicechange', list);
    return () => navigator.mediaDevices.removeEventListener('devicechange', list);
  }, []);
  // Browsers hold back device labels until the microphone may be used, so it is opened briefly.
  // The list is read while the stream is still open, and only then is the stream closed, so that
  // the microphone does not stay in use. If opening fails, the list is read all the same.
  const askForNames = async () => {
    const stream = await openMicrophone(null).catch(() => null);
    setMicrophones(await listMicrophones());
    if (stream) closeStream(stream);
  };
  // The set merges devices with equal labels and adds the chosen one even when it is unplugged, so
  // the selection does not vanish. Labels A and A with B chosen give the options A and B.
  const names = new Set([...microphones.map(({ label }) => label), ...(chosen === null ? [] : [chosen])]);
  const options = [...names].map((name) => ({ value: name, label: name }));
  // Names are asked for when the list is opened while no microphones are known, so merely showing
  // the page does not open the microphone.
  return (
    <Select
      label={t('meetings.settings.microphone')}
      value={chosen ?? SYSTEM_MICROPHONE}
      options={[{ value: SYSTEM_MICROPHONE, label: t('meetings.settings.systemMicrophone') }, ...options]}
      onOpen={() => microphones.length === 0 && void askForNames()}
      onChange={(value) => onChange(value === SYSTEM_MICROPHONE ? null : value)}
    />
  );
}

/**
 * Reduces a failed call to null. It sits outside the component, so the hook gets the same function
 * on every render.
 */
async function readStorage(recorder: DesktopApi['meetings']) {
  const outcome = await settle(recorder.invoke('storageSummary'));
  return outcome.ok ? outcome.value : null;
}

function Storage() {
  const { t, region } = useTexts();
  const { meetings } = useRuntime().desktop;
  const { value, failed } = useMeetingReading(readStorage);
  const [isAsking, setAsking] = useState(false);
  // Gives the confirmation null on success and a message on failure.
  const deleteAll = async () =>
    (await settle(meetings.invoke('deleteAll'))).ok ? null : t('meetings.actionFailed');
  // A summary wins if there is one, even with zero meetings; without one the text tells a failed
  // reading from one still under way. The delete button is off in both of those cases and also
  // when the count is 0.
  const text = value
    ? t('meetings.settings.stored', { count: value.meetings, size: fileSizeText(value.bytes, region) })
    : t(failed ? 'meetings.failed' : 'common.loading');
  return (
    <Row name={t('meetings.settings.storage')} text={text}>
      <Button small look="critical" off={!value?.meetings} onClick={() => setAsking(true)}>
        {t('meetings.settings.deleteAll')}
      </Button>
      {isAsking && (
        <Confirmation
          critical
          title={t('meetings.settings.deleteTitle')}
          text={t('meetings.settings.deleteText')}
          action={t('common.delete')}
          onConfirm={deleteAll}
          onClose={() => setAsking(false)}
        />
      )}
    </Row>
  );
}
