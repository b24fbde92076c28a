/*
 * Checks how the tools that connectors list are merged with the known ones, and how long a listing
 * is reused. The broken connector adds nothing, mail is not asked because its exposure is not
 * "all", and wiki gains search alone.
 */
import { expect, test } from 'vitest';
import type { GovernedMcp } from '../../governance/records.ts';
import { SCOPE } from '../testing/world.ts';
import { ConnectorToolNames, withAllToolsConnectors } from './all-tools.ts';

test('listed tools are added unless denied or known, always ask, and are listed again after five minutes', async () => {
  const { signal } = new AbortController();
  const seen = { now: 0, listings: 0 };
  const names = new ConnectorToolNames({
    now: () => seen.now,
    async list(_scope, { id }) {
      if (id === 'broken') throw new Error('No listing.');
      seen.listings += 1;
      return ['search', 'known', 'delete'];
    },
  });
  const toolPermissions = [{ name: 'delete', action: 'deny' }];
  const loaded = [
    ['wiki', 'all'],
    ['broken', 'all'],
    ['mail', 'listed'],
  ].map(
    ([id, toolExposure]) =>
      ({ type: 'remote', id, runtimeName: id, toolExposure, toolPermissions }) as GovernedMcp,
  );
  const known = { name: 'wiki_known', connectorId: 'wiki', toolName: 'known' };
  // One millisecond before the limit still reuses the listing and the limit itself does not, so
  // three rounds make two listings.
  for (const now of [0, 299_999, 300_000]) {
    seen.now = now;
    expect(
      await withAllToolsConnectors([known], loaded, (one) => names.list(SCOPE, one, signal), signal),
    ).toEqual([known, { name: 'wiki_search', connectorId: 'wiki', toolName: 'search', approval: 'ask' }]);
  }
  expect(seen.listings).toBe(2);
});
