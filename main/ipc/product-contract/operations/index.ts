/*
 * Merges the operation tables of the domains into one object, keyed by operation name, from which
 * the types of the whole contract are derived. Names must differ between domains: on a clash the
 * table spread later silently replaces the earlier row.
 */
import { authOperations } from './auth.ts';
import { chatOperations } from './chat.ts';
import { homeOperations } from './home.ts';
import { memberOperations } from './member.ts';
import { peopleOperations } from './people.ts';
import { settingsOperations } from './settings.ts';
import { systemOperations } from './system.ts';
import { taskOperations } from './tasks.ts';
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
};
export type ProductOperations = typeof productOperations;
/**
 * Follows the table, so a new row in a domain extends this union by itself.
 */
export type ProductOperationName = keyof ProductOperations;
