import { randomUUID } from 'node:crypto';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { BackendControl } from '../../standins/backend/control/listener.ts';
import { startBackend, type Backend } from '../../standins/backend/main.ts';
import { ManagedDesktopHarnessCatalog } from '../governance/catalogue.ts';
import { openComputer } from '../skills/testing/computer.ts';
import { PLAIN_TASK, signedInDesktop, type TestDesktop } from './testing/desktop.ts';

const CONNECTOR = randomUUID();

let backend: Backend;
let folder: string;
let mara: TestDesktop;
let jonas: TestDesktop;
let catalogue: ManagedDesktopHarnessCatalog;
let connectors: () => object[];

const skillsOf = async (desktop: TestDesktop): Promise<any[]> => {
  const { items } = await desktop.cloud.library.listBranches(desktop.organizationId, 'skill', {
    after: null,
    limit: 100,
  });
  return [...items];
};

beforeAll(async () => {
  backend = await startBackend({ control: true });
  folder = await mkdtemp(path.join(tmpdir(), 'dependencies-'));
  const agentCatalogue = {
    loadSkillVersions: (...input: Parameters<typeof catalogue.loadSkillVersions>) =>
      catalogue.loadSkillVersions(...input),
    loadIntegrationCatalog: async () => connectors(),
  } as never;
  [mara, jonas] = await Promise.all([
    signedInDesktop(backend, folder, 'mara'),
    signedInDesktop(backend, folder, 'jonas', { agentCatalogue }),
  ]);
  const { installer } = await openComputer({
    supabaseUrl: backend.origin,
    publishableKey: backend.publishableKey,
    token: (await jonas.session.waitForAccessToken())!,
    scope: { accountId: idOf('jonas')!, organizationId: jonas.organizationId },
    folder,
  });
  await new BackendControl(backend.control!).change({
    change: 'publish_policy',
    organizationId: jonas.organizationId,
    grants: { mcpServerIds: [], mcpToolIds: [] },
  });
  catalogue = new ManagedDesktopHarnessCatalog({
    cloud: jonas.cloud,
    skills: installer,
    localConnectors: { onResolved: () => undefined },
  } as never);
});
afterAll(async () => {
  await Promise.all([mara.close(), jonas.close()]);
  await backend.close();
  await rm(folder, { recursive: true });
});

const idOf = (person: string) => backend.members.find(({ email }) => email.startsWith(person))?.id;
const execute = (desktop: TestDesktop, command: object) =>
  desktop.ask('tasks.execute', { command }, randomUUID());

/** Mara offers Jonas an agent task that needs this. */
async function offer(agentConfiguration: Record<string, any>) {
  const { id: taskId, revision } = (
    await execute(mara, { ...PLAIN_TASK, execution: 'agent', title: 'Write to Huila' })
  ).value;
  const update = {
    taskId,
    expectedRevision: revision,
    idempotencyKey: randomUUID(),
    patch: { agentConfiguration },
  };
  const configured = await mara.cloud.collaboration.updateTask(mara.organizationId, update);
  const offered = await execute(mara, {
    kind: 'reassign',
    taskId,
    expectedRevision: configured.revision,
    ownerId: idOf('jonas'),
  });
  const target = { kind: 'task', id: taskId };
  return {
    accept: (expectedRevision = offered.value.revision) =>
      execute(jonas, { kind: 'accept_share', taskId, expectedRevision }),
    ask: (command: object = { action: 'check' }) => jonas.ask('dependencies.execute', { target, ...command }),
  };
}

async function pinOfSkillBy(person: string) {
  const { id, revision, contentHash } = (await skillsOf(mara)).find(
    ({ ownerUserId, branchKind }) => branchKind === 'personal' && ownerUserId === idOf(person),
  );
  return {
    skill_references: [
      {
        library_branch_id: id,
        lineage_root_id: id,
        revision,
        content_hash: contentHash,
        storage_object_path: 'skill.zip',
      },
    ],
  };
}

test("accepting a task brings along its sender's skill", async () => {
  const task = await offer(await pinOfSkillBy('mara'));
  const row = { kind: 'skill', label: 'Supplier letters', status: 'install', tasks: ['Write to Huila'] };
  expect((await task.ask()).value).toMatchObject({ pending: true, ready: false, rows: [row] });
  expect(await task.accept(1)).toMatchObject({ issue: 'conflict' });
  expect(await task.ask({ action: 'install', expectedHash: '0'.repeat(64) })).toMatchObject({
    issue: 'conflict',
  });

  expect((await task.accept()).value).toMatchObject({
    owner: { id: idOf('jonas') },
    assignmentStatus: 'assigned',
  });
  expect((await task.ask()).value).toMatchObject({ pending: false, ready: true });
});

test("a task from its sender's Private project arrives in the recipient's, whose folder it can run in", async () => {
  const own = (await execute(jonas, { ...PLAIN_TASK, title: 'Mine' })).value;
  const received = (await (await offer({})).accept()).value;
  expect([received.projectId, own.projectId]).toEqual([own.projectId, expect.any(String)]);
});

test('a skill that was only lent to the sender is not passed on', async () => {
  const task = await offer(await pinOfSkillBy('henrik'));
  // The setup ran and accepted the task; only its check afterwards failed.
  expect(await task.accept()).toMatchObject({ issue: 'saved' });
  expect((await task.ask()).value.rows).toMatchObject([{ label: 'Skill', status: 'install' }]);
});

const connector = (status: string, ownerMode: string) => () => [
  { id: CONNECTOR, name: 'Mail', connection: { status, ownerMode } },
];

test.each<[string, () => object[]]>([
  ['ready', connector('connected', 'user_connection')],
  ['ready', connector('available', 'none')],
  ['connect', connector('available', 'user_connection')],
  ['policy', () => []],
  ['unavailable', () => JSON.parse('{')],
])('a task whose connector is "%s" is accepted only if it can run', async (status, catalogue) => {
  connectors = catalogue;
  const task = await offer({ connector_server_ids: [CONNECTOR] });
  expect((await task.accept()).ok).toBe(status === 'ready');
  expect((await task.ask()).value).toMatchObject({ pending: status !== 'ready', rows: [{ status }] });
});

test("a folder of the sender's computer is missing here", async () => {
  const task = await offer({
    workspace: { id: 'folder-1', label: 'Letters', owner_id: idOf('mara'), device_id: randomUUID() },
  });
  expect((await task.accept()).ok).toBe(false);
  expect((await task.ask()).value).toMatchObject({
    pending: true,
    rows: [{ label: 'Letters', status: 'missing' }],
  });
});
