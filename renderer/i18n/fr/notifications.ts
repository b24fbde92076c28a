/*
 * Provides the French sentences for a notification list, covering access to projects and items
 * shared by other people. Shared items are worded by kind through a nested lookup, and the caller
 * fills in the person and title.
 */
import type { notifications as source } from '../en/notifications.ts';
import type { Translation } from '../message.ts';

/**
 * Use added when no person can be named, since addedBy would leave {person} without a value. The
 * item entry under shared mentions no kind, so its sentence fits whatever the title refers to. The
 * word in new is feminine to agree with notification. An unread count of 3 takes the other form
 * and reads "3 nouvelles notifications".
 */
export const notifications: Translation<typeof source> = {
  title: 'Notifications',
  unread: { one: '{count} nouvelle notification', other: '{count} nouvelles notifications' },
  new: 'nouvelle',
  markAll: 'Tout marquer comme lu',
  empty: 'Pas encore de notifications',
  failed: 'Les notifications n’ont pas pu être chargées',
  added: 'Vous faites maintenant partie de « {project} »',
  addedBy: '{person} vous a donné accès à « {project} »',
  shared: {
    skill: '{person} a partagé avec vous la compétence « {title} »',
    task_template: '{person} a partagé avec vous le modèle de tâche « {title} »',
    workflow_template: '{person} a partagé avec vous le modèle de workflow « {title} »',
    item: '{person} a partagé « {title} » avec vous',
  },
};
