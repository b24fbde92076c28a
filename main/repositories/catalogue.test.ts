/*
 * Tests the catalogue repository and its model mapper with prepared replies instead of a backend.
 * The transport hands the replies out in the order given and keeps the calls, so a test can check
 * both what comes back and what was sent. Two complete rows serve as the valid base, and single
 * fields are replaced to show which deviations are refused.
 */
import { expect, test } from 'vitest';
import { uuid } from '../support/testing/uuid.ts';
import { CatalogRepository } from './catalogue.ts';
import { mapModel } from './mappers/catalogue.ts';
import { ORGANIZATION } from './testing/rows.ts';
import { TableTransport } from './testing/transports.ts';

const TIME = '2025-03-01T09:30:00+00:00';
const HASH = 'a'.repeat(64);
/**
 * Give one reply for each request the repository will make, in that order; a model list, for
 * example, needs its rows first and the providers second.
 */
const answering = (...replies: unknown[]) => {
  const transport = new TableTransport(...replies);
  return { transport, catalog: new CatalogRepository(transport) };
};

/**
 * The prices come as null, as text and as numbers on purpose, since the mapper has to bring all of
 * these forms to plain digits or null.
 */
const modelRow = {
  updated_at: TIME,
  cached_input_read_per_million_usd: null,
  cached_input_write_per_million_usd: '12.50',
  capability_overrides: { outputTokenLimit: 0, supportsTools: true },
  capabilities_checked_at: null,
  capabilities_expire_at: null,
  context_token_limit: 200_000,
  display_name: 'Taster',
  id: uuid(1),
  input_modalities: ['text'],
  input_per_million_usd: 0.0000005,
  organization_id: null,
  output_modalities: ['text'],
  output_per_million_usd: 5,
  pricing_revision: 2,
  pricing_source: 'catalog',
  pricing_version: '1',
  provider_id: uuid(2),
  revision: 1,
  status: 'active',
  upstream_model_id: 'taster-1',
};

test('a model has its whole price in plain digits, or none', () => {
  // JavaScript prints 0.0000005 as 5e-7, so a plain conversion to text would fail here. The text
  // 12.50 must keep its last zero, and an output limit of 0 reads as no limit known.
  expect(mapModel(modelRow)).toMatchObject({
    outputTokenLimit: null,
    supportsTools: true,
    pricing: { inputPerMillion: '0.0000005', outputPerMillion: '5', cachedInputWritePerMillion: '12.50' },
  });
  // A missing version takes away the whole price, whereas a revision of 0 is an invalid row and
  // throws.
  expect(mapModel({ ...modelRow, pricing_version: null }).pricing).toBeNull();
  expect(() => mapModel({ ...modelRow, pricing_revision: 0 })).toThrow(
    'pricing revision is missing or invalid',
  );
});

test('models of an unsupported provider are left out, and the list still goes on', async () => {
  // The only row belongs to a provider of a kind that is left out, yet it fills the page of one.
  // Callers must therefore go on by nextCursor and not stop at an empty page.
  const { catalog } = answering([modelRow], [{ id: uuid(2), provider_kind: 'google' }]);
  const page = await catalog.listModels(ORGANIZATION, null, { limit: 1 });
  expect(page.items).toEqual([]);
  expect(page.nextCursor).not.toBeNull();
});

const serverRow = (number: number) => ({
  active_definition_hash: null,
  active_manifest_hash: null,
  active_revision: null,
  active_source_definition: null,
  active_tool_manifest: null,
  archived_at: null,
  archived_by: null,
  created_at: TIME,
  display_name: 'Scales',
  draft_definition_hash: HASH,
  draft_manifest_hash: HASH,
  draft_revision: 1,
  draft_source_definition: {},
  draft_tool_manifest: {},
  execution_location: 'local',
  gateway_route_id: null,
  id: uuid(number),
  organization_id: ORGANIZATION,
  revision: 1,
  risk_metadata: {},
  server_key: 'scales',
  source_kind: 'api_connector',
  status: 'active',
  supported_authentication_strategies: ['none'],
  updated_at: TIME,
});

test("a page of the organization's connectors offers a next one only when there is one", async () => {
  const rows = [serverRow(1), serverRow(2), serverRow(3)];
  // Three rows for a limit of two leave one over, so a next page is offered; exactly two leave
  // none.
  const { catalog, transport } = answering(rows, rows.slice(0, 2));
  const list = () => catalog.listMcpServers(ORGANIZATION, { limit: 2, scope: 'custom' });
  expect(await list()).toMatchObject({ items: [{}, {}], nextPageCount: 1, nextCursor: expect.any(String) });
  expect(await list()).toMatchObject({ items: [{}, {}], nextPageCount: 0, nextCursor: null });
  // With a scope, twice the limit is requested, here four rows for a page of two, and "custom"
  // leaves out rows that belong to no organization.
  expect(transport.calls[0]?.input).toMatchObject({ limit: 4, organizationScope: { includeGlobal: false } });
});

test('only the draft that was checked is put into use', async () => {
  const reply = {
    serverId: uuid(1),
    draftRevision: 1,
    checkedDraftHash: HASH,
    checkedManifestHash: HASH,
    valid: true,
    diagnostics: [],
  };
  // The first reply answers the check, the second the activation.
  const { catalog, transport } = answering(reply, serverRow(1));
  const command = { serverId: uuid(1), expectedRevision: 1, idempotencyKey: uuid(9) };
  const check = await catalog.checkConnectorDraft(uuid(1));
  await catalog.activateConnectorDraft({ ...command, check });
  expect(transport.calls[1]?.input).toMatchObject({ checked_draft_hash: HASH, checked_draft_revision: 1 });
  // An invalid result, a check of another connector and a missing hash are each refused before a
  // request is made, so no further replies are prepared.
  for (const wrong of [{ valid: false }, { serverId: uuid(2) }, { manifestHash: null }]) {
    const activation = catalog.activateConnectorDraft({ ...command, check: { ...check, ...wrong } });
    await expect(activation).rejects.toMatchObject({ code: 'invalid_argument' });
  }
});

test('a connector that went elsewhere than asked is refused', async () => {
  const moved = { id: uuid(1), executionLocation: 'local', revision: 2, replayed: false };
  const relocate = (reply: object) =>
    answering(reply).catalog.setMcpServerExecutionLocation({
      serverId: uuid(1),
      expectedRevision: 1,
      idempotencyKey: uuid(9),
      location: 'local',
    });
  expect(await relocate(moved)).toEqual({ executionLocation: 'local', revision: 2 });
  // The wrong place, an unknown field and another connector's id all end in the same error, though
  // the second fails in the schema and the others in the comparison after it.
  for (const wrong of [{ executionLocation: 'gateway' }, { extra: 1 }, { id: uuid(2) }]) {
    await expect(relocate({ ...moved, ...wrong })).rejects.toThrow('returned invalid data');
  }
});
