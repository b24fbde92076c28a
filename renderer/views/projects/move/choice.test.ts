/*
 * Checks which people newMembers brings along and in which role, with `me` as the moving member
 * throughout. Each template or automation is owned by the person whose id follows `of-`.
 */
import { expect, test } from 'vitest';
import { newMembers, NOTHING_CHOSEN } from './choice.ts';

/**
 * In the last case ann stays manager and bo rises from viewer to editor, though an item of each
 * moves.
 */
const people = { me: 'manager', ann: 'manager', bo: 'viewer', cy: 'collaborator' };
const project = { members: Object.entries(people).map(([id, role]) => ({ id, role })) } as never;
const owned = (id: string) => ({ id: `of-${id}`, title: id, owner: { id } });
const preview = { templates: ['me', 'ann'].map(owned), automations: ['bo'].map(owned) } as never;

test.each([
  [{ templates: ['of-me'] }, ''],
  [{ templates: ['of-ann'] }, 'ann editor'],
  [{ withPeople: true }, 'ann manager, bo viewer, cy collaborator'],
  [
    { withPeople: true, templates: ['of-ann'], automations: ['of-bo'] },
    'ann manager, bo editor, cy collaborator',
  ],
])('a move of %j brings "%s" into the new project', (chosen, expected) => {
  const members = newMembers({ ...NOTHING_CHOSEN, ...chosen }, preview, project, 'me');
  expect(members.map(({ userId, role }) => `${userId} ${role}`).join(', ')).toBe(expected);
});
