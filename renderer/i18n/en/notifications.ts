/**
 * Holds the English texts of a notification list. Sharing has one sentence per kind of thing, with
 * "item" naming no kind, and "added" serves where no {person} can be named.
 */
export const notifications = {
  title: 'Notifications',
  unread: { one: '{count} new notification', other: '{count} new notifications' },
  new: 'new',
  markAll: 'Mark all as read',
  empty: 'No notifications yet',
  failed: 'The notifications could not be loaded',
  added: 'You were added to “{project}”',
  addedBy: '{person} added you to “{project}”',
  shared: {
    skill: '{person} shared the skill “{title}” with you',
    task_template: '{person} shared the task template “{title}” with you',
    workflow_template: '{person} shared the workflow template “{title}” with you',
    item: '{person} shared “{title}” with you',
  },
} as const;
