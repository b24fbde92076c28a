/*
 * Turns backend rows for model providers, models, MCP servers and integration connections into
 * typed records. The mappers are rowMapper tables that pair a field with the reader for its
 * column. Where a field needs more than its own column, wholeRow hands the reader the entire row,
 * and column names a source column that differs from the field's name. The exported types are
 * derived from the mappers, so changing a reader changes the record type with it.
 */
import { named } from '../../contracts/values/field-kit.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import { column, rowMapper, wholeRow } from '../shared/row-mapper.ts';
import {
  asJsonObject,
  asNumberOrNull,
  asOptionalHash,
  asOptionalJsonObject,
  asOptionalTimestamp,
  asRevision,
  asText,
  asTextList,
  asTextOrNull,
  asTimestamp,
  optionalBoolean,
  optionalDecimal,
  optionalPositiveInteger,
  requiredPositiveInteger,
  requiredValue,
} from '../shared/row-values.ts';

export type ModelProvider = ReturnType<typeof mapProvider>;
export const mapProvider = rowMapper({
  authenticationMode: asText,
  baseUrl: asTextOrNull,
  createdAt: asTimestamp,
  displayName: asText,
  id: asText,
  organizationId: asTextOrNull,
  providerKey: asText,
  providerKind: asText,
  revision: asRevision,
  status: asText,
  trustedReportedCostCeilingUsd: optionalDecimal,
  updatedAt: asTimestamp,
  validationCheckedAt: asOptionalTimestamp,
  validationStatus: asTextOrNull,
});

/**
 * Both outputTokenLimit and supportsTools come from inside this one JSON column, so reading either
 * depends on the column being a JSON object.
 */
const overrides = (row: PlainRecord) =>
  asJsonObject(row['capability_overrides'], 'Model capability overrides');

/** A model has a price only when the backend knows all of it. */
function modelPricing(row: PlainRecord) {
  const { pricing_source: source, pricing_version: version } = row;
  const { input_per_million_usd: input, output_per_million_usd: output } = row;
  // Null in one of these four means no price at all, while zero is a price like others. An absent
  // column is undefined, not null, and goes on to the readers below. The two cached prices are not
  // part of the test, so a model can have a price while those are null.
  if ([input, output, source, version].includes(null)) return null;
  return {
    cachedInputReadPerMillion: optionalDecimal(row['cached_input_read_per_million_usd']),
    cachedInputWritePerMillion: optionalDecimal(row['cached_input_write_per_million_usd']),
    currency: 'USD',
    inputPerMillion: asText(optionalDecimal(input), 'input_per_million_usd'),
    outputPerMillion: asText(optionalDecimal(output), 'output_per_million_usd'),
    revision: requiredPositiveInteger(
      row['pricing_revision'],
      'Model pricing revision is missing or invalid.',
    ),
    source: asText(requiredValue(source, 'Model pricing source is missing.'), 'pricing_source'),
    version: asText(requiredValue(version, 'Model pricing version is missing.'), 'pricing_version'),
  } as const;
}

export type Model = ReturnType<typeof mapModel>;
export const mapModel = rowMapper({
  capabilitiesCheckedAt: asOptionalTimestamp,
  capabilitiesExpireAt: asOptionalTimestamp,
  contextTokenLimit: asNumberOrNull,
  displayName: asText,
  id: asText,
  inputModalities: asTextList,
  organizationId: asTextOrNull,
  outputModalities: asTextList,
  outputTokenLimit: wholeRow((row) => optionalPositiveInteger(overrides(row)['outputTokenLimit'])),
  pricing: wholeRow(modelPricing),
  providerId: asText,
  revision: asRevision,
  status: asText,
  supportsTools: wholeRow((row) => optionalBoolean(overrides(row)['supportsTools'])),
  upstreamModelId: asText,
});

export type McpServer = ReturnType<typeof mapMcpServer>;
/**
 * The active and the draft columns are read independently and may be null. Nothing here demands
 * that a revision, its hashes and its definition come together, so a caller has to check the parts
 * it uses.
 */
export const mapMcpServer = rowMapper({
  activeDefinitionHash: asOptionalHash,
  activeManifestHash: asOptionalHash,
  activeRevision: asNumberOrNull,
  activeSourceDefinition: named('MCP active source definition', asOptionalJsonObject),
  activeToolManifest: named('MCP active tool manifest', asOptionalJsonObject),
  archivedAt: asOptionalTimestamp,
  archivedBy: asTextOrNull,
  createdAt: asTimestamp,
  displayName: asText,
  draftDefinitionHash: asOptionalHash,
  draftManifestHash: asOptionalHash,
  draftRevision: asNumberOrNull,
  draftSourceDefinition: named('MCP draft source definition', asOptionalJsonObject),
  draftToolManifest: named('MCP draft tool manifest', asOptionalJsonObject),
  /** "local" for a connector that runs on the members' computers. */
  executionLocation: asText,
  gatewayRouteId: asTextOrNull,
  id: asText,
  organizationId: asTextOrNull,
  revision: asRevision,
  riskMetadata: named('MCP risk metadata', asJsonObject),
  serverKey: asText,
  sourceKind: asText,
  status: asText,
  supportedAuthenticationStrategies: asTextList,
  updatedAt: asTimestamp,
});

export type IntegrationConnection = ReturnType<typeof mapIntegrationConnection>;
/**
 * The owner mode is derived from owner_user_id: null gives shared_connection, and a user id gives
 * user_connection. The server's id comes from mcp_server_id, hence the explicit column name.
 */
export const mapIntegrationConnection = rowMapper({
  authenticationStrategy: asText,
  externalAccountLabel: asTextOrNull,
  id: asText,
  organizationId: asText,
  ownerMode: column('owner_user_id', (owner): 'shared_connection' | 'user_connection' =>
    owner === null ? 'shared_connection' : 'user_connection',
  ),
  ownerOrganizationId: asTextOrNull,
  ownerUserId: asTextOrNull,
  revision: asRevision,
  scopes: asTextList,
  serverId: column('mcp_server_id', asText),
  status: asText,
});
