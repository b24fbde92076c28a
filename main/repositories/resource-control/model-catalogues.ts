// The models and provider presets that an organization can choose from.
import { z } from 'zod';
import { UuidSchema } from '../../contracts/values/identifiers.ts';
import { absoluteUrl } from '../../contracts/values/text-forms.ts';
import { distinct, edgeOperation } from '../shared/edge-operations.ts';
import { backendKey, positiveRevision } from '../shared/row-schemas.ts';

/**
 * Bounds the models in a catalogue, the list of available ids and the modelCount of a preset
 * alike.
 */
const MAX_MODELS = 2000;

/** Where model catalogues come from, as the backend names its sources. */
const CATALOG_SOURCE = 'models_dev';
/**
 * Besides marking a catalogue's source, this forms one of the connection ids in
 * model-providers.ts, so changing the text changes that command too.
 */
export const GATEWAY_SOURCE = 'gateway';
/**
 * The only provider keys that a catalogue from the gateway source may carry.
 */
const GATEWAY_PROVIDER_KEYS: readonly string[] = ['gateway', 'gateway-plan'];

export const upstreamModelId = z.string().min(1).max(256);
const providerName = z.string().min(1).max(160);

/**
 * Zero is a valid price. An unknown one is expressed by null where the schema allows it: for the
 * cached prices, or for pricing as a whole.
 */
const price = z.number().min(0).max(1_000_000_000);
const modalities = distinct(z.enum(['audio', 'image', 'pdf', 'text', 'video']), 5, 1);
const warnings = z
  .array(z.enum(['ostrel_catalog_unavailable', 'gateway_catalog_unavailable', 'gateway_metadata_incomplete']))
  .max(2);

/**
 * A source name, a colon and a version label, such as "models_dev:v1.2". The part before the colon
 * is compared with the source by the schemas that use this.
 */
const catalogueVersion = z
  .string()
  .max(64)
  .regex(/^[a-z_]+:[\w.-]+$/);

/**
 * The version must begin with the catalogue's own source: source "openrouter" with version
 * "models_dev:v1" is refused. The second check adds rules for gateway catalogues alone.
 */
const modelsDevCatalogSchema = z
  .strictObject({
    models: z
      .array(
        z.strictObject({
          contextTokenLimit: positiveRevision,
          displayName: providerName,
          inputModalities: modalities,
          outputModalities: modalities,
          outputTokenLimit: positiveRevision.nullable(),
          pricing: z
            .strictObject({
              inputPerMillionUsd: price,
              outputPerMillionUsd: price,
              cachedInputReadPerMillionUsd: price.nullable(),
              cachedInputWritePerMillionUsd: price.nullable(),
            })
            .nullable(),
          supportsTools: z.boolean(),
          pricingSource: z.enum(['models_dev', 'provider']).exactOptional(),
          upstreamModelId,
        }),
      )
      .max(MAX_MODELS),
    providerKey: backendKey,
    providerName,
    source: z.enum([CATALOG_SOURCE, GATEWAY_SOURCE, 'openrouter']),
    version: catalogueVersion,
    availableModelIds: z.array(upstreamModelId).max(MAX_MODELS).exactOptional(),
    warnings: warnings.exactOptional(),
  })
  .refine(({ source, version }) => version.startsWith(`${source}:`))
  .refine(({ source, providerKey, models, availableModelIds }) => {
    // Other sources pass here, with or without availableModelIds.
    if (source !== GATEWAY_SOURCE) return true;
    // A Set built from undefined is empty rather than an error, but the explicit undefined test
    // below is still needed: with no models, every() is true and a missing list would slip
    // through. Available ids may outnumber the models. With [a, b] available, models [a] pass and
    // [a, c] fail.
    const available = new Set(availableModelIds);
    return (
      availableModelIds !== undefined &&
      GATEWAY_PROVIDER_KEYS.includes(providerKey) &&
      models.every((model) => available.has(model.upstreamModelId))
    );
  });

/**
 * The methods that runtime setup accepts. methodId below extends these options with
 * managed_api_key, so a method added here also becomes valid in catalogues and presets.
 */
export const runtimeMethodId = z.enum(['local_endpoint', 'opencode_oauth_headless', 'plan_cli']);
const methodId = z.enum(['managed_api_key', ...runtimeMethodId.options]);
export const authenticationMode = z.enum(['api_key', 'local', 'oauth', 'subscription']);
const providerKind = z.enum(['anthropic', 'custom', 'google', 'openai']);
const promptKey = z.string().regex(/^[a-z][A-Za-z0-9]{0,63}$/);
/**
 * The limit of eight entries equals the number of prompts a preset method may have. Values cannot
 * be empty, so an unanswered prompt has to be left out.
 */
export const promptValues = z
  .record(promptKey, z.string().min(1).max(2048))
  .refine((values) => Object.keys(values).length <= 8);

/**
 * Spread into both preset replies, which ties them to one source. The version must start with
 * "models_dev:" on top of its general form.
 */
const presetSource = {
  source: z.literal(CATALOG_SOURCE),
  version: catalogueVersion.startsWith(`${CATALOG_SOURCE}:`),
};

/**
 * Each provider offers one to four methods, and methodId has four options. A method lists the
 * prompts whose keys follow the same pattern as the keys of promptValues.
 */
const modelsDevProviderPresetCatalogSchema = z.strictObject({
  ...presetSource,
  warnings,
  providers: z
    .array(
      z.strictObject({
        methods: z
          .array(
            z.strictObject({
              authenticationMode,
              credentialRequired: z.boolean(),
              description: z.string().min(1).max(320),
              id: methodId,
              label: providerName,
              prompts: z
                .array(
                  z.strictObject({
                    inputType: z.enum(['hostname', 'https_url', 'text']),
                    key: promptKey,
                    label: providerName,
                    placeholder: z.string().max(256),
                  }),
                )
                .max(8),
              runtimeMethodIndex: z.int().min(0).max(16).nullable(),
            }),
          )
          .min(1)
          .max(4),
        modelCount: z.int().min(0).max(MAX_MODELS),
        providerKey: backendKey,
        providerKind,
        providerName,
      }),
    )
    .max(512),
});

/**
 * The result of applying prompt values to one method of one provider. baseUrl may be null, so
 * callers must handle a preset without an address.
 */
const resolvedModelsDevProviderPresetSchema = z.strictObject({
  ...presetSource,
  authenticationMode,
  baseUrl: absoluteUrl(2048).nullable(),
  displayName: providerName,
  methodId,
  providerKey: backendKey,
  providerKind,
});

const organization = { organizationId: UuidSchema };

export const loadModelsDevCatalog = edgeOperation({
  name: 'loadModelsDevCatalog',
  command: z.strictObject({ ...organization, providerKey: backendKey, methodId: methodId.exactOptional() }),
  reply: modelsDevCatalogSchema,
  // The reply holds neither the organization nor the method, which leaves the provider key as the
  // one value to compare.
  answers: (reply, command) => reply.providerKey === command.providerKey,
});

/**
 * Has no answers predicate, since the reply repeats nothing from the command that could be
 * compared.
 */
export const loadModelsDevProviderPresets = edgeOperation({
  name: 'loadModelsDevProviderPresets',
  command: z.strictObject(organization),
  reply: modelsDevProviderPresetCatalogSchema,
});

export const resolveModelsDevProviderPreset = edgeOperation({
  name: 'resolveModelsDevProviderPreset',
  command: z.strictObject({ ...organization, methodId, promptValues, providerKey: backendKey }),
  reply: resolvedModelsDevProviderPresetSchema,
  // Both parts are needed, because one provider can offer several methods that resolve
  // differently.
  answers: (reply, command) =>
    reply.providerKey === command.providerKey && reply.methodId === command.methodId,
});
