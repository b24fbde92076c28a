import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { BackendControl } from '../../standins/backend/control/listener.ts';
import { startBackend, type Backend } from '../../standins/backend/main.ts';
import { signedInDesktop, type TestDesktop } from './testing/desktop.ts';

let backend: Backend;
let folder: string;
let desktop: TestDesktop;

beforeAll(async () => {
  backend = await startBackend({ control: true });
  folder = await mkdtemp(path.join(tmpdir(), 'unreadable-'));
  desktop = await signedInDesktop(backend, folder, 'mara');
});
afterAll(async () => {
  await desktop.close();
  await backend.close();
  await rm(folder, { recursive: true });
});

/** From now on the cloud answers this call in a form that no version of the desktop knows yet. */
function spoil(call: string, change: (reply: any) => void): void {
  // The global fetch is called here, not the one being replaced, so a later call of this function
  // takes the place of the earlier change instead of adding to it. The change edits the parsed
  // reply in place.
  desktop.network.fetch = async (url, init) => {
    const response = await fetch(url, init);
    if (!url.endsWith(call) || !response.ok) return response;
    const reply: unknown = await response.json();
    change(reply);
    return Response.json(reply);
  };
}

const page = { cursor: null, limit: 50 };
const filters = { workflowSearch: '', priority: null, taskStatus: null, due: { kind: 'any' } };
const ownWork = { query: { status: 'assigned', search: '', cursor: null, limit: 50, filters } };

test.each([
  ['tasks', 'tasks.list', ownWork, { input_connections: 7 }],
  ['workflows', 'workflows.list', { lifecycle: 'active', page }, { title: 7 }],
  ['projects', 'projects.list', {}, { kind: 'public' }],
  ['library_branches', 'library.list', { page }, { lineage_root_id: 7 }],
  ['tasks', 'tasks.list', ownWork, { ['\0']: 'no name for a field' }],
])(
  'a list of %s lacks only the one that cannot be read, and says so',
  async (collection, operation, payload, odd) => {
    // Some operations answer with a page that has items and others with the list itself, so both
    // forms are reduced to ids and a count of unreadable entries.
    const list = async () => {
      const { ok, value, missing } = await desktop.ask(operation, payload);
      expect(ok).toBe(true);
      return {
        ids: (value.items ?? value).map(({ id }: any) => id),
        missing: missing?.unreadable.length ?? 0,
      };
    };
    const before = await list();
    const odds = before.ids.at(-1);
    // Feed entries without a record are passed over. The others keep their form unless they carry
    // the chosen id.
    spoil('read_cache_feed_page_v1', ({ entries }) => {
      for (const { record } of entries) if (record?.id === odds) Object.assign(record.payload, odd);
    });
    const control = new BackendControl(backend.control!);
    await control.change({ change: 'raise_revision', collection: collection as 'tasks', id: odds });
    expect(await desktop.refresh()).toMatchObject({ phase: 'fresh' });
    const after = await list();
    // Sorted on both sides, because the check is about which ids remain and not about their order.
    expect(after.ids.toSorted()).toEqual(before.ids.slice(0, -1).toSorted());
    // The field named by a null character is the exception: its record leaves the list too, but
    // the count of unreadable entries stays as it was.
    expect(after.missing).toBe('\0' in odd ? before.missing : before.missing + 1);
  },
);

// The readers are functions because this table is built before beforeAll has set the desktop.
test.each<[string, (reply: any) => object, object, () => Promise<readonly object[]>]>([
  [
    'list_template_automations_v3_page',
    ([first]) => first,
    { timeZone: 'Mars/Olympus' },
    () => desktop.cloud.collaboration.listTaskRecurrences(desktop.organizationId),
  ],
  [
    'load_governed_runtime_catalog_with_access_v9',
    ({ mcpServers: [first] }) => first,
    { faviconBaseUrl: 'favicon.ico' },
    async () => (await desktop.cloud.managedPolicy.loadRuntimeCatalog(desktop.organizationId))!.mcpServers,
  ],
])('the reply of %s lacks only its odd entry', async (call, entryOf, odd, read) => {
  const before = await read();
  spoil(call, (reply) => Object.assign(entryOf(reply), odd));
  // With a single entry the expected rest would be empty, and a reader that dropped everything
  // would pass.
  expect(before.length).toBeGreaterThan(1);
  expect(await read()).toEqual(before.slice(1));
});
