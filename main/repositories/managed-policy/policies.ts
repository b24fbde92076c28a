/*
 * Asks the backend what governs a member or an organization, and carries a policy draft through
 * checking, comparing and publishing. Replies are validated or mapped before they are returned, so
 * malformed data surfaces as a rejected promise. Where a function may return null, that means
 * there was nothing to load and not that the reply was bad. Publishing depends on an earlier
 * check, whose hash it must hand back.
 */
import { z } from 'zod';
import type { CloudTransport } from '../../cloud/transport.ts';
import { UsageQuotaProgressSchema, UsageQuotaSnapshotSchema } from '../../contracts/usage/quota.ts';
import { UuidSchema } from '../../contracts/values/identifiers.ts';
import { isPlainRecord } from '../../contracts/values/records.ts';
import {
  mapManagedConfiguration,
  mapManagedPolicy,
  mapManagedPolicyCheck,
  mapManagedPolicyDiff,
  type ManagedConfiguration,
  type ManagedPolicy,
} from '../mappers/policy.ts';
import { POLICY_COLUMNS } from '../shared/columns.ts';
import { asRow } from '../shared/replies.ts';
import { positiveRevision, wholeCount } from '../shared/row-schemas.ts';
import {
  GovernedRuntimeCatalogResponseError,
  parseRuntimeCatalog,
  type GovernedRuntimeCatalogue,
} from './runtime-catalogue.ts';
import { equals, readOne } from '../shared/reads.ts';

/**
 * Strict, so an unexpected extra key is refused like a wrong value. The epoch and the revision
 * must be positive, while the two revocation epochs may be 0. The parsed object is frozen by
 * readonly().
 */
const effectiveConfigurationRevisionSchema = z
  .strictObject({
    searchAvailable: z.boolean(),
    organizationId: UuidSchema,
    userId: UuidSchema,
    revision: positiveRevision,
    sourcePolicyEpoch: positiveRevision,
    organizationCapabilityRevocationEpoch: wholeCount,
    userCapabilityRevocationEpoch: wholeCount,
  })
  .readonly();
export type EffectiveConfigurationRevision = z.infer<typeof effectiveConfigurationRevisionSchema>;

/** Cheap enough to ask before every prompt: what governs the member now, in seven values. */
export async function checkEffectiveConfigurationRevision(
  transport: CloudTransport,
  organizationId: string,
  userId: string,
  signal?: AbortSignal,
): Promise<EffectiveConfigurationRevision | null> {
  const input = { p_organization_id: organizationId, p_user_id: userId };
  const procedure = 'check_effective_configuration_revision_with_search';
  // An undefined reply is folded into null, so the next line has a single empty case to tell from
  // a bad one.
  const reply = (await transport.rpc(procedure, input, signal)) ?? null;
  return reply === null ? null : effectiveConfigurationRevisionSchema.parse(reply);
}

export async function loadEffectiveConfiguration(
  transport: CloudTransport,
  organizationId: string,
  userId: string,
  signal?: AbortSignal,
): Promise<ManagedConfiguration | null> {
  const input = { p_organization_id: organizationId, p_user_id: userId };
  const reply = (await transport.rpc('load_effective_configuration_v4', input, signal)) ?? null;
  if (reply === null) return null;
  // An array is an object too, so a null check alone would let [] through to the mapper.
  if (!isPlainRecord(reply)) throw new TypeError('Effective managed configuration response is invalid.');
  return mapManagedConfiguration(reply);
}

export async function loadRuntimeCatalog(
  transport: CloudTransport,
  organizationId: string,
  signal?: AbortSignal,
): Promise<GovernedRuntimeCatalogue | null> {
  const input = { target_organization_id: organizationId };
  const procedure = 'load_governed_runtime_catalog_with_access_v9';
  const reply = (await transport.rpc(procedure, input, signal)) ?? null;
  if (reply === null) return null;
  // Parsing comes first, as organizationId can't be relied on before the shape is known. The
  // parser compares the catalogue only with itself; whether it is the one asked for can be decided
  // only here, where the request is at hand. A flawless catalogue for a different organization is
  // therefore still refused.
  const catalog = parseRuntimeCatalog(reply);
  if (catalog.organizationId === organizationId) return catalog;
  throw new GovernedRuntimeCatalogResponseError('runtime_catalog_scope_invalid');
}

export async function readUsageQuotas(
  transport: CloudTransport,
  organizationId: string,
  userId: string,
  signal?: AbortSignal,
) {
  const input = { target_organization_id: organizationId, target_user_id: userId };
  // A null reply gets no special treatment, unlike in the loaders above: it goes to the schema
  // like other values.
  return UsageQuotaSnapshotSchema.parse(await transport.rpc('read_usage_quota_snapshot', input, signal));
}

export async function loadQuotaProgress(
  transport: CloudTransport,
  organizationId: string,
  signal?: AbortSignal,
) {
  const input = { target_organization_id: organizationId };
  return UsageQuotaProgressSchema.parse(await transport.rpc('load_usage_quota_progress', input, signal));
}

/**
 * The status stands in for an id, so the caller chooses which of the organization's policies it
 * wants without knowing its identity.
 */
export async function loadPolicy(
  transport: CloudTransport,
  organizationId: string,
  status: string,
  signal?: AbortSignal,
): Promise<ManagedPolicy | null> {
  return readOne(
    transport,
    {
      table: 'managed_policies',
      columns: POLICY_COLUMNS,
      filters: [equals('organization_id', organizationId), equals('status', status)],
      map: mapManagedPolicy,
    },
    signal,
  );
}

/**
 * Has to come before publishDraft, which needs the hash of the checked draft. The reply goes
 * straight to the mapper, which also tidies the findings.
 */
export async function checkDraft(transport: CloudTransport, policyId: string, signal?: AbortSignal) {
  const input = { target_draft_policy_id: policyId };
  return mapManagedPolicyCheck(await transport.rpc('check_managed_policy_draft', input, signal));
}

export async function diffDraft(transport: CloudTransport, policyId: string, signal?: AbortSignal) {
  const input = { target_draft_policy_id: policyId };
  return mapManagedPolicyDiff(await transport.rpc('diff_managed_policy_draft', input, signal));
}

/**
 * The revision and the hash both tie the command to the draft that the caller has seen. After an
 * edit, take both afresh and do not mix old with new.
 */
export interface DraftPublication {
  readonly policyId: string;
  readonly expectedRevision: number;
  /** From the last check: exactly that draft is published. */
  readonly checkedDraftHash: string;
  readonly idempotencyKey: string;
}

export async function publishDraft(
  transport: CloudTransport,
  input: DraftPublication,
  signal?: AbortSignal,
): Promise<ManagedPolicy> {
  const publication = {
    checked_draft_hash: input.checkedDraftHash,
    command_idempotency_key: input.idempotencyKey,
    expected_draft_revision: input.expectedRevision,
    target_draft_policy_id: input.policyId,
  };
  // The answer is the policy as the procedure returns it, so no second read is needed to learn its
  // state.
  return mapManagedPolicy(asRow(await transport.rpc('publish_managed_policy', publication, signal)));
}

/**
 * The policy is not named by id: organization and server locate it. Even so, expectedRevision is
 * that of the draft, not of the connector, as the argument name below shows.
 */
export interface DeployHold {
  readonly organizationId: string;
  readonly serverId: string;
  readonly expectedRevision: number;
  /** True keeps the connector's unfinished setup out of deployments. */
  readonly held: boolean;
  readonly idempotencyKey: string;
}

export async function setConnectorSetupDeployHold(
  transport: CloudTransport,
  input: DeployHold,
  signal?: AbortSignal,
): Promise<ManagedPolicy> {
  // held is sent in both directions: false is a command to release, not an absent value.
  const hold = {
    command_idempotency_key: input.idempotencyKey,
    expected_draft_revision: input.expectedRevision,
    held: input.held,
    target_organization_id: input.organizationId,
    target_server_id: input.serverId,
  };
  return mapManagedPolicy(asRow(await transport.rpc('set_connector_setup_deploy_hold', hold, signal)));
}
