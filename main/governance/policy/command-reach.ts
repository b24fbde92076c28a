import path from 'node:path';
import type { CommandReach } from '../../support/command-sandbox.ts';
import { isWithin } from '../../support/contained-path.ts';
import type { PathInspection, PolicyScope } from './path-inspection.ts';

/** Whether only a card of its own can let a command have this target: no grant for a program reaches so far. */
export function needsOwnCard(scope: PolicyScope, target: PathInspection, sessionId?: string): boolean {
  const { policy, ownAttachments } = scope;
  const { commandPlaces: places, programRoots = [] } = policy;
  if (!places) return false;
  const reaches = (roots: readonly string[]) =>
    target.approvalBoundaries.some((boundary) => roots.includes(boundary));
  const isShown =
    policy.readOnlyRoots.some((root) => isWithin(root, target.path)) ||
    (sessionId !== undefined && ownAttachments?.has(sessionId, target.path));
  return (
    reaches([...places.startup, ...programRoots]) ||
    (!isShown && reaches([...places.application, ...places.hidden]))
  );
}

/** What a command may see and change, after its targets were allowed. */
export function commandReach(
  { policy, directory: folder, sessionFiles, ownAttachments }: Omit<PolicyScope, 'fs'>,
  targets: readonly PathInspection[],
  sessionId: string,
): CommandReach | undefined {
  const places = policy.commandPlaces;
  if (!places) return undefined;
  const { application, fixed, hidden, startup, open } = places;
  const attachments = ownAttachments?.of(sessionId) ?? [];
  const { programRoots = [] } = policy;
  const readable = [...policy.readOnlyRoots, ...programRoots, ...attachments];
  const allowed = targets.flatMap(({ path: target, directory, approvalBoundaries }) => {
    // A folder that holds all of the application's data stays closed, whatever was approved in it.
    if (approvalBoundaries.length === 0 || application.some((root) => isWithin(target, root))) return [];
    const isSingle = directory || [...startup, ...attachments].includes(target);
    // Programs replace a file by a new one, which takes its folder.
    return isSingle || !readable.some((root) => isWithin(root, target)) ? [target] : [path.dirname(target)];
  });
  return {
    fixed,
    hidden: [...application, ...hidden],
    readable,
    writable: [
      // File tools reach more of the agent's own folders than commands do.
      ...(policy.scratchRoots ?? []).filter((root) => !hidden.includes(root)),
      ...(sessionFiles ? [sessionFiles.directory] : []),
      ...open,
      ...(programRoots.some((root) => isWithin(root, folder)) ? [folder] : []),
      ...allowed,
    ],
    startup: startup.filter((place) => !allowed.some((root) => isWithin(root, place))),
  };
}
