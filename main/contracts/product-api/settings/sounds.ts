/*
 * Builds the list of known sound ids from a table of families and checks stored sound settings
 * against it. Parsing goes from the outer record to the four categories, and both levels pass
 * through the same check for exact keys. Any misfit throws a TypeError; nothing is replaced by a
 * default.
 */
import { hasExactKeys, isPlainRecord, type PlainRecord } from '../../values/records.ts';

export const SOUND_CATEGORIES = ['agent', 'permissions', 'achievements', 'errors'] as const;
export type SoundCategory = (typeof SOUND_CATEGORIES)[number];

const FAMILIES = { alert: 10, 'bip-bop': 10, staplebops: 7, nope: 12, yup: 6 } as const;
/**
 * The type is wider than the list: it admits alert-99, so values from outside need the check at
 * run time.
 */
export type SoundId = `${keyof typeof FAMILIES}-${number}`;

/**
 * Numbers start at 1 and are padded to two digits: yup with a count of 6 gives yup-01 to yup-06.
 * Lowering a count makes stored settings with a dropped id invalid.
 */
export const SOUND_IDS: readonly SoundId[] = Object.entries(FAMILIES).flatMap(([family, count]) =>
  Array.from({ length: count }, (_, index) => `${family}-${String(index + 1).padStart(2, '0')}` as SoundId),
);
const KNOWN_IDS: ReadonlySet<unknown> = new Set(SOUND_IDS);

interface SoundChoice {
  readonly enabled: boolean;
  readonly soundId: SoundId;
}
export type SoundSettings = Readonly<Record<SoundCategory, SoundChoice>> & {
  readonly enabled: boolean;
  readonly volume: number;
};

export function isSoundId(value: unknown): value is SoundId {
  return KNOWN_IDS.has(value);
}

/**
 * Builds a new object on each call, so callers do not share one.
 */
export function defaultSoundSettings(): SoundSettings {
  return {
    enabled: true,
    volume: 1,
    agent: { enabled: true, soundId: 'staplebops-01' },
    permissions: { enabled: true, soundId: 'staplebops-02' },
    achievements: { enabled: true, soundId: 'yup-03' },
    errors: { enabled: true, soundId: 'nope-03' },
  };
}

export function parseSoundSettings(value: unknown): SoundSettings {
  const settings = soundRecord(value, ['enabled', 'volume', ...SOUND_CATEGORIES]);
  const { enabled, volume } = settings;
  // The range is written as a negated match because NaN fails both comparisons and is thereby
  // refused; testing for below 0 or above 1 would let it through.
  if (typeof enabled !== 'boolean' || typeof volume !== 'number' || !(volume >= 0 && volume <= 1)) {
    throw new TypeError('Invalid sound volume or enablement');
  }
  return {
    enabled,
    volume,
    agent: parseChoice(settings.agent),
    permissions: parseChoice(settings.permissions),
    achievements: parseChoice(settings.achievements),
    errors: parseChoice(settings.errors),
  };
}

function parseChoice(value: unknown): SoundChoice {
  const { enabled, soundId } = soundRecord(value, ['enabled', 'soundId']);
  if (typeof enabled !== 'boolean' || !isSoundId(soundId)) throw new TypeError('Invalid sound choice');
  return { enabled, soundId };
}

function soundRecord(value: unknown, keys: readonly string[]): PlainRecord {
  if (!isPlainRecord(value)) throw new TypeError('Invalid sound settings');
  if (!hasExactKeys(value, keys)) throw new TypeError('Invalid sound settings fields');
  return value;
}
