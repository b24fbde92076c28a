import { isUuid } from '../../contracts/values/identifiers.ts';
import { invalidArgument } from './replies.ts';
import { isPositiveInteger } from './row-values.ts';

/** Arguments are checked before anything is sent; `label` names the one at fault. */
export function checkedId(value: string, label: string): string {
  if (isUuid(value)) return value;
  throw invalidArgument(`${label} is invalid.`);
}

/** For where something new is to go. */
export function checkedProjectId(projectId: string): string {
  return checkedId(projectId, 'Target project');
}

export function checkedRevision(value: number, label: string): number {
  if (isPositiveInteger(value)) return value;
  throw invalidArgument(`${label} is invalid.`);
}

/** UUIDs name the same thing in either letter case. */
export function isSameId(left: string, right: string): boolean {
  return left.toLowerCase() === right.toLowerCase();
}
