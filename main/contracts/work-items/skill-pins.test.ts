/*
 * Tests which skill versions a task launch takes from its saved pins, against one fixed list of
 * four versions in a single family, and when the launch is refused.
 */
import { expect, test } from 'vitest';
import { resolveTaskLaunchSkillSelections } from './skill-pins.ts';

const id = (digit: number) => `${digit}0000000-0000-4000-8000-000000000000`;
const pin = (branch: number, family = 1) => ({
  library_branch_id: id(branch),
  lineage_root_id: id(family),
  revision: 1,
  content_hash: 'a'.repeat(64),
  storage_object_path: 'skill.zip',
});
const version = (branch: number, standard: boolean, createdAt: number) => {
  return {
    libraryBranchId: id(branch),
    lineageRootId: id(1),
    revision: 7,
    contentHash: 'b',
    standard,
    createdAt,
  };
};
const VERSIONS = [version(2, false, 9), version(5, true, 5), version(4, true, 5), version(3, true, 1)];
const resolve = (...pins: object[]) => resolveTaskLaunchSkillSelections({ skill_references: pins }, VERSIONS);

test('a pin gives its branch as it is now, or the newest standard version of its family, each once', () => {
  // Pin 2 matches its own branch although that is not standard. Pins 8 and 9 fall back to the
  // family, where branches 4 and 5 tie at time 5 and the lower id wins, so both give 4 and it
  // appears once.
  expect(resolve(pin(2), pin(8), pin(9))).toEqual(
    [2, 4].map((branch) => ({ libraryBranchId: id(branch), revision: 7, contentHash: 'b' })),
  );
});

test.each([
  [[pin(8, 6)], 'no longer available'],
  [[pin(2), pin(2)], 'selection is invalid'],
  [[{ ...pin(2), revision: 0 }], 'selection is invalid'],
])('a launch is refused for %#', (pins, message) => {
  expect(() => resolve(...pins)).toThrow(message);
});
