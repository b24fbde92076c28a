/*
 * Loads all of a member's preferences as one object and saves them one at a time, each as its own
 * record. The address of a record depends on the preference: a table in the contracts places it
 * with the organization, the account or the device. Since loading and saving share that address,
 * moving a key to another place in the table would leave its saved value behind.
 */
import type { ProductResult } from '../../contracts/product/result.ts';
import type { JsonValue } from '../../contracts/values/json.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import {
  MEMBER_PREFERENCE_KEYS,
  MEMBER_PREFERENCE_SCOPES,
  defaultMemberPreferences,
  parseMemberPreferenceValue,
  type MemberPreferenceChange,
  type MemberPreferenceKey,
  type MemberPreferences,
} from '../../contracts/product-api/member/preferences.ts';
import type { MemberOnboardingScope } from '../../contracts/product-api/member/scope.ts';
import type { CloudProductContext } from '../context/context.ts';
import { readableRecord } from '../../local-data/device-records.ts';
import { recordsOf } from './member-records.ts';

/** How a member has arranged the window. Some of it follows the member, some the device. */
export class MemberPreferencesService {
  readonly #context: CloudProductContext;

  constructor(context: CloudProductContext) {
    this.#context = context;
  }

  load(member: MemberOnboardingScope): Promise<ProductResult<MemberPreferences>> {
    return this.#context.run(async () => {
      const { scope, records } = await recordsOf(this.#context, member);
      // Keys without a readable record add nothing here, so their defaults stay in place below.
      const stored = MEMBER_PREFERENCE_KEYS.flatMap((key) => {
        const record = readableRecord(records, addressOf(scope, key));
        return record ? [[key, record.value]] : [];
      });
      // Stored values come last and win. The merge is shallow: a stored object replaces its
      // default whole, and fields are not mixed.
      return { ...defaultMemberPreferences(), ...Object.fromEntries(stored) };
    });
  }

  save(member: MemberOnboardingScope, { key, value }: MemberPreferenceChange): Promise<ProductResult<null>> {
    return this.#context.run(async () => {
      const { scope, records } = await recordsOf(this.#context, member);
      records.set({ ...addressOf(scope, key), value, updatedAt: this.#context.now() });
      return null;
    });
  }
}

function addressOf(scope: LocalDataScope, key: MemberPreferenceKey) {
  const { accountId } = scope;
  const places = {
    organization: { kind: 'organization', scope },
    account: { kind: 'account', accountId },
    device: { kind: 'device' },
  } as const;
  return {
    scope: places[MEMBER_PREFERENCE_SCOPES[key]],
    namespace: 'desktop-member-preferences',
    key,
    codec: {
      schemaVersion: 1,
      encode: (value: MemberPreferences[MemberPreferenceKey]) => value as JsonValue,
      decode(value: JsonValue, version: number) {
        if (version !== 1) throw new TypeError('Unsupported member preference schema');
        // The codec is built for one key, so a value is checked against the rules of just that
        // preference.
        return parseMemberPreferenceValue(key, value);
      },
    },
  };
}
