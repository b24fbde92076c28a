/** What this device keeps of automations, in its durable state. */
export type { Occurrence } from './automations/rows.ts';
export { AutomationResolutionConflict, AutomationStore } from './automations/store.ts';
