/*
 * Runs task, Library and project commands against a started backend from two signed-in desktops,
 * dropping the first successful answer of each. The helper `repeated` swaps a desktop's fetch,
 * expects an offline issue, puts fetch back and sends the command again under the same id. The ids
 * and revisions in the second answer feed the commands that follow, so steps within a test depend
 * on their order. The tests share one backend and both desktops.
 */
import { randomUUID } from 'node:crypto';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startBackend, type Backend } from '../../standins/backend/main.ts';
import { PLAIN_TASK, signedInDesktop, type TestDesktop } from './testing/desktop.ts';

// The backend carries a command out, but its answer gets lost. The member is told that nobody answered, and the window
// sends the same command again: then it must turn out to be done.

let backend: Backend;
let folder: string;
let mara: TestDesktop;
let jonas: TestDesktop;
beforeAll(async () => {
  backend = await startBackend();
  folder = await mkdtemp(path.join(tmpdir(), 'lost-answers-'));
  [mara, jonas] = await Promise.all([
    signedInDesktop(backend, folder, 'mara'),
    signedInDesktop(backend, folder, 'jonas'),
  ]);
});
afterAll(async () => {
  // The desktops were given the backend and the folder, so they close before either goes away.
  await Promise.all([mara.close(), jonas.close()]);
  await backend.close();
  await rm(folder, { recursive: true });
});

/** Loses the first answer of a procedure, and answers what the repeated command does. */
async function repeated(desktop: TestDesktop, procedure: string, operation: string, payload: object) {
  // Both sends carry this one id, which marks the second as a repeat instead of a new command.
  const commandId = randomUUID();
  const online = desktop.network.fetch;
  desktop.network.fetch = async (...request) => {
    // The real request completes first, so the backend has already acted when the answer is
    // dropped.
    const answer = await online(...request);
    // Other procedures and failed answers pass through, so a refused command shows its own issue
    // and fails the offline expectation below.
    if (!String(request[0]).endsWith(`/rpc/${procedure}`) || !answer.ok) return answer;
    // fetch rejects with a TypeError when the network fails, so this looks like a broken
    // connection.
    throw new TypeError('fetch failed');
  };
  const first = await desktop.ask(operation, payload, commandId);
  desktop.network.fetch = online;
  // This also catches a wrong procedure name: with no matching request nothing is lost, and the
  // first answer would succeed.
  expect(first, procedure).toMatchObject({ issue: 'offline' });
  const second = await desktop.ask(operation, payload, commandId);
  expect(second, procedure).toMatchObject({ ok: true });
  return second.value;
}

const task = (desktop: TestDesktop, procedure: string, command: object) =>
  repeated(desktop, procedure, 'tasks.execute', { command });
const library = (desktop: TestDesktop, procedure: string, command: object) =>
  repeated(desktop, procedure, 'library.execute', { command });
const idOf = (person: string) => backend.members.find(({ email }) => email.startsWith(person))?.id;

test('every step in the life of a task', async () => {
  const setStatus = 'set_task_execution_status_command';
  let { id: taskId, revision } = await task(mara, 'save_task_definition_v2', {
    ...PLAIN_TASK,
    title: 'Sweep',
  });
  // Each step needs the state the one before left, such as completing before reopening. The first
  // entry names the procedure whose answer is lost, the second the command.
  const steps: readonly (readonly [string, object])[] = [
    ['save_task_definition_v2', { kind: 'edit', title: 'Sweep the hall' }],
    [setStatus, { kind: 'start' }],
    [setStatus, { kind: 'complete' }],
    ['reopen_task_command_result', { kind: 'reopen', mode: 'direct', acknowledgedAffectedTaskIds: [] }],
    [setStatus, { kind: 'cancel' }],
    ['set_task_archived', { kind: 'archive' }],
    ['set_task_archived', { kind: 'restore' }],
  ];
  for (const [procedure, step] of steps) {
    // Every step expects the revision that the previous one returned, so it is carried along here.
    ({ revision } = await task(mara, procedure, { ...step, taskId, expectedRevision: revision }));
  }
  await task(mara, 'finalize_task_comment', {
    kind: 'add_comment',
    taskId,
    body: 'Done.',
    attachmentHandleIds: [],
  });

  const other = await task(mara, 'save_task_definition_v2', { ...PLAIN_TASK, title: 'Call the roaster' });
  const offer = {
    kind: 'reassign',
    taskId: other.id,
    expectedRevision: other.revision,
    ownerId: idOf('jonas'),
  };
  // Reassigning returns a new revision, and Jonas must accept against that one, not the one in the
  // offer.
  const { revision: expectedRevision } = await task(mara, 'reassign_task_command', offer);
  await task(jonas, 'install_received_dependencies', {
    kind: 'accept_share',
    taskId: other.id,
    expectedRevision,
  });
});

test('everything that happens to a Library item', async () => {
  const create = { kind: 'create', componentType: 'task_template', title: 'Clean the grinder' };
  const { id: branchId } = await library(mara, 'create_task_template', create);
  const draft = (await mara.ask('library.taskTemplate.load', { branchId })).value;
  // Saving takes a draft instead of a command, so this bypasses the `library` helper.
  await repeated(mara, 'update_task_template', 'library.taskTemplate.save', {
    draft: { ...draft, title: 'Clean both grinders' },
  });
  const share = { kind: 'share', branchId, recipientUserId: idOf('jonas') };
  // The payloads are equal, but each call draws its own command id, giving two shares: one to
  // accept, one to revoke.
  const [first, second] = [
    await library(mara, 'share_library_branch', share),
    await library(mara, 'share_library_branch', share),
  ];
  await library(jonas, 'respond_to_library_share', { kind: 'accept_share', shareId: first.id });
  await library(mara, 'revoke_library_share', {
    kind: 'revoke_share',
    shareId: second.id,
    expectedRevision: second.revision,
  });
  const fork = await library(mara, 'fork_library_branch', { kind: 'fork', branchId });
  await library(mara, 'set_library_branch_archived', {
    kind: 'delete',
    branchId: fork.id,
    expectedRevision: fork.revision,
  });
});

test('changes of a project, up to leaving it', async () => {
  const projects = (await mara.ask('projects.list', {})).value;
  const project = projects.find(({ kind, role }: any) => kind === 'shared' && role === 'manager');
  const { id: projectId, name, icon, memoryEnabled, brief } = project;
  const change = (desktop: TestDesktop, procedure: string, command: object) =>
    repeated(desktop, procedure, 'projects.execute', { command: { ...command, projectId } });
  const update = { kind: 'update', name: `${name}!`, icon, memoryEnabled, brief };
  const updated = await change(mara, 'update_project_command', {
    ...update,
    expectedRevision: project.revision,
  });
  const lead = { kind: 'set_member', userId: idOf('jonas'), role: 'manager', handover: null };
  // Jonas leaves with the revision returned here, not the one from the update.
  const { revision: expectedRevision } = await change(mara, 'set_project_member_command', {
    ...lead,
    expectedRevision: updated.revision,
  });
  // The membership was changed on Mara's desktop, so Jonas's fetches it before he leaves.
  await jonas.refresh();
  const handover = { defaultRecipientId: idOf('mara'), assignments: [] };
  await change(jonas, 'leave_project_command', { kind: 'leave', handover, expectedRevision });
});
