/*
 * Gives the Dutch texts for the notification list: its heading and unread count, and the sentences
 * for being added to a project or receiving something shared.
 */
import type { notifications as source } from '../en/notifications.ts';
import type { Translation } from '../message.ts';

/**
 * The added text works without a {person}, which addedBy needs. Under shared, item names no kind
 * of thing, so it also reads correctly for something that is not a skill or a template. For
 * unread, 1 gives '1 nieuwe melding' and 3 gives '3 nieuwe meldingen'.
 */
export const notifications: Translation<typeof source> = {
  title: 'Meldingen',
  unread: { one: '{count} nieuwe melding', other: '{count} nieuwe meldingen' },
  new: 'nieuw',
  markAll: 'Alles als gelezen markeren',
  empty: 'Nog geen meldingen',
  failed: 'De meldingen konden niet worden geladen',
  added: 'Je bent toegevoegd aan ‘{project}’',
  addedBy: '{person} heeft je toegevoegd aan ‘{project}’',
  shared: {
    skill: '{person} heeft de vaardigheid ‘{title}’ met je gedeeld',
    task_template: '{person} heeft het taaksjabloon ‘{title}’ met je gedeeld',
    workflow_template: '{person} heeft het workflowsjabloon ‘{title}’ met je gedeeld',
    item: '{person} heeft ‘{title}’ met je gedeeld',
  },
};
