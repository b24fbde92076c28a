/*
 * Carries out one state change per call, directly on the store, the sessions, the clock or the
 * backup that the options hold. The order is parsed first, and its "change" field then picks the
 * branch, so a malformed order changes nothing. Some branches write rows or SQL themselves, others
 * hand over to the policy, session and connection code. What they change stays changed until
 * another order or the backend's own work changes it again.
 */
import { z } from 'zod';
import { fieldsOf } from '../../../main/contracts/values/records.ts';
import { Connections } from '../../connectors/connections.ts';
import { toolId } from '../../connectors/connector.ts';
import { HOSTED_CONNECTORS } from '../../connectors/hosted/index.ts';
import type { Clock } from '../clock.ts';
import type { Backup } from './backup.ts';
import {
  effectiveConfiguration,
  GrantChangesSchema,
  publishPolicy,
  revokeCapabilities,
} from '../policy/grants.ts';
import type { Accounts } from '../sign-in/accounts.ts';
import type { Sessions } from '../sign-in/sessions.ts';
import { COLLECTIONS, type Collection } from '../store/collections.ts';
import type { RowStore } from '../store/rows.ts';

export interface SwitchOptions {
  readonly clock: Clock;
  readonly accounts: Accounts;
  readonly sessions: Sessions;
  readonly store: RowStore;
  /**
   * Changed in place, never replaced, so whoever holds the same set sees a procedure withdrawn or
   * restored at once.
   */
  readonly withdrawn: Set<string>;
  readonly backup: Backup;
}

/**
 * Object.keys gives plain strings, while z.enum wants a list with at least one known member; the
 * cast bridges the two, and collection names are then checked against COLLECTIONS at run time.
 */
const collection = z.enum(Object.keys(COLLECTIONS) as [Collection, ...Collection[]]);
const text = z.string().min(1);

/**
 * The objects are strict: a misspelt or surplus field is an error and is not silently dropped. A
 * new kind of change needs an entry here and a case in changeState.
 */
const state = z.discriminatedUnion('change', [
  /** Somebody else changes a row between a read and the write that follows. */
  z.strictObject({ change: z.literal('raise_revision'), collection, id: text }),
  /** An organization grows by more than members could enter; other columns have their first values. */
  z.strictObject({
    change: z.literal('save_rows'),
    collection,
    rows: z.array(z.record(z.string(), z.unknown())),
  }),
  /** All that happened so far leaves the change log. */
  z.strictObject({ change: z.literal('forget_changes'), organizationId: text }),
  z.strictObject({ change: z.literal('change_fingerprint'), organizationId: text, userId: text }),
  z.strictObject({ change: z.enum(['keep_backup', 'restore_backup']) }),
  z.strictObject({ change: z.literal('withdraw_procedure'), name: text }),
  z.strictObject({ change: z.literal('restore_procedure'), name: text }),
  z.strictObject({ change: z.literal('end_sessions'), email: text }),
  z.strictObject({ change: z.literal('spend_refresh_tokens'), email: text }),
  z.strictObject({
    change: z.literal('suspend_member'),
    organizationId: text,
    userId: text,
    suspended: z.boolean(),
  }),
  /** Publishes a weekly allowance for one member, in dollars; null lifts it. */
  z.strictObject({
    change: z.literal('set_allowance'),
    organizationId: text,
    userId: text,
    allowanceUsd: text.nullable(),
  }),
  /** Without grants, only the revision and the epoch move. */
  z.strictObject({
    change: z.literal('publish_policy'),
    organizationId: text,
    grants: GrantChangesSchema.default({}),
  }),
  z.strictObject({ change: z.literal('revoke_capabilities'), organizationId: text, userId: text.optional() }),
  /** A member's connection to a hosted connector is made without the consent page, or ended by the service. */
  z.strictObject({
    change: z.enum(['connect_connector', 'expire_connector_sign_in']),
    organizationId: text,
    email: text,
    connector: text,
  }),
  /** Publishes a policy that grants all it did before, except this tool of a hosted connector. */
  z.strictObject({ change: z.literal('withhold_tool'), organizationId: text, tool: text }),
  z.strictObject({ change: z.literal('shift_clock'), milliseconds: z.int() }),
  z.strictObject({ change: z.literal('token_lifetime'), seconds: z.int().min(1) }),
]);

/**
 * What a sender writes, before defaults are filled in: "publish_policy" may come without grants,
 * which parsing turns into an empty object.
 */
export type StateChange = z.input<typeof state>;

/** Brings about by order what otherwise takes another person, an hour or an operator. */
export function changeState(options: SwitchOptions, input: unknown): void {
  const { store, sessions } = options;
  const { database } = store;
  const change = state.parse(input);
  const accountOf = (email: string) => options.accounts.byEmail(email)?.id ?? '';
  switch (change.change) {
    case 'raise_revision': {
      const row = store.find(change.collection, change.id);
      if (!row) throw new Error(`There is no ${change.collection} row ${change.id}.`);
      // The row goes back with the values just read, so the save itself is the whole change. A
      // missing row has to fail above, since there would be nothing to write back.
      store.save(change.collection, row);
      return;
    }
    case 'save_rows':
      // One transaction for all rows, so that a row that fails does not leave the ones before it
      // behind.
      database.transaction(() => {
        for (const row of change.rows) store.save(change.collection, row);
      });
      return;
    case 'forget_changes':
      // Deletes nothing from the log, but moves the organization's horizon to its highest
      // sequence: with changes up to 40, the horizon becomes 40, and a second order after change
      // 45 overwrites it with 45. SQLite also needs the WHERE to tell ON CONFLICT from a join's
      // ON.
      database.run(
        `INSERT INTO feed_horizons SELECT :organizationId, max(sequence) FROM changes
         WHERE organization_id = :organizationId ON CONFLICT DO UPDATE SET revision = excluded.revision`,
        { organizationId: change.organizationId },
      );
      return;
    case 'change_fingerprint':
      // The first order for a member inserts epoch 1, later ones count up from the stored value to
      // 2, 3 and so on, so each order yields a number that this member has not had from the orders
      // before.
      database.run(
        `INSERT INTO access_epochs VALUES (:organizationId, :userId, 1)
         ON CONFLICT DO UPDATE SET epoch = epoch + 1`,
        { organizationId: change.organizationId, userId: change.userId },
      );
      return;
    case 'keep_backup':
      return options.backup.keep();
    case 'restore_backup':
      return options.backup.restore();
    case 'withdraw_procedure':
      options.withdrawn.add(change.name);
      return;
    case 'restore_procedure':
      options.withdrawn.delete(change.name);
      return;
    case 'end_sessions':
      return sessions.endAll(accountOf(change.email));
    case 'spend_refresh_tokens':
      return sessions.spendRefreshTokens(accountOf(change.email));
    case 'suspend_member':
      store.save('organization_members', {
        organization_id: change.organizationId,
        user_id: change.userId,
        status: change.suspended ? 'suspended' : 'active',
      });
      return;
    case 'set_allowance': {
      const { organizationId, userId, allowanceUsd } = change;
      // Only the first configuration found for this member is changed; without one there is no row
      // id to save under, hence the error.
      const [row] = store.list('managed_configurations', {
        organization_id: organizationId,
        user_id: userId,
      });
      if (!row) throw new Error(`${userId} has no policy.`);
      const rule = {
        groupId: row.id,
        groupName: 'Everybody',
        scope: 'member',
        modelId: null,
        providerId: null,
      };
      // The list replaces the old one, so allowances do not pile up: "10" followed by "5" leaves
      // one quota of "5", and null leaves an empty list.
      const weeklyQuotas = allowanceUsd === null ? [] : [{ ...rule, allowanceUsd }];
      // The other settings are spread in first, because effective_config is written as a whole and
      // would otherwise lose them.
      store.save('managed_configurations', {
        id: row.id,
        effective_config: { ...fieldsOf(row.effective_config), weeklyQuotas },
      });
      return;
    }
    case 'publish_policy':
      return publishPolicy(store, change.organizationId, change.grants);
    case 'revoke_capabilities':
      return revokeCapabilities(store, change.organizationId, change.userId);
    case 'connect_connector':
    case 'expire_connector_sign_in': {
      const connector = HOSTED_CONNECTORS.find(({ key }) => key === change.connector);
      if (!connector) throw new Error(`There is no connector ${change.connector}.`);
      const member = { organizationId: change.organizationId, userId: accountOf(change.email) };
      const connections = new Connections(store);
      // Both changes connect first, so a sign-in can expire even for a member who had no
      // connection before.
      const connection = connections.connect(member, connector, change.email);
      if (change.change === 'expire_connector_sign_in') connections.expire(connection);
      return;
    }
    case 'withhold_tool': {
      // Looks through all hosted connectors, so a tool name that two of them share is withheld
      // from both. The policy lists ids made of connector and tool, hence toolId.
      const withheld: readonly string[] = HOSTED_CONNECTORS.flatMap((connector) =>
        connector.tools.filter(({ name }) => name === change.tool).map((tool) => toolId(connector, tool)),
      );
      const [record] = store.list('managed_configurations', { organization_id: change.organizationId });
      // A name that no hosted connector has stops here; otherwise the same list would be published
      // again and the test would believe the tool withheld.
      if (!record || withheld.length === 0) throw new Error(`Nobody is granted ${change.tool}.`);
      const mcpToolIds = effectiveConfiguration(record).permissions.mcpToolIds.filter(
        (id) => !withheld.includes(id),
      );
      // Passes the tool list alone, taken from the first configuration found and shortened by the
      // withheld ids.
      return publishPolicy(store, change.organizationId, { mcpToolIds });
    }
    case 'shift_clock':
      // Shifts add up: two orders of 60000 put the clock two minutes ahead, and a negative number
      // takes it back.
      return options.clock.shift(change.milliseconds);
    case 'token_lifetime':
      sessions.lifetimeSeconds = change.seconds;
  }
}
