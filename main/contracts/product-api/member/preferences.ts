/*
 * Holds the table of member preferences and checks values against it. Each entry gives a
 * preference its scope, its initial value and its test, and the key list, the scope map, the
 * defaults and the parsers are all derived from that table. Whole sets must contain every key,
 * while a change names one key and its value. The small predicates at the end answer true or
 * false; the parsers turn a false into a TypeError.
 */
import { hasDuplicates } from '../../values/distinct.ts';
import { hasExactKeys, isPlainRecord, type PlainRecord } from '../../values/records.ts';
import {
  isUuidShaped,
  memberRecord,
  parseMemberOnboardingScope,
  type MemberOnboardingScope,
} from './scope.ts';

export const MAX_PINNED_PROJECTS = 200;
export const MAX_PROJECT_ORDER = 1000;
export const MAX_REMINDER_POSTPONES = 1000;
export const MAX_POSTPONE_TASKS = 1000;
export const MAX_ID_LENGTH = 2048;
export const MAX_CATALOG_DISCOVERY_IDS = 5000;
export const MAX_CATALOG_ID_LENGTH = 256;
export const MAX_VIEW_CHAT_SESSIONS = 200;
/**
 * At most 160 characters, the first a letter or digit, so .chat is refused.
 */
const sessionIdPattern = /^[A-Za-z0-9][A-Za-z0-9._:-]{0,159}$/;

interface CatalogueDiscovery {
  readonly known: readonly string[];
  readonly unseen: readonly string[];
}
export interface MemberPreferences {
  readonly pinnedProjects: readonly string[];
  readonly projectOrder: readonly string[];
  readonly currentProject: string | null;
  readonly reminderPostpones: Readonly<
    Record<string, { readonly until: number; readonly tasks: readonly string[] }>
  >;
  readonly catalogDiscovery: Readonly<Partial<Record<'models' | 'connectors', CatalogueDiscovery>>>;
  readonly skipWorkflowTaskDeleteConfirmation: boolean;
  readonly skipTaskSharingConfirmation: boolean;
  readonly skipTaskRetryExplanation: boolean;
  readonly viewChat: { readonly size: 'half' | 'full'; readonly open: boolean; readonly pinned: boolean };
  readonly viewChatSessions: Readonly<Record<string, string>>;
}
export type MemberPreferenceKey = keyof MemberPreferences;
/**
 * Builds one key and value pair per preference and joins them as a union, so checking the key
 * narrows the value to its matching type.
 */
export type MemberPreferenceChange = {
  readonly [Key in MemberPreferenceKey]: { readonly key: Key; readonly value: MemberPreferences[Key] };
}[MemberPreferenceKey];

interface Preference {
  /** One value for each account and organization, for each account on this device, or for this device. */
  readonly scope: 'organization' | 'account' | 'device';
  /**
   * Typed loosely, so the compiler does not compare it with MemberPreferences; keep it a value
   * that accepts would pass.
   */
  readonly initial: unknown;
  readonly accepts: (value: unknown) => boolean;
}

/**
 * The record type demands an entry for every key of MemberPreferences. The helpers called while
 * the table is built are function declarations, so they may stand further down, but the limits
 * passed to them are constants and must be defined above.
 */
const PREFERENCES: Readonly<Record<MemberPreferenceKey, Preference>> = {
  pinnedProjects: { scope: 'organization', initial: [], accepts: projectList(MAX_PINNED_PROJECTS) },
  projectOrder: { scope: 'organization', initial: [], accepts: projectList(MAX_PROJECT_ORDER) },
  currentProject: {
    scope: 'organization',
    initial: null,
    accepts: (value) => value === null || isUuidShaped(value),
  },
  reminderPostpones: {
    scope: 'organization',
    initial: {},
    accepts: mapOf(MAX_REMINDER_POSTPONES, (key) => isText(key, MAX_ID_LENGTH), isPostpone),
  },
  catalogDiscovery: {
    scope: 'organization',
    initial: {},
    accepts: mapOf(2, (key) => key === 'models' || key === 'connectors', isDiscovery),
  },
  skipWorkflowTaskDeleteConfirmation: { scope: 'account', initial: false, accepts: isBoolean },
  skipTaskSharingConfirmation: { scope: 'device', initial: false, accepts: isBoolean },
  skipTaskRetryExplanation: { scope: 'device', initial: false, accepts: isBoolean },
  viewChat: {
    scope: 'account',
    initial: { size: 'half', open: false, pinned: false },
    accepts: (value) =>
      isRecordOf(value, ['size', 'open', 'pinned']) &&
      (value.size === 'half' || value.size === 'full') &&
      isBoolean(value.open) &&
      isBoolean(value.pinned),
  },
  viewChatSessions: {
    scope: 'organization',
    initial: {},
    accepts: mapOf(MAX_VIEW_CHAT_SESSIONS, isUuidShaped, isSessionId),
  },
};

/**
 * Taken from the table, so a new preference also becomes a required key in parseMemberPreferences.
 */
export const MEMBER_PREFERENCE_KEYS = Object.keys(PREFERENCES) as readonly MemberPreferenceKey[];
export const MEMBER_PREFERENCE_SCOPES = Object.fromEntries(
  MEMBER_PREFERENCE_KEYS.map((key) => [key, PREFERENCES[key].scope]),
) as Readonly<Record<MemberPreferenceKey, Preference['scope']>>;

export function defaultMemberPreferences(): MemberPreferences {
  // Cloned on each call, so a caller that changes a returned list or object does not alter the
  // table's initial values.
  return Object.fromEntries(
    MEMBER_PREFERENCE_KEYS.map((key) => [key, structuredClone(PREFERENCES[key].initial)]),
  ) as unknown as MemberPreferences;
}

export function parseMemberPreferenceValue<Key extends MemberPreferenceKey>(
  key: Key,
  value: unknown,
): MemberPreferences[Key] {
  // The key must already be known, as a key without an entry would fail on accepts and not with
  // this message.
  if (!PREFERENCES[key].accepts(value)) throw new TypeError(`Invalid ${key} preference`);
  // The same object is returned, not a copy, so later changes to the input show in the result.
  return value as MemberPreferences[Key];
}

/**
 * Nothing is filled in from the defaults: a missing or an extra key refuses the whole record, and
 * so does one bad value.
 */
export function parseMemberPreferences(value: unknown): MemberPreferences {
  const preferences = memberRecord(value, MEMBER_PREFERENCE_KEYS, 'Invalid member preference');
  return Object.fromEntries(
    MEMBER_PREFERENCE_KEYS.map((key) => [key, parseMemberPreferenceValue(key, preferences[key])]),
  ) as unknown as MemberPreferences;
}

export function parseMemberPreferenceChange(value: unknown): MemberPreferenceChange {
  const change = memberRecord(value, ['key', 'value'], 'Invalid change preference');
  // Searching the known keys, and not indexing the table with the given text, keeps inherited
  // names such as toString from being taken for a preference.
  const key = MEMBER_PREFERENCE_KEYS.find((known) => known === change.key);
  if (!key) throw new TypeError('Invalid change preference');
  return { key, value: parseMemberPreferenceValue(key, change.value) } as MemberPreferenceChange;
}

export interface MemberPreferenceSaveRequest {
  readonly scope: MemberOnboardingScope;
  readonly change: MemberPreferenceChange;
}

export function parseMemberPreferenceSaveRequest(value: unknown): MemberPreferenceSaveRequest {
  const { scope, change } = memberRecord(value, ['scope', 'change'], 'Invalid save preference');
  return { scope: parseMemberOnboardingScope(scope), change: parseMemberPreferenceChange(change) };
}

function isBoolean(value: unknown): value is boolean {
  return typeof value === 'boolean';
}

/**
 * The empty string fails, so it can serve neither as a map key checked here nor as a list item.
 */
function isText(value: unknown, longest: number): value is string {
  return typeof value === 'string' && value.length >= 1 && value.length <= longest;
}

function isSessionId(value: unknown): boolean {
  return typeof value === 'string' && sessionIdPattern.test(value);
}

function isRecordOf(value: unknown, keys: readonly string[]): value is PlainRecord {
  return isPlainRecord(value) && hasExactKeys(value, keys);
}

function isTextList(value: unknown, most: number, longest: number): value is readonly string[] {
  return Array.isArray(value) && value.length <= most && value.every((item) => isText(item, longest));
}

/**
 * Duplicates are found by exact text: one id in lower case and again in capitals counts as two
 * entries. The length is tested first, which spares the work on oversized lists.
 */
function projectList(most: number): (value: unknown) => boolean {
  return (value) =>
    Array.isArray(value) && value.length <= most && value.every(isUuidShaped) && !hasDuplicates(value);
}

/**
 * Makes a test for a plain record used as a map. An empty map passes, which the initial values of
 * {} rely on.
 */
function mapOf(
  most: number,
  acceptsKey: (key: string) => boolean,
  acceptsValue: (value: unknown) => boolean,
): (value: unknown) => boolean {
  return (value) => {
    if (!isPlainRecord(value)) return false;
    const entries = Object.entries(value);
    // Only own entries are tested, so a key named constructor is an ordinary key if the map holds
    // it. One bad key or value refuses the whole map.
    return entries.length <= most && entries.every(([key, item]) => acceptsKey(key) && acceptsValue(item));
  };
}

/**
 * Any safe integer will do for until, so -1 passes and 1.5 does not. Tasks may be empty or repeat.
 */
function isPostpone(value: unknown): boolean {
  return (
    isRecordOf(value, ['until', 'tasks']) &&
    Number.isSafeInteger(value.until) &&
    isTextList(value.tasks, MAX_POSTPONE_TASKS, MAX_ID_LENGTH)
  );
}

/**
 * Unseen names have to be a subset of the known ones: known a with unseen b fails, and known a
 * with unseen a passes. Both lists may be empty.
 */
function isDiscovery(value: unknown): boolean {
  if (!isRecordOf(value, ['known', 'unseen'])) return false;
  const { known, unseen } = value;
  if (!isTextList(known, MAX_CATALOG_DISCOVERY_IDS, MAX_CATALOG_ID_LENGTH)) return false;
  if (!isTextList(unseen, MAX_CATALOG_DISCOVERY_IDS, MAX_CATALOG_ID_LENGTH)) return false;
  // A set keeps the lookup quick, as each list may hold up to 5000 names.
  const names = new Set(known);
  return unseen.every((name) => names.has(name));
}
