/*
 * Tests the project services from two sides. The first test asks the chat lookups about bindings
 * saved on a test device, with services built from a partial context. The second resolves task
 * folders in a whole application that talks to a started backend.
 */
import { randomUUID } from 'node:crypto';
import { mkdir } from 'node:fs/promises';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { startBackend } from '../../standins/backend/main.ts';
import { PRIVATE, projectsOn, SHARED } from '../harness-state/testing/application.ts';
import { at, chat, OTHER, TestDevice, uuid } from '../harness-state/testing/device.ts';
import { createProjectServices } from './projects.ts';
import { desktopWithFolders } from './testing/projects.ts';

/**
 * The cast to never turns off type checking for this context, so a field that
 * createProjectServices newly reads has to be added here by hand. The second argument fails the
 * test if anything asks for connector access.
 */
function servicesOn(device: TestDevice) {
  const { directory: projectDirectory } = projectsOn(device);
  return createProjectServices(
    {
      cloud: { localData: device, session: device.session, projectDirectory, cloud: {}, configuration: {} },
      files: { workspaceCatalogue: device.catalogue, resources: device.registry() },
      options: { homePath: device.path('home') },
    } as never,
    () => expect.unreachable(),
  );
}

test('an agent learns of the member’s other chats in its project, and the runtime’s own chats have none', async () => {
  const device = new TestDevice();
  const { chats, bindings } = servicesOn(device);
  // Beside 'asking', only 'other' qualifies for the list: 'empty' has no messages, 'fork' has a
  // parent, 'shared' is in another project and 'memory' is a chat of the runtime.
  for (const binding of [
    chat('asking'),
    chat('other', { lastUsedAt: at(5) }),
    chat('empty', { hasMessages: false }),
    chat('fork', { parentSessionId: 'other' }),
    chat('shared', { projectId: SHARED }),
    chat('memory', { generalWorkspace: { kind: 'memory', id: uuid(30) } }),
  ]) {
    await bindings.save(binding);
  }
  const { scope } = device;
  expect(await chats.projectChatList(scope, 'asking')).toEqual([
    { sessionId: 'other', title: 'other', lastUsedAt: at(5) },
  ]);
  const projects = ['asking', 'memory', 'no id'].map((id) => chats.chatUsageProject(scope, id));
  expect(await Promise.all(projects)).toEqual([PRIVATE, null, null]);
  // The binding is found by its session id but dropped, because its organization is not the one in
  // the scope.
  expect(await chats.projectContext({ ...scope, organizationId: OTHER }, 'asking')).toBeNull();
});

test('a task runs in its shared project’s folder, else in its own, else in the Private folder', async () => {
  const { folder } = new TestDevice();
  const backend = await startBackend();
  const { application, projects, resources, organizationId, refresh, close } = await desktopWithFolders(
    backend,
    folder,
    'mara',
  );
  // The application closes first, while the backend it talks to is still running.
  onTestFinished(() => close().then(() => backend.close()));
  await refresh();
  const pick = async (name: string) => {
    await mkdir(path.join(folder, name));
    return resources.registerWorkspace({ organizationId, directory: path.join(folder, name) });
  };
  const made = await application.createFolderProject({
    name: 'Harvest',
    workspaceHandleId: await pick('Team'),
  });
  const shared = projects.projectDirectory.get((made.ok && made.value?.id) || '');
  // A project without a workspace ends the test here, before undefined ids could reach the tasks
  // below.
  const { owner_id, device_id } = shared?.workspace ?? expect.unreachable();
  const own = { workspace: { id: await pick('Own'), label: 'Own', owner_id, device_id } };
  const labelOf = async (projectId: string | null | undefined, agentConfiguration: object) => {
    const task = {
      id: randomUUID(),
      revision: 1,
      executionType: 'agent',
      workflowId: null,
      ownerId: owner_id,
    };
    return (await projects.resolveTaskWorkspace({ ...task, organizationId, projectId, agentConfiguration }))
      ?.label;
  };
  const privateId = projects.projectDirectory.privateProjectId();
  // The first two calls pass the same folder of the task's own, so only the project decides
  // between them.
  expect(await labelOf(shared?.id, own)).toBe('Team');
  expect(await labelOf(privateId, own)).toBe('Own');
  expect(await labelOf(privateId, {})).toBe('Private');
});
