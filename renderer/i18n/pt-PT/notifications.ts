/*
 * European Portuguese texts for notifications about project access and shared things, with their
 * unread count.
 */
import type { notifications as source } from '../en/notifications.ts';
import type { Translation } from '../message.ts';

/**
 * `added` works without knowing who gave access, while `addedBy` needs `{person}`. In `shared`,
 * `item` names no kind, so it fits things that the other three do not describe.
 */
export const notifications: Translation<typeof source> = {
  title: 'Notificações',
  unread: { one: '{count} notificação nova', other: '{count} notificações novas' },
  new: 'nova',
  markAll: 'Marcar todas como lidas',
  empty: 'Ainda não há notificações',
  failed: 'Não foi possível carregar as notificações',
  added: 'Já faz parte de «{project}»',
  addedBy: '{person} deu-lhe acesso a «{project}»',
  shared: {
    skill: '{person} partilhou consigo a competência «{title}»',
    task_template: '{person} partilhou consigo o modelo de tarefa «{title}»',
    workflow_template: '{person} partilhou consigo o modelo de fluxo de trabalho «{title}»',
    item: '{person} partilhou «{title}» consigo',
  },
};
