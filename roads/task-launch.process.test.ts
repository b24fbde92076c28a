/*
 * Runs a windowless application for Tomas against a local backend and checks whether his tasks
 * start, in which folder they write, and how a refusal is recorded. Mara makes or reassigns tasks
 * straight at the backend, while Tomas accepts or launches them through the application. The tests
 * then poll the task rows by title until the awaited state appears, and read the files that the
 * agent wrote. They share one backend and one Tomas, so titles and folder names must differ
 * between them.
 */
import { randomUUID } from 'node:crypto';
import { mkdir, mkdtemp, readFile, realpath } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import process from 'node:process';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { BackendControl } from '../standins/backend/control/listener.ts';
import { startBackend, type Backend } from '../standins/backend/main.ts';
import { runtimeSettings } from '../standins/backend/settings.ts';
import { Desktop as BareDesktop } from '../standins/backend/testing/desktop.ts';
import { buildDevelopment } from '../tooling/build.ts';
import { PLAIN_TASK } from '../main/product/testing/desktop.ts';
import { removeSealedTree } from '../main/support/remove-tree.ts';
import { startWindowless, type Windowless } from './testing/windowless.ts';

// Where and whether Tomas's tasks start, on the real application and engine. Mara has no runtime here.

const PATIENCE = { timeout: 60_000, interval: 200 };
const SLOW = { timeout: 120_000 };

let backend: Backend;
let folder: string;
let mara: BareDesktop;
let tomas: Windowless;
/**
 * Tomas's own view of the backend, beside his application. Task rows are read through it unless
 * Mara's is passed.
 */
let atBackend: BareDesktop;

const memberOf = (person: string) => backend.members.find(({ email }) => email.startsWith(`${person}@`))!;

beforeAll(async () => {
  await buildDevelopment();
  backend = await startBackend({ control: true, dueWork: true });
  folder = await realpath(await mkdtemp(path.join(tmpdir(), 'agent-tasks-')));
  mara = await BareDesktop.signedIn(backend, 'mara');
  atBackend = await BareDesktop.signedIn(backend, 'tomas');
  const member = { email: memberOf('tomas').email, password: backend.password ?? '' };
  tomas = await startWindowless({ folder, environment: runtimeSettings(backend), ...member });
  await tomas.ask('system.refreshProductData', {});
});
afterAll(async () => {
  // Tomas is undefined when the setup failed before his start. His application stops before the
  // backend that it talks to, and his folder is removed last.
  await tomas?.stop();
  await backend.close();
  await removeSealedTree(folder);
});

/**
 * Finds a task by its exact title and takes the first row, so a title used twice could answer for
 * the wrong task. It gives undefined when no row comes back for that member.
 */
const task = async (title: string, member = atBackend) =>
  (await member.rows('tasks', { select: 'id,revision,status,execution_error', title: `eq.${title}` }))[0];
/**
 * The revision is read anew for every command, because the command names the one it expects and
 * earlier steps may have moved it on.
 */
const versionOf = async (title: string, member?: BareDesktop) => {
  const { id: taskId, revision: expectedRevision } = await task(title, member);
  return { taskId, expectedRevision };
};
const reaches = (title: string, state: object, member?: BareDesktop) =>
  expect.poll(() => task(title, member), PATIENCE).toMatchObject(state);
const privateFile = (name: string) =>
  path.join(tomas.homePath, 'Ostrel', 'Northfold Coffee', 'Private', name);
const launch = async (title: string) => tomas.ask('tasks.launchAgent', await versionOf(title), randomUUID());
const accept = async (title: string) => {
  const command = { kind: 'accept_share', ...(await versionOf(title)) };
  return tomas.ask('tasks.execute', { command }, randomUUID());
};

async function offer(title: string): Promise<void> {
  const { id, revision } = await task(title, mara);
  await mara.rpc('reassign_task_command', {
    command_key: randomUUID(),
    expected_revision: revision,
    new_owner_id: memberOf('tomas').id,
    target_task_id: id,
  });
}

async function pickedFolder(name: string): Promise<string> {
  const directory = path.join(tomas.homePath, name);
  // Without the recursive option this fails on an existing folder, so each name serves once.
  await mkdir(directory);
  const { organizationId } = memberOf('tomas');
  return tomas.application.files.resources.registerWorkspace({ organizationId, directory, deferSave: true });
}

test('offered steps of a colleague’s Private workflow run here, each in its turn', SLOW, async () => {
  const [first, second] = ['Collect the news: October', 'Write the letter: October'];
  // The later step is offered and accepted first, which leaves it blocked until the news is
  // collected. A single wake then serves both: the letter must start without another call once the
  // first step completes.
  await offer(second);
  expect(await accept(second)).toMatchObject({ value: { status: 'blocked' } });
  await offer(first);
  expect(await accept(first)).toMatchObject({ ok: true });
  tomas.agents.tasks.executor.wake();
  await reaches(first, { status: 'completed' }, mara);
  await reaches(second, { status: 'needs_review' }, mara);
  expect(await readFile(privateFile('newsletter.txt'), 'utf8')).toContain('autumn blend');
  // The window lists a step only for a member of its workflow.
  const { taskId } = await versionOf(second);
  await expect
    .poll(() => tomas.ask('tasks.load', { taskId }), PATIENCE)
    .toMatchObject({ value: { workflowTitle: 'October' } });
});

test.each(['Elsewhere', null])(
  'a task whose folder was never shared is accepted with a fallback (%s), and runs there',
  SLOW,
  async (name) => {
    // For null the title ends in "null", which still keeps the two cases apart.
    const title = `Score the cups in ${name}`;
    await mara.newTask(title, { execution: 'agent', instructions: 'write scores.txt: 86' });
    // The device id is random, so it matches no computer in this test. Accepting fails until Tomas
    // names a fallback.
    const workspace = {
      id: 'folder-1',
      label: 'Cups',
      owner_id: memberOf('mara').id,
      device_id: randomUUID(),
    };
    await mara.updateTask((await task(title, mara)).id, { agent_configuration: { workspace } });
    await offer(title);
    expect(await accept(title)).toMatchObject({ ok: false });

    // A null name stays null here and picks no folder, so the file lands in the Private folder.
    // "Elsewhere" becomes the handle of a newly registered folder.
    const workspaceId = name && (await pickedFolder(name));
    await tomas.ask('sharedWorkspaces.execute', {
      kind: 'fallback',
      ...(await versionOf(title)),
      workspaceId,
    });
    expect(await accept(title)).toMatchObject({ value: { assignmentStatus: 'assigned' } });
    tomas.agents.tasks.executor.wake();
    await reaches(title, { status: 'completed' });
    const file = name ? path.join(tomas.homePath, name, 'scores.txt') : privateFile('scores.txt');
    expect(await readFile(file, 'utf8')).toBe('86\n');
  },
);

test.runIf(process.env['OSTREL_TRIALS'] === 'full')(
  'trial: the 2,000th task of a shared project starts',
  { timeout: 1_200_000 },
  async () => {
    const { application, agents } = tomas;
    const project = { name: 'Harvest', workspaceHandleId: await pickedFolder('Harvest') };
    const made = await application.product.createFolderProject(project as never);
    // A refused project fails the test at once, with the refusal's own message.
    const projectId = made.ok ? made.value?.id : expect.unreachable(made.message);
    const { organizationId } = memberOf('tomas');
    const create = (count: number) => {
      const work = { execution: 'agent', instructions: `write ${count}.txt: counted` };
      const command = { ...PLAIN_TASK, ...work, title: `Count ${count}`, projectId };
      return tomas.command('tasks.execute', { command });
    };
    // Makes tasks 1 to 1,999 one after another without launching them, and checks that each
    // resolves to the project's folder. Only the 2,000th is launched, with the others already in
    // the project.
    for (let count = 1; count < 2_000; count += 1) {
      const saved = await application.cloud.cloud.collaboration.loadTask(
        organizationId,
        (await create(count)).id,
      );
      // What each launch asks, and what records the task's choice.
      expect(await agents.projects.resolveTaskWorkspace(saved!)).toMatchObject({ label: 'Harvest' });
    }
    await create(2_000);
    expect(await launch('Count 2000')).toMatchObject({ ok: true });
    await reaches('Count 2000', { status: 'completed' });
    expect(await readFile(path.join(tomas.homePath, 'Harvest', '2000.txt'), 'utf8')).toBe('counted\n');
  },
);

test('a task that the usage limit refuses says so', SLOW, async () => {
  const { id: userId, organizationId } = memberOf('tomas');
  const allow = (allowanceUsd: string | null) =>
    new BackendControl(backend.control!).change({
      change: 'set_allowance',
      organizationId,
      userId,
      allowanceUsd,
    });
  await allow('0');
  // The limit is lifted again even when the test fails.
  onTestFinished(() => allow(null));
  // The first may start on an allowance that was read earlier, and is stopped at its first model call.
  for (const title of ['Over the limit', 'Still over the limit']) {
    await atBackend.newTask(title, { execution: 'agent', instructions: 'write late.txt: no' });
    // The answer to the launch is not checked, since the first task may be let in and fail only
    // later. Both must end with the same stored error.
    await launch(title);
    await reaches(title, { status: 'error', execution_error: 'quota_exceeded' });
  }
});
