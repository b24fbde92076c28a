/*
 * Shows the settings page for appearance and sounds. LookAndSound reads the device settings and
 * hands each control its value; a change goes back through apply with only the top-level field
 * that changed. ThemeTiles and Sounds hold no state, so what they show follows the settings they
 * are given. Sounds are one nested field, so that part rebuilds the whole object for each change.
 */
import { Radio, RadioGroup, RadioProvider } from '@ariakit/react/radio';
import {
  Check,
  CircleAlert,
  Feather,
  Play,
  ShieldCheck,
  Trophy,
  Volume2,
  type LucideIcon,
} from 'lucide-react';
import {
  THEMES,
  type DeviceSettingsView,
} from '../../../main/contracts/product-api/settings/device-settings.ts';
import {
  SOUND_CATEGORIES,
  SOUND_IDS,
  type SoundId,
  type SoundSettings,
} from '../../../main/contracts/product-api/settings/sounds.ts';
import { useTexts } from '../../i18n/context.tsx';
import { IconButton } from '../../parts/button.tsx';
import { Slider, Switch, Switcher } from '../../parts/choices.tsx';
import { Select } from '../../parts/menu.tsx';
import { playSound } from '../../sounds/sounds.ts';
import { Landscape } from '../../theme/landscape.tsx';
import { Row, SettingsMissing, useDeviceSettings } from './rows.tsx';
import css from './settings.module.css';

type Theme = DeviceSettingsView['theme'];

/** In the order in which people look for them. */
const THEME_ORDER: readonly Theme[] = [
  'ostrel',
  'light',
  'dark',
  'system',
  ...THEMES.filter((theme) => !['ostrel', 'light', 'dark', 'system'].includes(theme)),
];

/**
 * Until the settings are there, SettingsMissing stands in and shows either the loading state or
 * the failure.
 */
export function LookAndSound() {
  const { t } = useTexts();
  const { settings, apply } = useDeviceSettings();
  if (!settings) return <SettingsMissing />;
  return (
    <>
      <ThemeTiles theme={settings.theme} onChange={(theme) => apply({ theme })} />
      <Row name={t('settings.density')} text={t('settings.densityText')}>
        <Switcher
          label={t('settings.density')}
          value={settings.density}
          options={[
            { value: 'comfortable', label: t('settings.comfortable') },
            { value: 'compact', label: t('settings.compact') },
          ]}
          onChange={(density) => apply({ density })}
        />
      </Row>
      <Row name={t('settings.homePicture')}>
        <Switch
          label={t('settings.homePicture')}
          on={settings.showHomeBackground}
          onChange={(showHomeBackground) => apply({ showHomeBackground })}
        />
      </Row>
      <Row name={t('settings.reducedMotion')} text={t('settings.reducedMotionText')}>
        <Switch
          label={t('settings.reducedMotion')}
          on={settings.reducedMotion}
          onChange={(reducedMotion) => apply({ reducedMotion })}
        />
      </Row>
      <Sounds sounds={settings.sounds} onChange={(sounds) => apply({ sounds })} />
    </>
  );
}

/**
 * A radio group drawn as picture tiles. The selection and the check mark both follow the theme
 * prop, so a click shows only once the changed setting comes back.
 */
function ThemeTiles({
  theme,
  onChange,
}: {
  readonly theme: Theme;
  readonly onChange: (theme: Theme) => void;
}) {
  const { t } = useTexts();
  // The system theme has no palette of its own: its tile holds two landscapes, light and dark. The
  // others draw one in their own palette.
  return (
    <RadioProvider
      value={theme}
      setValue={(value) => {
        // The radio store hands over a general value, not a Theme. Looking it up in THEMES narrows
        // the type and drops anything that is not a theme, null included.
        const chosen = THEMES.find((candidate) => candidate === value);
        if (chosen) onChange(chosen);
      }}
    >
      <RadioGroup aria-label={t('settings.theme')} className={css.themes}>
        {THEME_ORDER.map((option) => (
          <Radio key={option} value={option} className={css.theme} render={<button type="button" />}>
            <span className={css.tile}>
              <Landscape palette={option === 'system' ? 'light' : option} crop="tile" />
              {option === 'system' && <Landscape palette="dark" crop="tile" />}
            </span>
            <span>
              {t(`settings.themes.${option}`)}{' '}
              {option === theme && <Check size={12} strokeWidth={2} aria-hidden="true" />}
            </span>
          </Radio>
        ))}
      </RadioGroup>
    </RadioProvider>
  );
}

/**
 * Typed over all sound categories, so a category added to the contract does not compile until it
 * has an icon here.
 */
const CATEGORY_ICONS: Readonly<Record<(typeof SOUND_CATEGORIES)[number], LucideIcon>> = {
  agent: Feather,
  permissions: ShieldCheck,
  achievements: Trophy,
  errors: CircleAlert,
};

interface SoundsProps {
  readonly sounds: SoundSettings;
  /**
   * Takes the complete sound settings, not a part, so every caller spreads the current ones first.
   */
  readonly onChange: (sounds: SoundSettings) => void;
}

/**
 * The first row holds the volume and the main switch; below it comes one row per category. Turning
 * the main switch off leaves each category's own choice untouched, so it is there again when
 * sounds are turned back on.
 */
function Sounds({ sounds, onChange }: SoundsProps) {
  const { t } = useTexts();
  // All categories offer the same list of sounds. soundName can be used before its place in the
  // code because function declarations are hoisted.
  const options = SOUND_IDS.map((id) => ({ value: id, label: soundName(id) }));
  function soundName(id: SoundId): string {
    // Splits an id at its last hyphen and drops leading zeros: "alert-03" gives the family "alert"
    // and the number "3", "alert-10" gives "10". The fallback to an empty array only keeps the
    // destructuring from throwing when an id does not match; family is then undefined.
    const [, family, number] = /^(.+)-0*(\d+)$/.exec(id) ?? [];
    // The cast only satisfies the type of the text key. At run time the family is whatever the id
    // holds, so each family among the sound ids needs a text under settings.family.
    return t(`settings.family.${family as 'alert'}`, { number: Number(number) });
  }
  return (
    <>
      <div className={css.row}>
        <h3 className={css.sounds}>{t('settings.sounds')}</h3>
        <div className={css.controls}>
          <Volume2 size={16} strokeWidth={1.75} aria-hidden="true" />
          <Slider
            label={t('settings.volume')}
            value={sounds.volume}
            off={!sounds.enabled}
            onChange={(volume) => onChange({ ...sounds, volume })}
          />
          <Switch
            label={t('settings.sounds')}
            on={sounds.enabled}
            onChange={(enabled) => onChange({ ...sounds, enabled })}
          />
        </div>
      </div>
      {SOUND_CATEGORIES.map((category) => {
        // The category's own pair of soundId and enabled.
        const choice = sounds[category];
        const name = t(`settings.${category}`);
        const Icon = CATEGORY_ICONS[category];
        // The row counts as off when either the main switch or the category's switch is off, while
        // the category's switch is blocked only by the main one. The play button and the sound
        // list stay usable in both cases, so a sound can be heard and chosen before it is turned
        // on.
        return (
          <Row
            key={category}
            name={name}
            icon={<Icon size={16} strokeWidth={1.75} aria-hidden="true" />}
            off={!sounds.enabled || !choice.enabled}
          >
            <IconButton
              small
              label={t('common.pair', { label: t('settings.play'), value: name })}
              onClick={() => playSound(choice.soundId, sounds.volume)}
            >
              <Play size={14} strokeWidth={1.75} aria-hidden="true" />
            </IconButton>
            <Select
              label={name}
              value={choice.soundId}
              options={options}
              onChange={(soundId) => {
                // Plays the sound just picked from the argument, since choice.soundId still holds
                // the previous one here.
                playSound(soundId, sounds.volume);
                // Two levels are copied: the outer spread keeps volume, main switch and the other
                // categories, the inner one keeps this category's enabled flag.
                onChange({ ...sounds, [category]: { ...choice, soundId } });
              }}
            />
            <Switch
              label={name}
              on={choice.enabled}
              off={!sounds.enabled}
              onChange={(enabled) => onChange({ ...sounds, [category]: { ...choice, enabled } })}
            />
          </Row>
        );
      })}
    </>
  );
}
