/*
 * Validates a model route in two shapes, the full catalogue record and the shorter one for the
 * plugin. Both spread the same provider fields and end in `isSupportedProviderRoute`, so a
 * combination is judged alike in both. The plugin's shape holds the provider key as `providerId`,
 * so its refinement copies that value to `providerKey` first.
 */
import { z } from 'zod';
import { isSupportedProviderRoute, providerRouteFields } from '../../contracts/agents/provider-routes.ts';
import { UuidSchema } from '../../contracts/values/identifiers.ts';
import { OpenCodeIdentifierSchema, OwnerOrganizationSchema, text } from './fields.ts';

const UNSUPPORTED_ROUTE = 'Unsupported runtime provider route.';

/**
 * Null is accepted and zero is not. The catalogue record must state the field, while the plugin's
 * route may leave it out.
 */
const outputTokenLimit = z.int().positive().max(10_000_000).nullable();
/**
 * The maximum counts entries, not distinct kinds, so `text` given twice still parses.
 */
const modalities = z
  .array(z.enum(['audio', 'image', 'pdf', 'text', 'video']))
  .min(1)
  .max(5);

/** One permitted model, and how it is reached. */
export const GovernedModelRouteSchema = z
  .strictObject({
    organizationId: OwnerOrganizationSchema,
    id: UuidSchema,
    providerId: UuidSchema,
    providerKey: OpenCodeIdentifierSchema,
    ...providerRouteFields,
    upstreamModelId: text(256),
    displayName: text(160),
    enabled: z.boolean(),
    contextTokenLimit: z.int().positive().max(100_000_000),
    outputTokenLimit,
    inputModalities: modalities,
    outputModalities: modalities,
    supportsTools: z.boolean(),
  })
  .refine(isSupportedProviderRoute, UNSUPPORTED_ROUTE);
export type GovernedModelRoute = z.infer<typeof GovernedModelRouteSchema>;

/** What the plugin knows of a model. Its `providerId` is the engine's, so the catalogue's provider key. */
export const PluginRouteSchema = z
  .strictObject({
    providerId: OpenCodeIdentifierSchema,
    ...providerRouteFields,
    modelId: UuidSchema,
    outputTokenLimit: outputTokenLimit.exactOptional(),
    upstreamModelId: text(256),
  })
  .refine(
    (route) => isSupportedProviderRoute({ ...route, providerKey: route.providerId }),
    UNSUPPORTED_ROUTE,
  );
