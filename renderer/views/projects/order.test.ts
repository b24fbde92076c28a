/*
 * Checks how pins and the member's order combine, and where a move by one place ends.
 */
import { expect, test } from 'vitest';
import { moveProject, orderProjects } from './order.ts';

const projects = ['a', 'b', 'c', 'd'].map((id) => ({ id }));
const ids = (ordered: readonly { readonly id: string }[]) => ordered.map(({ id }) => id).join('');

test('pinned projects come first, and new ones follow those that the member has put in order', () => {
  // Among the pinned, b has place 1 and d place 2; then comes c, and a without a place. 'gone'
  // matches no project.
  const ordering = { pinnedProjects: ['d', 'b'], projectOrder: ['c', 'b', 'd', 'gone'] };
  expect(ids(orderProjects(projects, ordering))).toBe('bdca');
  expect(ids(orderProjects(projects, { pinnedProjects: [], projectOrder: [] }))).toBe('abcd');
});

test('a project moves only among its own kind', () => {
  // Here b stops at the unpinned c, d at the end and a at the start.
  const ordering = { pinnedProjects: ['a', 'b'], projectOrder: [] };
  expect(moveProject(projects, ordering, 'a', 1)?.join('')).toBe('bacd');
  expect(moveProject(projects, ordering, 'b', 1)).toBeNull();
  expect(moveProject(projects, ordering, 'd', 1)).toBeNull();
  expect(moveProject(projects, ordering, 'a', -1)).toBeNull();
});
