/*
 * Tests which targets a notification may carry for its kind and route, and the limits of
 * achievement progress. Valid samples must come back equal; the others must fail with the message
 * of the rule they break.
 */
import { expect, test } from 'vitest';
import { parseAchievements } from '../achievements/achievements.ts';
import { parseNotifications } from './notifications.ts';

/**
 * A task notification without a target. The cases below spread a kind, a route or a target over
 * it.
 */
const notification = {
  id: 'n',
  kind: 'task',
  title: 'Report',
  body: '',
  occurredAt: '2026-03-02T08:00:00Z',
  read: false,
  route: null,
};
const workspaceInvitation = { id: 'i', label: 'Close', person: 'Ann Lee', failed: false };
const project = { id: 'p', name: 'Close', role: 'collaborator', folder: null, sharedId: null, addedBy: null };

test('a notification leads where its kind belongs', () => {
  const notifications = [
    notification,
    { ...notification, taskId: 't', route: 'tasks' },
    { ...notification, kind: 'workspace', route: 'chat', workspaceInvitation },
    { ...notification, kind: 'project', route: 'tasks', project },
    { ...notification, kind: 'share', route: 'library', componentType: 'skill' },
  ];
  expect(parseNotifications(notifications)).toEqual(notifications);
});

// The first row keeps the kind task and still fails, because its task target comes with the route
// chat. The others lack the target their kind needs, pair it with the wrong route, or carry the
// target of another kind.
test.each<[Record<string, unknown>, string]>([
  [{ taskId: 't', route: 'chat' }, 'Only task notifications can have a task target'],
  [{ kind: 'workspace' }, 'Workspace notification target required'],
  [{ kind: 'workspace', route: 'tasks', workspaceInvitation }, 'Invalid workspace notification target'],
  [{ kind: 'project', route: 'tasks' }, 'Project notification target required'],
  [{ kind: 'share', route: 'library', project }, 'Only project notifications can name a project'],
])('a notification with %o is refused', (change, message) => {
  expect(() => parseNotifications([{ ...notification, ...change }])).toThrow(message);
});

test('an achievement is at most complete', () => {
  // Only the two progress numbers vary, so a refusal can come from nothing else.
  const achievement = (value: number, target: number) => ({
    key: 'first.task',
    title: 'First task',
    description: '',
    trigger: 'Complete a task',
    difficulty: 'introductory',
    unlockedAt: null,
    progress: { value, target },
  });
  expect(parseAchievements([achievement(5, 5)])).toEqual([achievement(5, 5)]);
  expect(() => parseAchievements([achievement(6, 5)])).toThrow('achievement progress is invalid');
  // Zero of zero does not count as complete, since the target itself is refused.
  expect(() => parseAchievements([achievement(0, 0)])).toThrow('achievement progress target is invalid');
});
