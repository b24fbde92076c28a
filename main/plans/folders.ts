/*
 * Names the member that a plan tool runs for, and derives the folders below the user data folder.
 */
import path from 'node:path';
import type { PlanCliId } from '../contracts/ipc/plan-providers.ts';
import { planAccountFolder } from '../support/plan-account-folder.ts';

export interface PlanAccount {
  readonly accountId: string;
  readonly organizationId: string;
  readonly userName: string;
}

export function planToolsFolder(userDataPath: string): string {
  return path.join(userDataPath, 'plan-tools');
}

/** Where the tool keeps this member's sign-in. */
export function planConfigFolder(userDataPath: string, accountId: string, id: PlanCliId): string {
  // Separate for each member and each tool, so one member's sign-in is not picked up by another's
  // agent.
  return path.join(planAccountFolder(userDataPath, accountId), id);
}
