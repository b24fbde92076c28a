/*
 * Runs the shared-workspace service as several members of one organization would, each on a
 * simulated computer with its own home folder and stored device state. The computers meet at a
 * single backend that starts before the first test and closes after the last, so rows written by
 * one test are still there for the next, and tests look up what they need by ids they hold. A test
 * usually shares a folder on one computer, moves, copies, deletes or damages it on disk, then
 * sends commands and compares the answers, the markers and the links. A second service on the same
 * computer plays the part of a restart.
 */
import { randomUUID } from 'node:crypto';
import { cpSync, mkdirSync, promises, readFileSync, renameSync, rmSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import path from 'node:path';
import process from 'node:process';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { startBackend, type Backend } from '../../../standins/backend/main.ts';
import { Desktop } from '../../../standins/backend/testing/desktop.ts';
import { CloudSupabaseClient } from '../../cloud-client/client.ts';
import type { WorkspaceSelection } from '../../contracts/work-items/execution-preferences.ts';
import type { WorkspaceRecoverySnapshot } from '../../contracts/workspaces/recovery.ts';
import { parseSharedWorkspaceCommand } from '../../contracts/workspaces/shared-workspace-commands.ts';
import { parseSharedWorkspaceResult } from '../../contracts/workspaces/shared-workspace-results.ts';
import { TestDevice } from '../../harness-state/testing/device.ts';
import { organizationRecord } from '../../local-data/device-records.ts';
import { sharedWorkspaceFiles } from '../markers/file-port.ts';
import { SharedWorkspaceService } from './service.ts';
import { SharedWorkspaceState } from './state.ts';

/**
 * Sits at the root of a shared folder and carries its shared identity, so copying a folder copies
 * the identity too. Several tests depend on exactly that.
 */
const MARKER = '.ostrel-workspace.json';

let backend: Backend;
beforeAll(async () => {
  backend = await startBackend();
});
afterAll(() => backend.close());

/** A member's computer: its own home, device state and catalogue, at the common backend. */
async function computerOf(person: string) {
  // The backend session comes first, because the device must sign in with the member id and
  // organization that the backend knows.
  const bare = await Desktop.signedIn(backend, person);
  const organizationId = await bare.organizationId();
  // The `@` in the prefix keeps a name from matching a longer one that begins the same. An unknown
  // name fails right here, when `id` is taken from undefined.
  const { id } = backend.members.find(({ email }) => email.startsWith(`${person}@`))!;
  const device = new TestDevice();
  device.signIn(id, organizationId);
  const { origin: supabaseUrl, publishableKey } = backend;
  // Reads the token from the session whenever the client asks, instead of fixing the value it had
  // at set-up.
  const getAccessToken = async () => bare.token!;
  const { collaboration: cloud } = new CloudSupabaseClient({
    supabaseUrl,
    publishableKey,
    memberSurface: true,
    getAccessToken,
  });
  // An object, not a plain function, so that a test can replace `next` after the service was
  // built. The null it gives by default stands for a member who closes the picker without
  // choosing.
  const picker = { next: (): string | null | Promise<string> => null };
  const connector = { isConnected: false };
  // Filled by every service started on this computer, in the order in which the snapshots arrive.
  const snapshots: WorkspaceRecoverySnapshot[] = [];
  // Can be called again in a test: the new service shares the device, catalogue and cloud with the
  // earlier one but begins with empty memory, so it knows only what was stored.
  const start = () => {
    const service = new SharedWorkspaceService({
      localData: device,
      catalogue: device.catalogue,
      cloud,
      files: sharedWorkspaceFiles(device.folder, 'darwin', [device.folder]),
      platform: 'darwin',
      // Looks up `next` at the moment of the call; passing `picker.next` itself would freeze the
      // default.
      chooseFolder: async () => picker.next(),
      projectFolders: () => null,
      isPrivateFolder: (_organization, handle) => handle === 'workspace_private_1',
      openFolder: async () => undefined,
      openPermissions: async () => undefined,
      // Gives no ids until a test sets `isConnected`, and then the same pair for whichever folder
      // is asked about.
      resolveCloudFolderIds: async () =>
        connector.isConnected ? { driveId: 'drive', itemId: 'item' } : null,
    });
    service.subscribeRecovery((snapshot) => snapshots.push(snapshot));
    // The comma expression returns the promise of `settled()`, so Vitest waits for running work
    // after the stop. The hook needs a running test, which is why a computer can be built inside a
    // test but not at the top level.
    onTestFinished(() => (service.stop(), service.settled()));
    return service;
  };
  const service = start();
  const handleOf = (workspaceHandleId: string) => ({ organizationId, workspaceHandleId });
  // Creates the directory before the catalogue is told of it. `more` is spread last, so a test can
  // set the handle itself.
  const register = (place: string, more = {}) => {
    mkdirSync(device.path(place), { recursive: true });
    return device.catalogue.register({ organizationId, directory: device.path(place), ...more });
  };
  return {
    id,
    bare,
    cloud,
    connector,
    device,
    organizationId,
    picker,
    register,
    service,
    snapshots,
    start,
    // Commands and results both pass through the parsers of the contracts, so a shape they refuse
    // fails the test even where the service would have coped with it.
    run: async (command: object) =>
      parseSharedWorkspaceResult(await service.execute(parseSharedWorkspaceCommand(command))),
    share: async (place: string) => service.shareFolder(await register(place)),
    folderOf: (selection: { id: string } | null) => device.catalogue.resolve(handleOf(selection?.id ?? '')),
    // To be awaited right before the command it is spread into, since it captures the revision
    // that the catalogue holds at that moment.
    at: async (selection: { id: string }) => ({
      workspaceId: selection.id,
      expectedRevision: (await device.catalogue.describe(handleOf(selection.id))).revision,
    }),
    // Each call makes a new id, so two calls give two separate tasks. To ask twice about one task,
    // keep the object. `more` replaces fields of the task, while `settings` go into its agent
    // configuration.
    task: (workspace: WorkspaceSelection, more = {}, settings = {}) => ({
      id: randomUUID(),
      organizationId,
      ownerId: id,
      revision: 1,
      executionType: 'agent',
      agentConfiguration: { workspace, ...settings },
      ...more,
    }),
  };
}
type Computer = Awaited<ReturnType<typeof computerOf>>;

const markerIn = (folder: string) => JSON.parse(readFileSync(path.join(folder, MARKER), 'utf8'));

/**
 * The command names the folder by the sender's own handle, but the recipient's list is matched by
 * the shared id, which is the same on both computers. The id is read through the recipient's
 * client, as they would see it.
 */
async function invite(sender: Computer, folder: WorkspaceSelection, recipient: Computer): Promise<string> {
  await sender.run({
    kind: 'invite',
    workspaceId: folder.id,
    recipientIds: [recipient.id],
    requestKey: randomUUID(),
  });
  const all = await recipient.cloud.listWorkspaceInvitations(recipient.organizationId);
  return all.find(({ workspace_id: sharedId }) => sharedId === folder.shared_id)!.id;
}

test('an invited colleague finds the folder in their own sync of the drive, and accepts', async () => {
  const [mara, tomas, jonas] = [
    await computerOf('mara'),
    await computerOf('tomas'),
    await computerOf('jonas'),
  ];
  // Both computers keep the folder below a cloud drive, with the same tail, Far/Down/Plans, under
  // differently named roots.
  const place = 'Library/CloudStorage/OneDrive-SharedLibraries-Acme/Site - Docs/Far/Down/Plans';
  const plans = await mara.share(place);
  const invitationId = await invite(mara, plans, tomas);
  // The folder's ids follow once she has connected SharePoint.
  mara.connector.isConnected = true;
  await mara.service.completeLocations();
  // Moving it away leaves nothing at the shared path; the moved folder then serves as the source
  // for his copy.
  const away = mara.device.path('away');
  renameSync(mara.device.path(place), away);
  const look = { kind: 'invitation', invitationId, chooseFolder: false };
  // The second look must not raise the revision again: it stays at 2, the number that the
  // acceptance below sends.
  const notFound = { reason: 'missing', invitation: { discovery: 'not_found', revision: 2 } };
  expect([await tomas.run(look), await tomas.run(look)]).toMatchObject([notFound, notFound]);

  // His sync client names the drive otherwise, so only the cloud location leads there.
  const his = tomas.device.path('Library/CloudStorage/OneDrive-Acme/Far/Down/Plans');
  // The copy brings the marker along, still with Mara as its one member.
  cpSync(away, his, { recursive: true });
  expect(await tomas.run({ kind: 'search', chooseFolder: false })).toMatchObject({
    workspaces: [{ id: plans.shared_id, added: false }],
  });
  // It was found, but he has not agreed to use it.
  expect(markerIn(his).memberIds).toEqual([mara.id]);
  const accept = { kind: 'resolve_invitation', invitationId, expectedRevision: 2, decision: 'accept' };
  // The same acceptance is sent twice with revision 2, and the repeat must answer ready too
  // instead of reporting a conflict.
  expect([await tomas.run(accept), await tomas.run(accept)]).toMatchObject([
    { status: 'ready' },
    { status: 'ready' },
  ]);
  expect(await tomas.folderOf(await tomas.service.linkedWorkspace(plans))).toBe(his);
  expect(markerIn(his).memberIds).toEqual([mara.id, tomas.id]);
  // The item id is the one the connector gave after Mara connected. Jonas was not invited, and he
  // gets an empty list, not an error.
  expect(await tomas.service.cloudLocations(plans.shared_id!)).toMatchObject([
    { container: { kind: 'onedrive' } },
    { container: { kind: 'sharepoint' }, itemId: 'item' },
  ]);
  expect(await jonas.service.cloudLocations(plans.shared_id!)).toEqual([]);
});

// The first destination is a rename within the same parent; the second lies in a directory that
// did not exist when the folder was shared.
test.each(['work/Renamed', 'far/away/Plans'])(
  'a folder moved to %s is found again, and its copies take nothing over',
  async (place) => {
    const mara = await computerOf('mara');
    const { device } = mara;
    const plans = await mara.share('work/Plans');
    // Both copies carry the original's marker, and the second also gets a catalogue handle of its
    // own, so neither marker nor registration may be enough to take the link.
    for (const copy of ['work/A backup', 'work/In the catalogue'])
      cpSync(device.path('work/Plans'), device.path(copy), { recursive: true });
    await mara.register('work/In the catalogue');
    await mara.run({ kind: 'list' });
    expect(await mara.folderOf(await mara.service.linkedWorkspace(plans))).toBe(device.path('work/Plans'));

    // A rename needs its target's parent to exist; for the first destination this creates a
    // directory that stays empty.
    mkdirSync(device.path('far/away'), { recursive: true });
    renameSync(device.path('work/Plans'), device.path(place));
    await mara.run({ kind: 'list' });
    // Lets work still running after the answer finish, so that the next service reads the final
    // stored link.
    await mara.service.settled();
    const found = await mara.start().linkedWorkspace(plans);
    expect(await mara.folderOf(found)).toBe(device.path(place));
    // The label follows the folder's present name: work/Renamed becomes Renamed, while
    // far/away/Plans keeps Plans.
    expect(found?.label).toBe(path.basename(place));
    const phases = mara.snapshots.map(
      ({ workspaces }) => workspaces.find(({ workspaceId }) => workspaceId === plans.id)?.phase,
    );
    // Compares just the first and last phase, as the number of snapshots in between is not part of
    // the promise.
    expect([phases[0], phases.at(-1)]).toEqual(['searching', 'ready']);
  },
);

test('a copy in the catalogue of a colleague, whose link has another handle, takes nothing over either', async () => {
  const [mara, tomas] = [await computerOf('mara'), await computerOf('tomas')];
  const plans = await mara.share('Plans');
  // The order matters: Plans is registered and listed first and so gets the link, and Backup
  // arrives later with an identical marker.
  for (const place of ['Plans', 'Backup']) {
    cpSync(mara.device.path('Plans'), tomas.device.path(place), { recursive: true });
    await tomas.register(place);
    await tomas.run({ kind: 'list' });
  }
  expect(await tomas.folderOf(await tomas.service.linkedWorkspace(plans))).toBe(tomas.device.path('Plans'));

  // Sharing the copy on purpose gives it an identity of its own. Its marker is rewritten with the
  // new id, and the link to the original stays where it was.
  const own = await tomas.share('Backup');
  expect(markerIn(tomas.device.path('Backup')).workspaceId).toBe(own.id);
  expect(await tomas.folderOf(await tomas.service.linkedWorkspace(plans))).toBe(tomas.device.path('Plans'));
});

test('the list shares every folder but the Private one, and rewrites no marker that is damaged or gone', async () => {
  const mara = await computerOf('mara');
  await mara.register('Private', { workspaceHandleId: 'workspace_private_1' });
  // This handle keeps its folder out of the lists as well: Copy appears in neither of the two
  // results below.
  await mara.register('Copy', { workspaceHandleId: 'workspace_copy_1234' });
  const damaged = await mara.register('Damaged');
  // A lone brace is not valid JSON, so the marker exists but cannot be parsed.
  mara.device.write(`Damaged/${MARKER}`, '{');
  await mara.register('Plain');
  const lost = await mara.share('Lost');
  rmSync(mara.device.path(`Lost/${MARKER}`));
  const labels = async (command: object) =>
    (await mara.run(command)).workspaces.map(({ label }) => label).toSorted();
  // Lost is still listed without its marker, yet it no longer counts as linked: the next line gets
  // null.
  expect(await labels({ kind: 'list' })).toEqual(['Lost', 'Plain']);
  expect(await mara.service.linkedWorkspace(lost)).toBeNull();
  // An explicit create does what the list will not: it restores the marker of Lost under the same
  // identity, as the final comparison shows, and it brings in Damaged. The private folder stays
  // out even when it is named.
  await mara.run({ kind: 'create', workspaceId: lost.id });
  await mara.run({ kind: 'create', workspaceId: 'workspace_private_1' });
  expect(await labels({ kind: 'create', workspaceId: damaged })).toEqual(['Damaged', 'Lost', 'Plain']);
  expect(await mara.service.linkedWorkspace(lost)).toEqual(lost);
});

test('a folder without the marker can replace a lost one only while nobody else has it', async () => {
  const [mara, tomas] = [await computerOf('mara'), await computerOf('tomas')];
  // Own stays with Mara alone, while Common also has an invited colleague who has looked at the
  // invitation. That is the one difference on which the answers below turn.
  const [own, common] = [await mara.share('Own'), await mara.share('Common')];
  await tomas.run({
    kind: 'invitation',
    invitationId: await invite(mara, common, tomas),
    chooseFolder: false,
  });
  for (const place of ['Own', 'Common']) rmSync(mara.device.path(place), { recursive: true });
  expect(await mara.run({ kind: 'retry_recovery', ...(await mara.at(own)) })).toMatchObject({
    reason: 'missing',
  });
  // The picker still returns null here, which counts as a cancelled step and not as a missing
  // folder.
  expect(await mara.run({ kind: 'recover', ...(await mara.at(own)) })).toMatchObject({ status: 'cancelled' });
  // An empty directory without a marker, offered for both lost folders in turn.
  mkdirSync(mara.device.path('New'));
  mara.picker.next = () => mara.device.path('New');
  expect(await mara.run({ kind: 'recover', ...(await mara.at(common)) })).toMatchObject({
    reason: 'missing',
  });
  expect(await mara.run({ kind: 'recover', ...(await mara.at(own)) })).toMatchObject({
    recovery: { workspaces: [{ reconnected: true }] },
  });
  // The same directory was refused as missing before. By now the recovery of Own has claimed it,
  // so for Common it holds the wrong marker and the reason changes.
  expect(await mara.run({ kind: 'recover', ...(await mara.at(common)) })).toMatchObject({
    reason: 'invalid_marker',
  });
  expect(await mara.folderOf(await mara.service.linkedWorkspace(own))).toBe(mara.device.path('New'));
});

test('a marker with a guessed key confirms nobody', async () => {
  const [mara, tomas] = [await computerOf('mara'), await computerOf('tomas')];
  const plans = await mara.share('Plans');
  // Everything in the marker is genuine except the discovery key, so a refusal can rest on nothing
  // else.
  tomas.device.write(
    `Forged/${MARKER}`,
    JSON.stringify({ ...markerIn(mara.device.path('Plans')), discoveryKey: randomUUID() }),
  );
  tomas.picker.next = () => tomas.device.path('Forged');
  await expect(tomas.service.resolveDependency(plans, true)).rejects.toMatchObject({
    code: 'permission_denied',
  });
  // The refused folder must leave no link behind, or a later task could run in it.
  expect(tomas.service.linkedWorkspaceId(plans)).toBeNull();
});

test('a task whose folder is not here waits, or runs without one where that is allowed', async () => {
  const [mara, tomas] = [await computerOf('mara'), await computerOf('tomas')];
  const plans = await mara.share('Plans');
  const { service } = tomas;
  const sent = { sharingSenderId: mara.id };
  // Tomas's service is given a task that Mara owns, so it is refused before the folder matters.
  await expect(service.resolveTask(mara.task(plans))).rejects.toMatchObject({ issue: 'forbidden' });
  // The second argument allows a run without the folder, but that does not help a task which
  // nobody sent him: without `sharingSenderId` the missing link is an error.
  await expect(service.resolveTask(tomas.task(plans), true)).rejects.toThrow("isn't linked on this desktop");
  await expect(service.resolveTask(tomas.task(plans, sent))).rejects.toThrow('choose a fallback');
  // The task's own requirement outweighs the permission to go without a folder.
  const required = tomas.task(plans, sent, { workspace_required: true });
  await expect(service.resolveTask(required, true)).rejects.toMatchObject({ issue: 'workspace_unavailable' });
  // Kept in a variable because the decision belongs to this task. Resolving it stores null, and a
  // new service then shows the task without a workspace.
  const task = tomas.task(plans, sent);
  expect(await service.resolveTask(task, true)).toBeNull();
  expect(tomas.start().displayTask(task).agentConfiguration).toEqual({ workspace: null });
});

test('a task is shown as it was saved while the choices of a later version cannot be read', async () => {
  const { device, share, start, task } = await computerOf('mara');
  const saved = task(await share('Plans'));
  // Written under the same record name as the real state but as version 2, which the decoder in
  // `state.ts` refuses.
  const later = { schemaVersion: 2, encode: () => ({}), decode: () => null };
  device.deviceState.set({
    ...organizationRecord(device.scope, 'shared-workspaces', 'state', later),
    value: null,
    updatedAt: new Date().toISOString(),
  });
  // The service that shared the folder holds its decoded state in memory and would not notice the
  // change, so a new one is started. `toBe` asks for the very same object, not an equal copy.
  expect(start().displayTask(saved)).toBe(saved);
});

test('a task is sent and accepted with its folder', async () => {
  const [mara, tomas] = [await computerOf('mara'), await computerOf('tomas')];
  const plans = await mara.share('Plans');
  await mara.bare.newTask('Count the bags', { execution: 'agent', instructions: 'Count.' });
  const [{ id: taskId }] = await mara.bare.rows('tasks', { select: 'id', title: 'eq.Count the bags' });
  await mara.bare.updateTask(taskId, { agent_configuration: { workspace: plans } });
  const load = async () => (await mara.cloud.loadTask(mara.organizationId, taskId))!;
  // Loads the task anew at each call, since the reassignment in the middle of the test changes it.
  const target = async () => ({ taskId, expectedRevision: (await load()).revision });
  // The revision is captured once and used for both checks and for the reassignment, so checking a
  // send must leave the task's revision alone.
  const send = { kind: 'check_send', ...(await target()), recipientId: tomas.id };
  // Tomas is not yet a member of the folder, so the unconfirmed check stops and asks. The same
  // command with `confirmed` set goes through.
  expect(await mara.run({ ...send, confirmed: false })).toMatchObject({
    status: 'confirm_send',
    label: 'Plans',
  });
  expect(await mara.run({ ...send, confirmed: true })).toMatchObject({ status: 'ready' });
  await mara.bare.rpc('reassign_task_command', {
    command_key: randomUUID(),
    expected_revision: send.expectedRevision,
    new_owner_id: tomas.id,
    target_task_id: taskId,
  });

  // Until the recipient has decided on a folder there is no choice to accept with.
  await expect(tomas.service.acceptanceChoice(await load())).rejects.toThrow(
    'Resolve the workspace before accepting',
  );
  await tomas.register('Wrong');
  tomas.picker.next = () => tomas.device.path('Wrong');
  const check = { kind: 'check_accept', ...(await target()) };
  // The picked folder does not carry the shared identity, so linking it fails and the failure
  // comes back as a reason to choose again; no choice is stored.
  expect(await tomas.run({ ...check, chooseFolder: true })).toMatchObject({
    status: 'choose_workspace',
    reason: 'missing',
  });
  // Without the picker, `checkAccept` searches and then links the directory of the entry it holds
  // for this folder. That stores the choice read on the next line.
  expect(await tomas.run({ ...check, chooseFolder: false })).toMatchObject({ status: 'ready' });
  const choice = await tomas.service.acceptanceChoice(await load());
  // The selection is now Tomas's own, while the shared id still points to Mara's folder.
  expect(choice?.workspace).toMatchObject({ owner_id: tomas.id, shared_id: plans.shared_id });
});

test('an administrator’s proposal makes a company workspace, which others can locate', async () => {
  const [mara, priya] = [await computerOf('mara'), await computerOf('priya')];
  const [handbook, notes] = [await mara.share('Handbook'), await priya.share('Notes')];
  // The same command has two outcomes: Priya's proposal waits as pending, and Mara's takes effect,
  // after which Priya may locate the folder.
  expect(await priya.run({ kind: 'propose_company', ...(await priya.at(notes)) })).toMatchObject({
    companyWorkspaceState: 'pending',
  });
  const locate = { kind: 'locate_company', workspaceId: handbook.shared_id };
  // Sent before Mara's proposal to show that an ordinary shared folder cannot be located this way.
  // The identical command succeeds below.
  await expect(priya.run(locate)).rejects.toMatchObject({ issue: 'forbidden' });
  await mara.run({ kind: 'propose_company', ...(await mara.at(handbook)) });
  priya.picker.next = () => mara.device.path('Handbook');
  expect(await priya.run(locate)).toMatchObject({ companyWorkspaces: [{ name: 'Handbook', added: true }] });
});

test('a drive that hangs holds up no other folder, and is asked one thing at a time', async () => {
  const mara = await computerOf('mara');
  const plans = await mara.share('Plans');
  const stuck = mara.device.path('NAS');
  // `share` expects a place relative to the home folder, such as NAS/A.
  for (const place of ['A', 'B'])
    await mara.share(path.relative(mara.device.folder, path.join(stuck, place)));
  // Taken before the spy is installed; otherwise the mock would end up calling itself for the
  // other paths.
  const { lstat } = promises;
  let asked = 0;
  const spy = vi.spyOn(promises, 'lstat').mockImplementation((file, options) => {
    if (!String(file).startsWith(stuck)) return lstat(file, options) as never;
    asked += 1;
    // A promise that stays pending imitates a drive that neither answers nor fails.
    return new Promise(() => undefined);
  });
  // Named imports of a built-in module keep their old binding until this call, so without it code
  // that imported `lstat` by name would miss the spy. The restore needs the same call for the same
  // reason.
  syncBuiltinESMExports();
  onTestFinished(() => (spy.mockRestore(), syncBuiltinESMExports()));
  expect(await mara.run({ kind: 'search', chooseFolder: false })).toMatchObject({ status: 'listed' });
  await mara.run({ kind: 'list' });
  expect(await mara.start().linkedWorkspace(plans)).toEqual(plans);
  // A search, a list and a new service have all run over two folders on that drive, yet one call
  // reached it: while it is pending, no second one is made.
  expect(asked).toBe(1);
});

test('nobody waits for an open folder picker, and the step checks again what it rests on', async () => {
  const mara = await computerOf('mara');
  const plans = await mara.share('Plans');
  mkdirSync(mara.device.path('New'));
  const picker = Promise.withResolvers<void>();
  mara.picker.next = () => picker.promise.then(() => mara.device.path('New'));
  // Deliberately not awaited: the step stays open at the picker while the commands below must be
  // answered.
  const recovery = mara.run({ kind: 'recover', ...(await mara.at(plans)) });
  expect(await mara.run({ kind: 'list' })).toMatchObject({ workspaces: [{ label: 'Plans' }] });
  expect(await mara.service.resolveTask(mara.task(plans))).toEqual(plans);
  const { organizationId } = mara;
  // Changes the folder's catalogue record behind the open picker. The recovery has to notice this
  // after the choice instead of going on with what it read before.
  await mara.device.catalogue.setSharedMemberCount({ organizationId, workspaceHandleId: plans.id, count: 7 });
  picker.resolve();
  await expect(recovery).rejects.toThrow('This workspace changed. Open it again.');
});

test('a step that outlives its member writes nothing for the next one', async () => {
  const mara = await computerOf('mara');
  // The account changes while the picker is open, and a usable folder is returned all the same, so
  // only a check of the member can stop the step.
  mara.picker.next = () => (mara.device.signIn(randomUUID(), mara.organizationId), mara.device.folder);
  // Both promises reject, so `Promise.all` would hide the second outcome. The list was also asked
  // for by the former member and must fail likewise.
  const [search, list] = await Promise.allSettled([
    mara.run({ kind: 'search', chooseFolder: true }),
    mara.run({ kind: 'list' }),
  ]);
  const changed = { reason: { message: 'The active account changed.' } };
  expect([search, list]).toMatchObject([changed, changed]);
  mara.device.signIn(null);
  await expect(mara.run({ kind: 'list' })).rejects.toThrow('Sign in to use shared workspaces.');
});

test('an invitation that is being declined when a colleague signs in is not declined in their name', async () => {
  const [mara, tomas] = [await computerOf('mara'), await computerOf('tomas')];
  const invitationId = await invite(mara, await mara.share('Plans'), tomas);
  // Bound before the spy replaces the method, so that the mock can still load the real list.
  const load = tomas.cloud.listWorkspaceInvitations.bind(tomas.cloud);
  // If the invitation is not in the list, the default value runs and fails the test at once.
  const [{ revision: expectedRevision } = expect.unreachable()] = (await load(tomas.organizationId)).filter(
    ({ id }) => id === invitationId,
  );
  vi.spyOn(tomas.cloud, 'listWorkspaceInvitations').mockImplementation(async (...request) => {
    const all = await load(...request);
    // Switches the account in the narrow gap between loading the invitation and answering it.
    tomas.device.signIn(mara.id, mara.organizationId);
    return all;
  });
  // Has no replacement behaviour: a decline that got through would reach the backend and be
  // recorded here.
  const resolve = vi.spyOn(tomas.cloud, 'resolveWorkspaceInvitation');
  await expect(
    tomas.run({ kind: 'resolve_invitation', invitationId, expectedRevision, decision: 'decline' }),
  ).rejects.toThrow('The active account changed.');
  expect(resolve).not.toHaveBeenCalled();
});

test('a device that has run 10,000 tasks resolves the next, and forgets no decision against a folder', async () => {
  const mara = await computerOf('mara');
  const plans = await mara.share('Plans');
  // Takes over the entries that sharing has just stored; without them the planted state would have
  // no link for Plans.
  const [roots, entries] = [
    [],
    new SharedWorkspaceState(
      () => mara.device.access!,
      () => undefined,
    ).entries,
  ];
  // The state schema accepts SHA-256 hex strings as keys, so the index is padded to 64 digits: 7
  // becomes 63 zeros and a 7.
  const key = (index: number) => index.toString(16).padStart(64, '0');
  const choices = Object.fromEntries(
    Array.from({ length: 9999 }, (_, index) => [key(index), index === 7 ? null : plans]),
  );
  mara.device.plant('shared-workspaces', 'state', 1, { roots, entries, choices });
  const service = mara.start();
  // With the first task there are 10,000 choices. Of the 9,998 older ones with a folder,
  // `setChoice` drops the first 8,999 and keeps 999, which makes 1,000 with the new one. The
  // second task then pushes out one more.
  expect([await service.resolveTask(mara.task(plans)), await service.resolveTask(mara.task(plans))]).toEqual([
    plans,
    plans,
  ]);
  // Reads the device record afresh, so the check covers what was written and not what the service
  // remembers.
  const stored = new SharedWorkspaceState(
    () => mara.device.access!,
    () => undefined,
  );
  // Key 8 was among the oldest folder choices and is gone, hence undefined. Key 7 is just as old,
  // but its null is a decision and survives.
  expect([stored.choice(key(7)), stored.choice(key(8))]).toEqual([null, undefined]);
});

// Skipped unless the environment variable is set to full, as it may take up to ten minutes.
test.runIf(process.env['OSTREL_TRIALS'] === 'full')(
  'trial: each of 2,000 tasks of a colleague’s project gets its folder',
  { timeout: 600_000 },
  async () => {
    const [mara, tomas] = [await computerOf('mara'), await computerOf('tomas')];
    const plans = await mara.share('Plans');
    tomas.picker.next = () => mara.device.path('Plans');
    const his = await tomas.service.resolveDependency(plans, true);
    // The loop counts from 1 and so covers 1,999 tasks; the last one goes to a new service, which
    // has to rely on the stored link.
    for (let count = 1; count < 2000; count += 1)
      expect(await tomas.service.resolveTask(tomas.task(plans))).toEqual(his);
    expect(await tomas.start().resolveTask(tomas.task(plans))).toEqual(his);
  },
);
