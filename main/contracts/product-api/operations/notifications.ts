/*
 * Defines the rows for listing notifications and marking them as read; every product application
 * must serve both.
 */
import { parseNotifications } from '../notifications/notifications.ts';
import { idList, parseBoolean, parseNullProductValue, record } from '../primitives/index.ts';
import { operation } from './operation.ts';

export const notificationOperations = {
  'notifications.list': operation(record({ refreshCatalog: parseBoolean }), {
    method: 'listNotifications',
    args: ({ refreshCatalog }) => [refreshCatalog],
    value: parseNotifications,
  }),
  'notifications.markRead': operation(record({ notificationIds: idList(100) }), {
    method: 'markNotificationsRead',
    // The ids have passed idList, which refuses repeats: ['a', 'a'] fails with 'notificationIds
    // contains duplicates'.
    args: ({ notificationIds }) => [notificationIds],
    value: parseNullProductValue,
  }),
};
