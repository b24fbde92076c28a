/*
 * Exercises the automation tools through a chat in one test world that all tests share. The create
 * helper makes an automation and returns functions that read it and update it; an update sends the
 * current settings back with the changes laid over them. Some tests replace the world's network
 * fetch for one call to imitate a failed read or a misleading answer, and then put it back.
 * Because the world and the change counter persist between tests, expectations are relative to
 * what a test created or counted itself.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { automationAsListed, startWorld, SUPPLIERS, type Chat, type World } from './testing/world.ts';

const CHECK = { script: 'return { items: [] };', mode: 'per_item', on_failure: 'skip' };
let changes = 0;
let world: World;
let chat: Chat;
beforeAll(async () => {
  world = await startWorld({
    // An empty list says that the script was tested and used no tools; undefined says that this
    // chat has not tested it.
    testedCheckTools: (_chat, script) => (script === CHECK.script ? [] : undefined),
    automationsChanged: () => void (changes += 1),
  });
  chat = await world.agent.chat(SUPPLIERS);
});
afterAll(() => world.close());

async function create(more = {}) {
  const { automation } = await chat.data('automations.create', { ...(await world.automation()), ...more });
  const { automation_id } = automation;
  const read = async () => (await chat.data('automations.get', { automation_id })).automation;
  // Reads again before each update, so that a second update in a test starts from the state that
  // the first one left.
  const update = async (change: object) =>
    chat.call('automations.update', { ...automationAsListed(await read()), ...change });
  return { automation, read, update };
}

test('an automation is created with its defaults, listed, and given a check that this chat has tested', async () => {
  const { automation, read, update } = await create();
  const { automation_id } = automation;
  const { timeZone } = Intl.DateTimeFormat().resolvedOptions();
  expect(automation).toMatchObject({ active: true, time_zone: timeZone, due_after_days: null, check: null });
  expect((await chat.data('automations.search')).automations).toContainEqual(await read());
  expect(await chat.data('automations.runs', { automation_id })).toEqual({ automation_id, runs: [] });

  // The valid change to active travels with the untested script to show that the refusal covers
  // the whole update: the next read still finds it true.
  const untested = await update({ active: false, check: { ...CHECK, script: 'steal()' } });
  expect(untested.issues).toMatchObject([{ field: 'check.script' }]);
  expect((await read()).active).toBe(true);
  // CHECK names no lookback_days, so the 7 is a default that was filled in.
  expect((await update({ check: CHECK })).data.automation.check).toMatchObject({ lookback_days: 7 });
  expect((await read()).check.script).toBe(CHECK.script);
  expect((await update({ check: null })).data.automation.check).toBeNull();
});

test('a refused check does not hide that the other settings were saved', async () => {
  const { read, update } = await create({ schedule: { kind: 'after_meeting' } });
  // The counter is shared with earlier tests, so only its growth counts here.
  const before = changes;
  // The per_item mode is refused for an automation that runs after a meeting, but only once the
  // settings are saved. The answer therefore has to name the new revision beside the field at
  // fault, and the change is announced once.
  expect(await update({ active: false, check: CHECK })).toMatchObject({
    outcome: 'committed_response_unavailable',
    issues: [
      { field: 'check', message: expect.stringContaining('saved as revision 2') },
      { field: 'check.mode' },
    ],
  });
  expect((await read()).active).toBe(false);
  expect(changes).toBe(before + 1);
});

test('a check that cannot be read is left out, never shown as none', async () => {
  const { read } = await create();
  const { network } = world.desktop;
  const online = network.fetch;
  // Only requests with _checks in their URL fail, so the automation itself can still be read.
  network.fetch = (url, init) =>
    url.includes('_checks') ? Promise.reject(new TypeError('fetch failed')) : online(url, init);
  const automation = await read();
  // Restored before the expectation, so that a failed one does not leave the shared world with a
  // broken network.
  network.fetch = online;
  expect(automation).not.toHaveProperty('check');
});

test('a save that answers with another template may have changed something', async () => {
  const { update } = await create();
  const { network } = world.desktop;
  const online = network.fetch;
  // The save request really goes out, and only its answer is altered. That is why the tool may
  // claim neither success nor failure.
  network.fetch = async (url, init) => {
    const response = await online(url, init);
    if (!url.includes('save_')) return response;
    // Every branch id in the answer is replaced by the same new UUID, under both spellings of the
    // key.
    const text = (await response.text()).replaceAll(
      /(?<=(?:branch_id|BranchId)":")[^"]+/g,
      crypto.randomUUID(),
    );
    return new Response(text, { headers: { 'content-type': 'application/json' } });
  };
  const answer = await update({ active: false });
  network.fetch = online;
  expect(answer).toMatchObject({ outcome: 'outcome_unknown' });
});

test('who runs it changes alone, and only to somebody who can own work', async () => {
  const { update } = await create();
  const who_runs = { mode: 'one_person', user_id: world.userId('jonas') };
  // The person is acceptable here; the update is refused because active changes along with
  // who_runs.
  expect((await update({ who_runs, active: false })).issues).toMatchObject([{ field: 'who_runs' }]);
  // Sent alone, so the refusal can only come from the unknown user id.
  const stranger = await update({ who_runs: { ...who_runs, user_id: crypto.randomUUID() } });
  expect(stranger.issues).toMatchObject([{ field: 'who_runs.user_id' }]);
  // The change is saved, but the named person's approval is still waiting.
  expect((await update({ who_runs })).data.automation).toMatchObject({
    who_runs: { name: 'Jonas Okafor', you: false },
    runner_approval: [{ status: 'waiting' }],
  });
});

test('workflow templates are refused, and nothing runs before the toolset is loaded', async () => {
  // The row supplies a real branch id, so the refusal is about the kind of template and not about
  // a missing one.
  const { library_branch_id: id } = await world.row('workflow_templates', { title: SUPPLIERS });
  const refused = await chat.call('automations.create', {
    ...(await world.automation()),
    template_branch_id: id,
  });
  expect(refused.issues).toMatchObject([{ field: 'template_branch_id' }]);
  // This clears state of the shared agent, so it belongs after the calls that need the toolset.
  world.agent.toolsets.clear();
  expect(await chat.call('automations.search')).toMatchObject({
    error: { details: { reason: 'automations_capability_not_loaded' } },
    next_action: { action: 'load_capabilities' },
  });
});
