/*
 * Reads and changes the model catalogue of an organization over a CloudTransport: providers, their
 * models and the overrides kept for a model. Lists come from the shared paging helper, or from a
 * procedure whose reply a zod schema checks. Each write turns camelCase input into a flat record
 * of snake_case arguments and names one remote procedure. Provider and model writes end in
 * sendForProvider or sendForModel, which map the returned row, so callers see what the reply says
 * and not their own input. Nothing is kept between calls: revisions and idempotency keys come from
 * the caller.
 */
import { z } from 'zod';
import type { CloudTransport } from '../../cloud/transport.ts';
import { UuidSchema } from '../../contracts/values/identifiers.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import { mapModel, mapProvider, type Model, type ModelProvider } from '../mappers/catalogue.ts';
import { MODEL_COLUMNS, PROVIDER_COLUMNS, PROVIDER_RUNTIME_COLUMNS } from '../shared/columns.ts';
import { readPage, type Page, type PageRequest } from '../shared/paging.ts';
import { asRow, invalidArgument } from '../shared/replies.ts';
import { positiveRevision } from '../shared/row-schemas.ts';
import { equals, organizationAndGlobal, selectByIds } from '../shared/reads.ts';

/**
 * Zero passes, a negative number fails, and so does a price sent as a string, since zod does not
 * coerce here.
 */
const price = z.number().nonnegative();

/**
 * The list is checked as a whole, so one bad entry fails all of it. Pricing is either null or has
 * all four prices; a missing pricing key is refused too.
 */
const ModelOverridesSchema = z.array(
  z.object({
    modelId: UuidSchema,
    revision: positiveRevision,
    inputModalities: z.array(z.enum(['text', 'image', 'audio', 'video', 'pdf'])),
    pricing: z.object({ input: price, output: price, cacheRead: price, cacheWrite: price }).nullable(),
  }),
);
export type ModelOverride = z.infer<typeof ModelOverridesSchema>[number];

/**
 * An empty array is a valid answer meaning no overrides, but a null reply throws a ZodError and is
 * not read as an empty list.
 */
export async function listModelOverrides(
  transport: CloudTransport,
  organizationId: string,
  signal?: AbortSignal,
): Promise<readonly ModelOverride[]> {
  const input = { target_organization_id: organizationId };
  return ModelOverridesSchema.parse(await transport.rpc('list_model_overrides', input, signal));
}

/**
 * Two revisions travel with a save, the model's and the override's own, because either can change
 * without the other being named here. Null pricing is sent as an explicit null.
 */
export interface ModelOverrideSave {
  readonly organizationId: string;
  readonly modelId: string;
  readonly expectedModelRevision: number;
  readonly expectedOverrideRevision: number;
  readonly inputModalities: readonly string[];
  readonly pricing: PlainRecord | null;
  readonly idempotencyKey: string;
}

/**
 * Holds just the fields needed to recognise the reply; zod drops further keys without complaint.
 */
const SavedOverrideSchema = z.object({ modelId: UuidSchema, revision: positiveRevision });

export async function saveModelOverrides(
  transport: CloudTransport,
  input: ModelOverrideSave,
  signal?: AbortSignal,
): Promise<void> {
  const override = {
    target_organization_id: input.organizationId,
    target_model_id: input.modelId,
    expected_model_revision: input.expectedModelRevision,
    expected_override_revision: input.expectedOverrideRevision,
    target_input_modalities: input.inputModalities,
    target_pricing: input.pricing,
    command_idempotency_key: input.idempotencyKey,
  };
  const reply = await transport.rpc('save_model_overrides', override, signal);
  // This check runs after the procedure has answered, so an error here, or from the parse, does
  // not mean that nothing was saved.
  if (SavedOverrideSchema.parse(reply).modelId !== input.modelId) {
    throw invalidArgument('Model override identity mismatch.');
  }
}

export function listProviders(
  transport: CloudTransport,
  organizationId: string,
  page: PageRequest,
  signal?: AbortSignal,
): Promise<Page<ModelProvider>> {
  return readPage(
    transport,
    {
      table: 'model_providers',
      columns: PROVIDER_COLUMNS,
      organizationScope: organizationAndGlobal(organizationId),
      orderColumn: 'updated_at',
      map: mapProvider,
    },
    page,
    signal,
  );
}

/** Leaves out the models of providers that this system does not call, so a page may hold fewer than it read. */
export async function listModels(
  transport: CloudTransport,
  organizationId: string,
  providerId: string | null,
  page: PageRequest,
  signal?: AbortSignal,
): Promise<Page<Model>> {
  // A null providerId adds no filter and lists models across providers.
  const { items, nextCursor } = await readPage(
    transport,
    {
      table: 'models',
      columns: MODEL_COLUMNS,
      filters: providerId === null ? [] : [equals('provider_id', providerId)],
      organizationScope: organizationAndGlobal(organizationId),
      orderColumn: 'updated_at',
      map: mapModel,
    },
    page,
    signal,
  );
  // Several models can share a provider, so ids are made unique first: five models of two
  // providers lead to a lookup of two ids.
  const providerIds = [...new Set(items.map((model) => model.providerId))];
  // With no models there is nothing to look up. The cursor is still handed on as it was read.
  if (providerIds.length === 0) return { items, nextCursor };
  const organizationScope = organizationAndGlobal(organizationId);
  const source = { table: 'model_providers', columns: PROVIDER_RUNTIME_COLUMNS, organizationScope, signal };
  const providers = await selectByIds(transport, source, 'id', providerIds);
  // A provider whose row does not come back is missing from this set, so its models are dropped
  // just like those of the excluded kind.
  const supported = new Set(
    providers.filter((row) => row['provider_kind'] !== 'google').map((row) => row['id']),
  );
  // The cursor belongs to the page before filtering. If three models are read and two have an
  // unsupported provider, one is returned with the same cursor, so callers must go on until the
  // cursor is null and not stop at a short or empty page.
  return { items: items.filter((model) => supported.has(model.providerId)), nextCursor };
}

/**
 * Shared last step of the provider writes. The row is mapped after the command has been answered,
 * so a mapping error says nothing about whether the command took effect.
 */
async function sendForProvider(
  transport: CloudTransport,
  procedure: string,
  input: PlainRecord,
  signal?: AbortSignal,
): Promise<ModelProvider> {
  return mapProvider(asRow(await transport.rpc(procedure, input, signal)));
}

interface ProviderSettings {
  readonly authenticationMode: string;
  readonly baseUrl?: string | null | undefined;
  readonly displayName: string;
  readonly idempotencyKey: string;
}

/**
 * A baseUrl that is undefined or null is sent as null and the key is never left out, while an
 * empty string goes through unchanged. Updates use this too, so omitting the address there sends
 * null.
 */
const providerSettings = (input: ProviderSettings) => ({
  command_idempotency_key: input.idempotencyKey,
  target_authentication_mode: input.authenticationMode,
  target_base_url: input.baseUrl ?? null,
  target_display_name: input.displayName,
});

export interface NewProvider extends ProviderSettings {
  readonly organizationId: string;
  readonly providerKey: string;
  readonly providerKind: string;
}

export function createProvider(transport: CloudTransport, input: NewProvider, signal?: AbortSignal) {
  const provider = {
    ...providerSettings(input),
    target_organization_id: input.organizationId,
    target_provider_key: input.providerKey,
    target_provider_kind: input.providerKind,
  };
  return sendForProvider(transport, 'create_model_provider', provider, signal);
}

/**
 * The key and kind given at creation are not part of an update, and no organization is sent with
 * it.
 */
export interface ProviderUpdate extends ProviderSettings {
  readonly providerId: string;
  readonly expectedRevision: number;
  readonly status: string;
}

export function updateProvider(transport: CloudTransport, input: ProviderUpdate, signal?: AbortSignal) {
  const provider = {
    ...providerSettings(input),
    expected_revision: input.expectedRevision,
    target_provider_id: input.providerId,
    target_status: input.status,
  };
  return sendForProvider(transport, 'update_model_provider', provider, signal);
}

export function disableProvider(
  transport: CloudTransport,
  providerId: string,
  expectedRevision: number,
  idempotencyKey: string,
  signal?: AbortSignal,
) {
  const command = {
    command_idempotency_key: idempotencyKey,
    expected_revision: expectedRevision,
    target_provider_id: providerId,
  };
  return sendForProvider(transport, 'disable_model_provider', command, signal);
}

export interface ProviderCommand {
  readonly organizationId: string;
  readonly providerId: string;
  readonly expectedRevision: number;
  readonly idempotencyKey: string;
}

/**
 * Arguments shared by the commands that also name the organization, which updateProvider and
 * disableProvider do not send.
 */
const providerCommand = (input: ProviderCommand) => ({
  command_idempotency_key: input.idempotencyKey,
  expected_revision: input.expectedRevision,
  target_organization_id: input.organizationId,
  target_provider_id: input.providerId,
});

/** Removes a provider whose setup never finished, so that its name is free again. */
export async function discardProviderSetup(
  transport: CloudTransport,
  input: ProviderCommand,
  signal?: AbortSignal,
): Promise<void> {
  // The reply is ignored, so a rejected call is the one sign of failure.
  await transport.rpc('discard_model_provider_setup', providerCommand(input), signal);
}

export interface ProviderCeiling extends ProviderCommand {
  /**
   * Passed on exactly as given, as text, number or null, with no range check or conversion.
   */
  readonly ceilingUsd: string | number | null;
}

export function setProviderCostCeiling(
  transport: CloudTransport,
  input: ProviderCeiling,
  signal?: AbortSignal,
) {
  const ceiling = { ...providerCommand(input), new_trusted_reported_cost_ceiling_usd: input.ceilingUsd };
  return sendForProvider(transport, 'set_model_provider_cost_ceiling', ceiling, signal);
}

/**
 * Undefined and null are equal to the sender: modelSettings turns both into null.
 */
type Amount = string | number | null | undefined;

interface ModelSettings {
  readonly capabilityOverrides: PlainRecord;
  readonly contextTokenLimit: number | null;
  readonly displayName: string;
  readonly inputModalities: readonly string[];
  readonly outputModalities: readonly string[];
  readonly pricing?: {
    readonly cachedInputReadPerMillionUsd?: Amount;
    readonly cachedInputWritePerMillionUsd?: Amount;
    readonly inputPerMillionUsd?: Amount;
    readonly outputPerMillionUsd?: Amount;
    readonly revision?: number | null;
    readonly source?: string | null;
    readonly version?: string | null;
  };
  readonly idempotencyKey: string;
}

/**
 * The default for pricing applies when it is left out. The ?? operator keeps a price of 0, which
 * || would turn into null: pricing of { inputPerMillionUsd: 0 } sends 0 for that argument and null
 * for the other six.
 */
const modelSettings = ({ pricing = {}, ...input }: ModelSettings) => ({
  command_idempotency_key: input.idempotencyKey,
  target_cached_input_read_per_million_usd: pricing.cachedInputReadPerMillionUsd ?? null,
  target_cached_input_write_per_million_usd: pricing.cachedInputWritePerMillionUsd ?? null,
  target_capability_overrides: input.capabilityOverrides,
  target_context_token_limit: input.contextTokenLimit,
  target_display_name: input.displayName,
  target_input_modalities: input.inputModalities,
  target_input_per_million_usd: pricing.inputPerMillionUsd ?? null,
  target_output_modalities: input.outputModalities,
  target_output_per_million_usd: pricing.outputPerMillionUsd ?? null,
  target_pricing_revision: pricing.revision ?? null,
  target_pricing_source: pricing.source ?? null,
  target_pricing_version: pricing.version ?? null,
});

async function sendForModel(
  transport: CloudTransport,
  procedure: string,
  input: PlainRecord,
  signal?: AbortSignal,
): Promise<Model> {
  return mapModel(asRow(await transport.rpc(procedure, input, signal)));
}

export interface NewModel extends ModelSettings {
  readonly organizationId: string;
  readonly providerId: string;
  readonly upstreamModelId: string;
  /** Older backends know only limits that an administrator set. */
  readonly outputLimitSource?: string | undefined;
}

export function createModel(transport: CloudTransport, input: NewModel, signal?: AbortSignal) {
  // Spreading false adds no key, so the limit source is sent only when it is exactly 'catalog';
  // another value is left out without an error.
  const model = {
    ...modelSettings(input),
    ...(input.outputLimitSource === 'catalog' && { target_output_limit_source: 'catalog' }),
    target_organization_id: input.organizationId,
    target_provider_id: input.providerId,
    target_upstream_model_id: input.upstreamModelId,
  };
  return sendForModel(transport, 'create_model', model, signal);
}

/**
 * Settings are sent whole on an update, not as a difference: leaving out pricing sends seven
 * nulls, and missing capability times are sent as null as well. Callers should start from the
 * current model and change what they need.
 */
export interface ModelUpdate extends ModelSettings {
  readonly modelId: string;
  readonly expectedRevision: number;
  readonly capabilitiesCheckedAt?: string | null;
  readonly capabilitiesExpireAt?: string | null;
  readonly status: string;
}

export function updateModel(transport: CloudTransport, input: ModelUpdate, signal?: AbortSignal) {
  const model = {
    ...modelSettings(input),
    expected_revision: input.expectedRevision,
    target_capabilities_checked_at: input.capabilitiesCheckedAt ?? null,
    target_capabilities_expire_at: input.capabilitiesExpireAt ?? null,
    target_model_id: input.modelId,
    target_status: input.status,
  };
  return sendForModel(transport, 'update_model', model, signal);
}

export function disableModel(
  transport: CloudTransport,
  modelId: string,
  expectedRevision: number,
  idempotencyKey: string,
  signal?: AbortSignal,
) {
  const command = {
    command_idempotency_key: idempotencyKey,
    expected_revision: expectedRevision,
    target_model_id: modelId,
  };
  return sendForModel(transport, 'disable_model', command, signal);
}
