import path from 'node:path';
import { sha256 } from './digest.ts';

/** Names folders on members' disks: never change it. */
const ACCOUNT_KEY_TAG = 'ostrel-plan-account';

/** Keeps account and organization ids out of folder names. */
export function accountKey(id: string): string {
  return sha256(`${ACCOUNT_KEY_TAG}\0${id.toLowerCase()}`).slice(0, 32);
}

/** Holds one member's sign-ins, chat records and snapshots. */
export function planAccountFolder(userDataPath: string, accountId: string): string {
  return path.join(userDataPath, 'plan-accounts', accountKey(accountId));
}
