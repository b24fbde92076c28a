/*
 * Merges the rows of all domains into one table keyed by operation name, and derives the table's
 * types from it. The names carry their domain as a prefix, which keeps the spreads apart; if two
 * domains used the same name, the later spread would replace the earlier row.
 */
import { achievementOperations } from './achievements.ts';
import { authOperations } from './auth.ts';
import { automationOperations } from './automations.ts';
import { boardOperations } from './boards.ts';
import { chatOperations } from './chat.ts';
import { homeOperations } from './home.ts';
import { integrationOperations } from './integrations.ts';
import { libraryOperations } from './library.ts';
import { mailAndMeetingOperations } from './mail-and-meetings.ts';
import { memberOperations } from './member.ts';
import { notificationOperations } from './notifications.ts';
import { peopleOperations } from './people.ts';
import { projectOperations } from './projects.ts';
import { receivedItemOperations } from './received-items.ts';
import { settingsOperations } from './settings.ts';
import { systemOperations } from './system.ts';
import { taskOperations } from './tasks.ts';
import { templateOperations } from './templates.ts';
import { workflowOperations } from './workflows.ts';

/** Everything that the product window may ask for. Each domain defines its own rows. */
export const productOperations = {
  ...homeOperations,
  ...peopleOperations,
  ...systemOperations,
  ...authOperations,
  ...taskOperations,
  ...workflowOperations,
  ...memberOperations,
  ...settingsOperations,
  ...chatOperations,
  ...boardOperations,
  ...automationOperations,
  ...projectOperations,
  ...libraryOperations,
  ...templateOperations,
  ...receivedItemOperations,
  ...integrationOperations,
  ...achievementOperations,
  ...notificationOperations,
  ...mailAndMeetingOperations,
};
/**
 * Taken from the value so that each row keeps its literal method name and presence.
 * ProductOperationMethods selects on both, and a broad annotation on the table would lose them.
 */
export type ProductOperations = typeof productOperations;
/**
 * The union of the table's keys, so a new row extends it by itself.
 */
export type ProductOperationName = keyof ProductOperations;
