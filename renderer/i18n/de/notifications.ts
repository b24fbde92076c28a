/*
 * Supplies the German wording for the list of notifications, about joining a project or receiving
 * a shared item.
 */
import type { notifications as source } from '../en/notifications.ts';
import type { Translation } from '../message.ts';

/**
 * The shared sentences are written out per kind because the article follows the noun: "den Skill"
 * but "die Aufgabenvorlage". The entry item avoids a noun, so it fits a title of any kind.
 */
export const notifications: Translation<typeof source> = {
  title: 'Mitteilungen',
  unread: { one: '{count} neue Mitteilung', other: '{count} neue Mitteilungen' },
  new: 'neu',
  markAll: 'Alle als gelesen markieren',
  empty: 'Noch keine Mitteilungen',
  failed: 'Die Mitteilungen konnten nicht geladen werden',
  added: 'Sie wurden zu „{project}“ hinzugefügt',
  addedBy: '{person} hat Sie zu „{project}“ hinzugefügt',
  shared: {
    skill: '{person} hat den Skill „{title}“ mit Ihnen geteilt',
    task_template: '{person} hat die Aufgabenvorlage „{title}“ mit Ihnen geteilt',
    workflow_template: '{person} hat die Workflow-Vorlage „{title}“ mit Ihnen geteilt',
    item: '{person} hat „{title}“ mit Ihnen geteilt',
  },
};
