/*
 * Checks that a setup is compared with what the member has, and that a launch delay survives an
 * edit.
 */
import { expect, test } from 'vitest';
import { delayOf, missingResources, withDelay, withResource } from './agent-setup.ts';

test('what a setup names and the member lacks is found, and can be taken out', () => {
  // Both ids are there, and the lineage one counts: this reference matches 'letters', not 'copy'.
  const own = { library_branch_id: 'copy', lineage_root_id: 'letters' };
  const setup = { skill_references: [own, { library_branch_id: 'lent' }], connector_server_ids: ['notes'] };
  const missing = missingResources(setup, [{ kind: 'skill', id: 'letters', label: 'Letters' }]);
  expect(missing).toEqual([
    { kind: 'skill', id: 'lent' },
    { kind: 'connector', id: 'notes' },
  ]);
  expect(withResource(setup, { ...missing[0]!, label: '' }, false, { skills: [] })).toEqual({
    ...setup,
    skill_references: [own],
  });
});

test('a start that counts whole days gets no clock time when its days change', () => {
  const delay = { days: 2, time: '08:00', time_zone: 'UTC', use_time: false };
  // The unused time is read as '' and written back as 00:00 with use_time false.
  const changed = withDelay(null, { ...delayOf({ template_delay: delay })!, days: 3 });
  expect(changed).toMatchObject({ template_delay: { days: 3, use_time: false } });
});
