/*
 * Checks that a computer signing in for the first time can still list an organization with
 * unusually many or large rows. The setup signs in once, copies rows it finds in that desktop's
 * cache into the backend in bulk, closes the desktop and signs in again with an empty folder. The
 * tests then only ask and compare, sharing the one backend and desktop, so the costly setup runs
 * once.
 */
import { randomUUID } from 'node:crypto';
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

const ids = (count: number) => Array.from({ length: count }, () => randomUUID());
const page = { cursor: null, limit: 50 };

/** Copies rows that the organization has, in numbers that no member would enter. */
async function grow(): Promise<void> {
  // The control connection exists only because the backend is started with control switched on.
  const control = new BackendControl(backend.control!);
  const { cache, scope } = desktop.localData.access!;
  const save = (collection: any, rows: readonly object[]) =>
    control.change({ change: 'save_rows', collection, rows: rows as Record<string, unknown>[] });
  // Templates for the copies come from the first 200 cached records of a collection, so the
  // desktop must have signed in before. The id is dropped for each copy to bring its own. If no
  // row fits, taking it apart throws and the setup fails at once.
  const rowOf = (collection: string, fits: (row: any) => boolean): any => {
    const { records } = cache.listRecords({ scope, collection, after: null, limit: 200 });
    const { id: _id, ...row } = records.map(({ payload }) => payload as any).find(fits);
    return row;
  };
  const organization = { organization_id: scope.organizationId };

  const project = rowOf('projects', ({ kind }) => kind === 'shared');
  // With the shared project they are copied from, there are at least 1,101 projects, so a list of
  // 1,000 leaves out more than 100, as the first case expects.
  const projects = ids(1_100);
  await save(
    'projects',
    projects.map((id) => ({ ...project, id, name: `Project ${id}` })),
  );
  const people = ids(600);
  // The member manages each new project, or the copies would not be theirs to list. The 600 others
  // join only the first.
  await save('project_members', [
    ...projects.map((id) => ({ ...organization, project_id: id, user_id: scope.accountId, role: 'manager' })),
    ...people.map((userId) => ({
      ...organization,
      project_id: projects[0],
      user_id: userId,
      role: 'viewer',
    })),
  ]);

  // Must be neither completed nor archived, because the case asks for active workflows and the
  // copy inherits these fields.
  const workflow = rowOf('workflows', (row) => row.completed_at === null && row.archived_at === null);
  const workflowId = randomUUID();
  await save('workflows', [{ ...workflow, id: workflowId, title: 'Everybody' }]);
  // The signed-in member and 600 others make the 601 that the second case expects.
  await save(
    'workflow_members',
    [scope.accountId, ...people].map((userId) => ({
      ...organization,
      workflow_id: workflowId,
      user_id: userId,
      role: userId === scope.accountId ? 'manager' : 'viewer',
    })),
  );

  const branch = rowOf(
    'library_branches',
    (row) => row.component_type === 'workflow_template' && row.owner_user_id === scope.accountId,
  );
  // The copy is the root of its own lineage instead of pointing into that of the row it came from.
  const branchId = randomUUID();
  await save('library_branches', [{ ...branch, id: branchId, lineage_root_id: branchId }]);
  const template = rowOf('workflow_templates', () => true);
  // One byte per letter gives 20,971,520 bytes, so the notes alone reach 20 MiB.
  const definition = { ...template.definition, notes: 'x'.repeat(20 * 1024 * 1024) };
  await save('workflow_templates', [
    { ...template, id: randomUUID(), library_branch_id: branchId, title: 'Long', definition },
  ]);
}

beforeAll(async () => {
  backend = await startBackend({ control: true });
  folder = await mkdtemp(path.join(tmpdir(), 'large-'));
  const first = await signedInDesktop(backend, folder, 'mara');
  // Assigned before growing, which reads the shared variable.
  desktop = first;
  await grow();
  // The second desktop gets a subfolder of its own, so nothing cached by the first can make a case
  // pass.
  await first.close();
  // A fresh computer.
  desktop = await signedInDesktop(backend, path.join(folder, 'new'), 'mara');
}, 120_000);
// The desktop goes first, then the backend it talks to, and last the folder that held its data.
afterAll(async () => {
  await desktop.close();
  await backend.close();
  await rm(folder, { recursive: true });
});

test.each<[string, string, object, (answer: any) => unknown, unknown]>([
  [
    'more projects than a list takes',
    'projects.list',
    {},
    ({ value, missing }) => [value.length, missing.cut > 100],
    [1_000, true],
  ],
  [
    'a workflow with 601 people',
    'workflows.list',
    { lifecycle: 'active', page },
    ({ value }) => value.items.find(({ title }: any) => title === 'Everybody')?.collaboratorCount,
    601,
  ],
  [
    'a template of 20 MiB',
    'library.list',
    { page },
    ({ value }) => value.items.some(({ title }: any) => title === 'Long'),
    true,
  ],
])('a fresh computer shows %s', async (_, operation, payload, seen, expected) => {
  // Checked before the value is picked out, so a refusal shows as itself and not as an error
  // inside the picking function.
  const answer = await desktop.ask(operation, payload);
  expect(answer).toMatchObject({ ok: true });
  expect(seen(answer)).toEqual(expected);
});
