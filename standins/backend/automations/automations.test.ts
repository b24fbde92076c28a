/*
 * Plays one automation through the backend's procedures: it is saved to run after each meeting,
 * given a check, told that the check found nothing in a meeting, and then freed of the check.
 * Reporting the same meeting again must still be refused, because the stored run decides and not
 * the present settings. Each change passes on the revision that the one before returned.
 */
import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { startBackend } from '../main.ts';
import { Desktop } from '../testing/desktop.ts';

test('a meeting in which a check found nothing starts no work later either', async () => {
  const backend = await startBackend();
  const mara = await Desktop.signedIn(backend, 'mara');
  const organizationId = await mara.organizationId();
  const command = (name: string, input: object) =>
    mara.rpc(name, { command_key: randomUUID(), target_organization_id: organizationId, ...input });
  const [template] = await mara.rows('library_branches', {
    select: 'id,revision',
    component_type: 'eq.task_template',
    container_branch_id: 'is.null',
    limit: '1',
  });
  const { value: automation } = await command('save_agent_automation', {
    template_branch_id: template.id,
    target_automation_id: null,
    expected_template_revision: template.revision,
    expected_revision: null,
    definition: { kind: 'after_meeting' },
    enabled: true,
    zone: 'Europe/Stockholm',
    deadline_days: null,
    deadline_kind: 'calendar',
  });
  // Hands back the new revision, which the next change has to name as the expected one. A
  // definition of null removes the check.
  const setCheck = async (expected: number, definition: object | null) =>
    (
      await command('save_agent_automation_check', {
        target_automation_id: automation.id,
        expected_revision: expected,
        check_definition: definition,
      })
    ).revision;
  const script = { script: 'return { items: [] }', tools: [], mode: 'batch', onFailure: 'skip' };
  const revision = await setCheck(automation.revision, script);
  const meeting = {
    p_automation_id: automation.id,
    p_event_key: `meeting:${randomUUID()}`,
    p_trigger_data: { title: 'Roast review' },
  };
  const summary = await mara.rpc('record_template_automation_event_check', {
    ...meeting,
    p_definition_revision: revision,
    p_result: { ok: true, items: [], toolCalls: 0 },
  });
  expect(summary.outcome).toBe('nothing_new');
  await setCheck(revision, null);
  // Uses call and not rpc, since a refusal is expected here and its body is what counts. The same
  // event key leads back to the recorded run.
  const { body } = await mara.call('POST', '/rest/v1/rpc/admit_template_automation_event', meeting);
  expect([body.code, body.message]).toEqual(['PT409', 'automation_event_skipped']);
  await backend.close();
});
