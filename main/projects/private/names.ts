import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { OpaqueWorkspaceHandleId } from '../../contracts/harness/identifiers.ts';
import { firstCodePoints } from '../../contracts/values/text.ts';
import { sha256 } from '../../support/digest.ts';

const MAX_FOLDER_NAME_LENGTH = 80;
const RESERVED_NAME = /^(?:con|prn|aux|nul|(?:com|lpt)[0-9¹²³])(?:\..*)?$/i;

/** A name that every file system takes for a folder; null when nothing usable is left. */
export function safeFolderName(text: string | null): string | null {
  const cleaned = (text ?? '')
    .normalize('NFC')
    .replace(/\s+/g, ' ')
    .replace(/[<>:"/\\|?*\p{Cc}]/gu, '-')
    .trim()
    .replace(/^\.+/, '');
  const name = firstCodePoints(cleaned, MAX_FOLDER_NAME_LENGTH).replace(/[. ]+$/, '');
  return name === '' || RESERVED_NAME.test(name) ? null : name;
}

// Every device computes these two and compares them with what others wrote, so the labels must never change.

export function folderOwner(scope: LocalDataScope): string {
  return memberDigest('ostrel.private-project.owner.v1', scope);
}

export function privateProjectWorkspaceHandleId(scope: LocalDataScope): OpaqueWorkspaceHandleId {
  const digest = memberDigest('ostrel.private-project.workspace.v1', scope);
  return `workspace_private_${digest.slice(0, 40)}` as OpaqueWorkspaceHandleId;
}

function memberDigest(label: string, { accountId, organizationId }: LocalDataScope): string {
  return sha256(JSON.stringify([label, accountId.toLowerCase(), organizationId.toLowerCase()]));
}
