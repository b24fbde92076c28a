/*
 * Runs a backend, reports the activation of one skill and reads the count back as two members. It
 * covers a repeated event, an event for a foreign organization and a member who cannot see the
 * skill.
 */
import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { startBackend } from '../main.ts';
import { Desktop } from '../testing/desktop.ts';

test('the use of a skill counts once, for members who see the skill', async () => {
  const backend = await startBackend();
  const mara = await Desktop.signedIn(backend, 'mara');
  const organizationId = await mara.organizationId();
  const userId = backend.members.find(({ email }) => email.startsWith('mara@'))?.id;
  const [skill] = await mara.rows('library_branches', {
    select: 'id,revision,content_hash,lineage_root_id',
    component_type: 'eq.skill',
    owner_user_id: `eq.${userId}`,
    limit: '1',
  });
  const use = {
    schemaVersion: 1,
    eventKind: 'library.usage',
    runtimeEventId: randomUUID(),
    organizationId,
    userId,
    componentType: 'skill',
    eventType: 'activated',
    libraryBranchId: skill.id,
    lineageRootId: skill.lineage_root_id,
    branchRevision: skill.revision,
    contentHash: skill.content_hash,
    taskId: null,
    workflowId: null,
    containerNodeId: null,
    executionMode: null,
    managedConfigurationRevision: 1,
    effectivePolicyGroupIds: [],
    occurredAt: new Date().toISOString(),
  };
  const report = async (event: object) =>
    (await mara.call('POST', '/functions/v1/library-usage-ingestor', { events: [event] })).status;
  const countsFor = (desktop: Desktop) =>
    desktop.rpc('load_library_branch_usage_counts', {
      target_library_branch_ids: [skill.id],
      target_organization_id: organizationId,
    });
  // Both reports carry the same `runtimeEventId`. The repeat is answered with 200 as well, yet the
  // count below stays at 1.
  expect([await report(use), await report(use)]).toEqual([200, 200]);
  // A fresh event id makes sure that the unknown organization is what gets refused, not a repeat.
  expect(await report({ ...use, runtimeEventId: randomUUID(), organizationId: randomUUID() })).toBe(403);
  expect(await countsFor(mara)).toEqual([{ library_branch_id: skill.id, usage_count: 1 }]);
  // An empty list, not a count of 0: ids the caller cannot see are left out.
  expect(await countsFor(await Desktop.signedIn(backend, 'tomas'))).toEqual([]);
  await backend.close();
});
