import path from 'node:path';
import type { PlainRecord } from '../../contracts/values/records.ts';
import { isMissing } from '../../support/missing-file.ts';
import { assertNonCriticalPath } from './critical-paths.ts';
import { canonicalPath, isAccessDenied } from './files.ts';
import { isValidTarget, type PolicyScope } from './path-inspection.ts';
import { EXCEL_PATH_FIELDS, EXCEL_TOOLS, FILE_READING_TOOLS, SHELL_TOOLS } from './tool-sets.ts';

/** The arguments as the tool must get them. Returns the same object when nothing changes. */
export async function normalizeWorkspaceNavigation(
  scope: PolicyScope,
  tool: string,
  args: PlainRecord,
): Promise<PlainRecord> {
  // The Excel server is shared by all folders, so it cannot resolve a relative path.
  if (EXCEL_TOOLS.has(tool)) {
    const absolute = EXCEL_PATH_FIELDS.flatMap((field) => {
      const value = args[field];
      const isRelative = typeof value === 'string' && value !== '' && !path.isAbsolute(value);
      return isRelative ? [[field, path.resolve(scope.directory, value)] as const] : [];
    });
    return { ...args, ...Object.fromEntries(absolute) };
  }
  if (!SHELL_TOOLS.has(tool) && !FILE_READING_TOOLS.has(tool)) return args;
  const field = SHELL_TOOLS.has(tool) ? 'workdir' : fileTargetField(tool, args);
  const target = args[field];
  const workspace = isValidTarget(target) ? await aliasedWorkspace(scope, target) : null;
  return workspace === null ? args : { ...args, [field]: workspace };
}

/** A search reads only `path`, so a harmless `filePath` beside it must not be judged in its place. */
export function fileTargetField(tool: string, args: PlainRecord): 'filePath' | 'path' {
  return tool === 'glob' || tool === 'grep' || args['filePath'] === undefined ? 'path' : 'filePath';
}

/** The organization's own workspace, when the target is the container that holds those of all organizations. */
async function aliasedWorkspace(
  { policy, fs, directory }: PolicyScope,
  target: string,
): Promise<string | null> {
  const lexical = path.resolve(directory, target);
  const alias = policy.workspaceDirectoryAliases?.find((known) => path.resolve(known.path) === lexical);
  if (!alias) return null;
  assertNonCriticalPath(lexical);
  try {
    const container = await canonicalPath(fs, alias.path);
    const workspace = await canonicalPath(fs, alias.directory);
    assertNonCriticalPath(container);
    assertNonCriticalPath(workspace);
    const isRegistered =
      path.dirname(workspace) === container &&
      policy.scratchRoots?.some((root) => path.resolve(root) === workspace);
    return isRegistered && (await fs.stat(workspace)).isDirectory() ? workspace : null;
  } catch (error) {
    if (isMissing(error) || isAccessDenied(error)) return null;
    throw error;
  }
}
