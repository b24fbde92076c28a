/*
 * Lists and fetches the files of a chat's project through a port. Both exported functions start
 * with projectFiles, which refuses a chat without access and stops if the request was aborted
 * while that was being checked.
 */
import { CapabilityFailure } from '../../../contracts/agents/failures.ts';
import { compareCodeUnits } from '../../../contracts/values/text.ts';
import {
  PROJECT_FILES_LIST_MAX,
  ProjectFilesFetchResultSchema,
  type ProjectFilesFetchResult,
  type ProjectFilesListResult,
} from '../../../governance/bridge.ts';
import type { ChatCall } from '../call.ts';

/**
 * A path of 60 characters counts as 100, so 5,000 such files exactly fill this budget, unless
 * PROJECT_FILES_LIST_MAX ends the list sooner.
 */
const PROJECT_FILES_LIST_CHARACTERS = 500_000;
/** What an entry takes in the answer besides its path. */
const ENTRY_CHARACTERS = 40;

async function projectFiles({ ports, scope, sessionId, signal }: ChatCall) {
  const files = ports.projectFiles;
  if (!(await files.available(scope, sessionId))) throw new CapabilityFailure('permission_denied');
  signal.throwIfAborted();
  return files;
}

export async function listProjectFiles(call: ChatCall): Promise<ProjectFilesListResult> {
  const all = await (await projectFiles(call)).list(call.scope, call.sessionId, call.signal);
  const files: ProjectFilesListResult['files'] = [];
  let characters = 0;
  // Sorted by path before the cut, so that which files are dropped does not depend on the port's
  // order.
  for (const { path, size } of all.toSorted((left, right) => compareCodeUnits(left.path, right.path))) {
    characters += path.length + ENTRY_CHARACTERS;
    // Stops at the first entry that does not fit, even if a later, shorter path would.
    if (files.length === PROJECT_FILES_LIST_MAX || characters > PROJECT_FILES_LIST_CHARACTERS) break;
    files.push({ path, size });
  }
  return { files, truncated: files.length < all.length };
}

export async function fetchProjectFiles(
  call: ChatCall,
  paths: readonly string[],
): Promise<ProjectFilesFetchResult> {
  const files = await projectFiles(call);
  return ProjectFilesFetchResultSchema.parse(
    await files.fetch(call.scope, call.sessionId, [...new Set(paths)], call.signal),
  );
}
