/*
 * Supplies the Spanish texts of the notification list, including who shared what with the user.
 */
import type { notifications as source } from '../en/notifications.ts';
import type { Translation } from '../message.ts';

/**
 * "nueva" is feminine to agree with "notificación". Titles and project names stand in «», where
 * English uses curly quotes. The kind of thing comes before its title, as in "la habilidad
 * «{title}»".
 */
export const notifications: Translation<typeof source> = {
  title: 'Notificaciones',
  unread: { one: '{count} notificación nueva', other: '{count} notificaciones nuevas' },
  new: 'nueva',
  markAll: 'Marcar todas como leídas',
  empty: 'Aún no hay notificaciones',
  failed: 'No se pudieron cargar las notificaciones',
  added: 'Te han añadido a «{project}»',
  addedBy: '{person} te ha añadido a «{project}»',
  shared: {
    skill: '{person} ha compartido contigo la habilidad «{title}»',
    task_template: '{person} ha compartido contigo la plantilla de tarea «{title}»',
    workflow_template: '{person} ha compartido contigo la plantilla de flujo de trabajo «{title}»',
    item: '{person} ha compartido contigo «{title}»',
  },
};
