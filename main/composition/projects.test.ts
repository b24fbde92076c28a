import { expect, test } from 'vitest';
import { PRIVATE, projectsOn, SHARED } from '../harness-state/testing/application.ts';
import { ACME, at, chat, MARA, OTHER, TestDevice, uuid } from '../harness-state/testing/device.ts';
import { createProjectServices } from './projects.ts';

function servicesOn(device: TestDevice) {
  const { entries, directory: projectDirectory } = projectsOn(device);
  const services = createProjectServices({
    cloud: { localData: device, session: device.session, projectDirectory },
    files: { workspaceCatalogue: device.catalogue, resources: device.registry() },
    options: { homePath: device.path('home') },
  } as never);
  return { entries, ...services };
}

test('an agent learns of the member’s other chats in its project, and the runtime’s own chats have none', async () => {
  const device = new TestDevice();
  const { chats, bindings } = servicesOn(device);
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
  expect(await chats.projectContext({ ...scope, organizationId: OTHER }, 'asking')).toBeNull();
});

test('a task runs in its shared project’s folder, else in its own, else in the Private folder', async () => {
  const device = new TestDevice();
  const { entries, resolveTaskWorkspace } = servicesOn(device);
  const folder = (label: string) => ({ id: `workspace_${label}`, label, owner_id: MARA, device_id: uuid(9) });
  Object.assign(entries.get(SHARED) ?? {}, { workspace: folder('Team') });
  const labelOf = async (projectId: string, agentConfiguration: object) =>
    (
      await resolveTaskWorkspace({
        organizationId: ACME,
        ownerId: MARA,
        workflowId: null,
        projectId,
        agentConfiguration,
      })
    )?.label;
  expect(await labelOf(SHARED, { workspace: folder('Own') })).toBe('Team');
  expect(await labelOf(PRIVATE, { workspace: folder('Own') })).toBe('Own');
  expect(await labelOf(PRIVATE, {})).toBe('Private');
});
