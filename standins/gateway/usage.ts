/*
 * Keeps a weekly tally of what members spend on models and reports it against their quota rules.
 * recordUsage prices one call and adds it to gateway_usage, and quotaSnapshot sums those rows for
 * the rules that policyOf returns. Both take their week from weekOf, so a change to that function
 * separates new calls from those already counted.
 */
import type { UsageQuotaSnapshot } from '../../main/contracts/usage/quota.ts';
import { givenTime } from '../backend/clock.ts';
import { refuse } from '../backend/http/errors.ts';
import { effectiveConfiguration, policyRecord } from '../backend/policy/grants.ts';
import { assertMember, procedure, uuid } from '../backend/procedures/procedure.ts';
import type { RowStore } from '../backend/store/rows.ts';
import type { Member } from './capabilities.ts';
import type { Usage } from './exchange.ts';
import { GATEWAY_MODELS, PRICES } from './models.ts';

const DAY = 86_400_000;
const WEEK = 7 * DAY;
/** 1970 began on a Thursday; weeks here begin on Monday. */
const FIRST_MONDAY = 4 * DAY;
const UNITS_PER_DOLLAR = 1e9;

/**
 * Rounds down to Monday 00:00 UTC. For now = 0, a Thursday, the quotient -4/7 floors to -1, which
 * gives -7 + 4 = -3 days, the Monday before.
 */
const weekOf = (now: number) => Math.floor((now - FIRST_MONDAY) / WEEK) * WEEK + FIRST_MONDAY;

/** What the gateway enforces of a member's published policy. */
export function policyOf(store: RowStore, { organizationId, userId }: Member) {
  const record = policyRecord(store, organizationId, userId);
  return record
    ? effectiveConfiguration(record)
    : { revision: 1, permissions: { modelIds: [] as string[] }, weeklyQuotas: [] };
}

export function recordUsage(
  store: RowStore,
  member: Member,
  model: string,
  { input, output }: Usage,
  now: number,
): void {
  // Prices are dollars per million tokens, and the result is in whole billionths of a dollar. At a
  // price of 3, 1000 input tokens cost 0.003 dollars, stored as 3000000.
  const amount = Math.round(((input * PRICES.input + output * PRICES.output) / 1e6) * UNITS_PER_DOLLAR);
  store.database.run(
    `INSERT INTO gateway_usage VALUES (:organizationId, :week, :userId, :model, :amount, 1)
     ON CONFLICT DO UPDATE SET amount = amount + excluded.amount, calls = calls + 1`,
    { ...member, week: weekOf(now), model, amount },
  );
}

export function quotaSnapshot(store: RowStore, member: Member, now: number): UsageQuotaSnapshot {
  const { revision, weeklyQuotas } = policyOf(store, member);
  const week = weekOf(now);
  const meters = weeklyQuotas.map((rule) => {
    // A group rule is measured against the spending of the whole group, not of this member alone.
    const sharers = rule.scope.startsWith('group')
      ? store.list('policy_group_members', { policy_group_id: rule.groupId }).map(({ user_id }) => user_id)
      : [];
    // A rule without a model matches all models through coalesce. total() yields 0 where sum()
    // would yield null when no row matches. The member may also be among the sharers, but IN
    // counts a row once however often the id occurs.
    const { amount = 0, calls = 0 } =
      store.database.get<{ amount: number; calls: number }>(
        `SELECT total(amount) AS amount, total(calls) AS calls FROM gateway_usage
         WHERE organization_id = :organizationId AND week = :week AND coalesce(:model, model_id) = model_id
         AND user_id IN (SELECT value FROM json_each(:users))`,
        { ...member, week, model: rule.modelId, users: JSON.stringify([member.userId, ...sharers]) },
      ) ?? {};
    const model = GATEWAY_MODELS.find(({ id }) => id === rule.modelId);
    return {
      ...rule,
      id: [rule.groupId, rule.scope, rule.modelId ?? 'all'].join(':'),
      modelName: model?.name ?? null,
      providerName: model?.kind ?? null,
      usedUsd: (amount / UNITS_PER_DOLLAR).toFixed(9),
      revision: calls,
      unpricedCalls: 0,
    };
  });
  const window = { windowStart: givenTime(week), resetsAt: givenTime(week + WEEK) };
  return { schemaVersion: 1, ...member, ...window, policyRevision: revision, meters };
}

export const USAGE_PROCEDURES = {
  read_usage_quota_snapshot: procedure(
    { target_organization_id: uuid, target_user_id: uuid },
    (context, { target_organization_id: organizationId, target_user_id: userId }) => {
      assertMember(context, organizationId);
      // Membership is not enough: the snapshot of another member of the same organization is
      // refused too.
      if (userId !== context.caller.id) throw refuse.notAllowed();
      return quotaSnapshot(context.store, { organizationId, userId }, context.clock.now());
    },
  ),
};
