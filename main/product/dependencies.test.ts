/*
 * Signs in two desktops, Mara's as the sender and Jonas's as the recipient, against one running
 * backend, and checks what Jonas needs before received work can run. Tasks, templates and
 * workflows are offered with skills, connectors or folders pinned to them; then the tests accept
 * or set them up and read the rows of the dependency check. The backend and Jonas's skills are
 * shared by all tests and carry over from one to the next, so a test that needs the skill to be
 * absent takes it back first.
 */
import { randomUUID } from 'node:crypto';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { BackendControl } from '../../standins/backend/control/listener.ts';
import { startBackend, type Backend } from '../../standins/backend/main.ts';
import { Desktop } from '../../standins/backend/testing/desktop.ts';
import { ManagedDesktopHarnessCatalog } from '../governance/catalogue.ts';
import { SUPPLIERS } from '../product-tools/testing/world.ts';
import { openComputer } from '../skills/testing/computer.ts';
import { PLAIN_TASK, signedInDesktop, type TestDesktop } from './testing/desktop.ts';

const CONNECTOR = randomUUID();

let backend: Backend;
let folder: string;
let mara: TestDesktop;
let jonas: TestDesktop;
/** Mara, speaking to the backend directly. */
let sender: Desktop;
let catalogue: ManagedDesktopHarnessCatalog;
/**
 * Set by each connector case and read only when a desktop asks for the list.
 */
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
  // Jonas's desktop wants this at sign-in, but the real catalogue needs Jonas's cloud. Forwarding
  // through the variable breaks that circle, as it is looked up only at the call.
  const agentCatalogue = {
    loadSkillVersions: (...input: Parameters<typeof catalogue.loadSkillVersions>) =>
      catalogue.loadSkillVersions(...input),
    // Being async, it turns a throw from `connectors` into a rejected promise, which the
    // "unavailable" case relies on.
    loadIntegrationCatalog: async () => connectors(),
  } as never;
  [mara, jonas] = await Promise.all([
    signedInDesktop(backend, folder, 'mara'),
    signedInDesktop(backend, folder, 'jonas', { agentCatalogue }),
  ]);
  sender = await Desktop.signedIn(backend, 'mara');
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
  // The desktops close before the backend they speak to, and the folder they were given goes last.
  await Promise.all([mara.close(), jonas.close()]);
  await backend.close();
  await rm(folder, { recursive: true });
});

const idOf = (person: string) => backend.members.find(({ email }) => email.startsWith(person))?.id;
/**
 * A new id on each call makes two calls two commands, not one command repeated.
 */
const execute = (desktop: TestDesktop, command: object) =>
  desktop.ask('tasks.execute', { command }, randomUUID());

/** Mara offers Jonas an agent task that needs this. */
async function offer(agentConfiguration: Record<string, any>) {
  // Creating, configuring and offering each build on the revision that the step before returned.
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
    taskId,
    // Defaults to the revision right after the offer. A test passes another one to provoke a
    // conflict, or after the task has changed hands.
    accept: (expectedRevision = offered.value.revision) =>
      execute(jonas, { kind: 'accept_share', taskId, expectedRevision }),
    ask: (command: object = { action: 'check' }) => jonas.ask('dependencies.execute', { target, ...command }),
  };
}

async function pinOfSkillBy(person: string) {
  // The search runs over what Mara can see, so for another person it finds a personal skill of
  // theirs that was lent to her.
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
  // The task was configured and offered since its creation, so revision 1 is out of date.
  expect(await task.accept(1)).toMatchObject({ issue: 'conflict' });
  // An install must name the hash that the check returned; any other is a conflict.
  expect(await task.ask({ action: 'install', expectedHash: '0'.repeat(64) })).toMatchObject({
    issue: 'conflict',
  });

  // No install is sent in between: accepting alone brings the skill, as the check below shows.
  expect((await task.accept()).value).toMatchObject({
    owner: { id: idOf('jonas') },
    assignmentStatus: 'assigned',
  });
  expect((await task.ask()).value).toMatchObject({ pending: false, ready: true });
});

test("a task from its sender's Private project arrives in the recipient's, whose folder it can run in", async () => {
  const own = (await execute(jonas, { ...PLAIN_TASK, title: 'Mine' })).value;
  const received = (await (await offer({})).accept()).value;
  // Comparing pairs also proves that the project id is a string, since two undefined ids would
  // otherwise count as equal.
  expect([received.projectId, own.projectId]).toEqual([own.projectId, expect.any(String)]);
});

test('a skill that was only lent to the sender is not passed on', async () => {
  const task = await offer(await pinOfSkillBy('henrik'));
  // The setup ran and accepted the task; only its check afterwards failed.
  expect(await task.accept()).toMatchObject({ issue: 'saved' });
  // The row bears the plain label "Skill" here, where Mara's own skill showed its name.
  expect((await task.ask()).value.rows).toMatchObject([{ label: 'Skill', status: 'install' }]);
});

/** Mara revokes every share of her skill that Jonas holds. */
async function takeSkillBack(): Promise<void> {
  const [pin] = (await pinOfSkillBy('mara')).skill_references;
  const shares = await sender.rows('library_shares', {
    select: 'id,revision',
    branch_id: `eq.${pin?.library_branch_id}`,
    recipient_user_id: `eq.${idOf('jonas')}`,
  });
  // Each share is revoked with its own revision. If Jonas holds none, nothing happens.
  for (const { id, revision } of shares)
    await sender.rpc('revoke_library_share', { target_share_id: id, expected_share_revision: revision });
}

/** Returns the rows before and after a setup. */
async function repair(kind: string, id: string) {
  const target = { kind, id };
  const { hash, rows } = (await jonas.ask('dependencies.execute', { target, action: 'check' })).value;
  // Passing the hash of the check ties the install to exactly the rows that are returned as
  // "before".
  const after = await jonas.ask('dependencies.execute', { target, action: 'install', expectedHash: hash });
  return [rows, after.value.rows];
}

/**
 * A function, not a constant, so that each order gets a new command key.
 */
const order = () => ({ command_key: randomUUID(), target_organization_id: mara.organizationId });

test("a shared template brings its owner's skill along, and again each time that it was lost", async () => {
  // An earlier test left the skill with Jonas, which would hide whether the template brings it.
  await takeSkillBack();
  const { library_branch_id: branchId } = await sender.rpc('create_task_template', {
    ...order(),
    template_title: 'Write to a grower',
    template_description: '',
    template_instructions: '',
    template_execution_type: 'agent',
    template_priority: 'low',
    template_guide_storage_reference: null,
    template_agent_configuration: await pinOfSkillBy('mara'),
  });
  const library = (desktop: TestDesktop, command: object) =>
    desktop.ask('library.execute', { command }, randomUUID());
  // The template was made directly at the backend, so Mara's desktop has to load it before she can
  // share it.
  await mara.refresh();
  const share = await library(mara, { kind: 'share', branchId, recipientUserId: idOf('jonas') });
  expect(await library(jonas, { kind: 'accept_share', shareId: share.value.id })).toMatchObject({ ok: true });
  // The first pass finds "ready", because the accepted share already brought the skill. Each pass
  // ends by taking it back, so the next two find "install" and must repair it.
  for (const status of ['ready', 'install', 'install']) {
    expect(await repair('library_branch', branchId)).toMatchObject([[{ status }], [{ status: 'ready' }]]);
    await takeSkillBack();
  }
});

test("a workflow's setup covers the member's own steps, with one row for what they share", async () => {
  const configuration = await pinOfSkillBy('mara');
  // Two steps belong to Jonas and one to Mara, all pinned to the same skill, so his setup should
  // name Ask and Thank but not Pay.
  const owners = { Ask: 'jonas', Thank: 'jonas', Pay: 'mara' };
  const tasks = Object.keys(owners).map((title) => ({
    node_id: randomUUID(),
    title,
    execution_type: 'agent',
    priority: 'low',
    agent_configuration: configuration,
    task_branch: null,
    input_connections: [],
    canvas_position: { x: 0, y: 0 },
  }));
  const template = await sender.rpc('create_workflow_template', {
    ...order(),
    template_title: 'Letters',
    template_description: '',
    template_definition: { schema_version: 1, settings: {}, tasks },
  });
  await jonas.refresh();
  const projects = (await jonas.ask('projects.list', {})).value;
  await sender.rpc('materialize_workflow_template_in_project', {
    ...order(),
    target_project_id: projects.find(({ name }: any) => name === SUPPLIERS).id,
    target_template_id: template.id,
    expected_template_revision: template.revision,
    expected_template_content_hash: template.content_hash,
    workflow_title: 'Letters to Huila',
    workflow_description: '',
    workflow_settings: {},
    node_assignments: Object.values(owners).map((owner, at) => ({
      node_id: tasks[at]?.node_id,
      owner_id: idOf(owner),
      reviewer_id: null,
    })),
  });
  const [step] = await sender.rows('tasks', { select: 'workflow_id', title: 'eq.Thank' });
  await takeSkillBack();
  const [before, after] = await repair('workflow', step.workflow_id);
  // Array lengths are compared too, so a second row for the shared skill would fail here.
  expect([before, after]).toMatchObject([[{ status: 'install' }], [{ status: 'ready' }]]);
  // Sorted, because the order of the steps within a row does not matter.
  expect(before[0].tasks.toSorted()).toEqual(['Ask', 'Thank']);
});

test('a setup that is sent again changes nothing, but a task that is offered again is accepted again', async () => {
  const task = await offer(await pinOfSkillBy('mara'));
  const { taskId } = task;
  const { hash: expectedHash } = (await task.ask()).value;
  const { organizationId, cloud } = jonas;
  const setup = { organizationId, kind: 'task', id: taskId, expectedHash, workspaceChoices: {} } as const;
  // Both sends use the same command key and the same input, which makes the second a repeat of the
  // first.
  const send = () => cloud.library.installReceivedDependencies({ ...setup, commandKey: expectedHash });
  const answer = await send();
  await takeSkillBack();
  // The repeat gets the first answer again, although the skill is gone by now. The next check
  // still says "install", so nothing was set up anew, while the task stays accepted.
  expect(await send()).toEqual(answer);
  expect((await task.ask()).value).toMatchObject({ pending: false, rows: [{ status: 'install' }] });

  const plain = await offer({});
  // Returns the new revision, which the next command on the task has to name.
  const handOver = async (from: TestDesktop, person: string, expectedRevision: number): Promise<number> =>
    (await execute(from, { kind: 'reassign', taskId: plain.taskId, expectedRevision, ownerId: idOf(person) }))
      .value.revision;
  const returned = await handOver(jonas, 'mara', (await plain.accept()).value.revision);
  const taken = await execute(mara, {
    kind: 'accept_share',
    taskId: plain.taskId,
    expectedRevision: returned,
  });
  // Jonas accepts the same task a second time, after it went back to Mara and was offered anew.
  // This must count as a new acceptance, not as a repeat of his first.
  const again = await plain.accept(await handOver(mara, 'jonas', taken.value.revision));
  expect(again.value).toMatchObject({ owner: { id: idOf('jonas') }, assignmentStatus: 'assigned' });
});

const connector = (status: string, ownerMode: string) => () => [
  { id: CONNECTOR, name: 'Mail', connection: { status, ownerMode } },
];

// An available connector is ready if nobody has to own a connection, but asks to connect if each
// user needs one. An empty list means that the policy does not offer it, and a list that throws on
// loading reads as unavailable.
test.each<[string, () => object[]]>([
  ['ready', connector('connected', 'user_connection')],
  ['ready', connector('available', 'none')],
  ['connect', connector('available', 'user_connection')],
  ['policy', () => []],
  ['unavailable', () => JSON.parse('{')],
])('a task whose connector is "%s" is accepted only if it can run', async (status, catalogue) => {
  // The parameter `catalogue` hides the module's variable of that name here. The list must be in
  // place before the task is accepted.
  connectors = catalogue;
  const task = await offer({ connector_server_ids: [CONNECTOR] });
  expect((await task.accept()).ok).toBe(status === 'ready');
  // A refused acceptance leaves the task pending, with the row that tells why.
  expect((await task.ask()).value).toMatchObject({ pending: status !== 'ready', rows: [{ status }] });
});

test("a folder of the sender's computer is missing here", async () => {
  // The random device id belongs to no desktop here, so the folder cannot be found and the task
  // cannot be accepted.
  const task = await offer({
    workspace: { id: 'folder-1', label: 'Letters', owner_id: idOf('mara'), device_id: randomUUID() },
  });
  expect((await task.accept()).ok).toBe(false);
  expect((await task.ask()).value).toMatchObject({
    pending: true,
    rows: [{ label: 'Letters', status: 'missing' }],
  });
});
