/*
 * Describes two command calls, one for dependencies and one for shared workspaces, whose parsers
 * take the whole payload as the command. They differ when no service stands behind them: the first
 * throws, the second returns a failure result.
 */
import { parseDependencyCommand, parseDependencyReport } from '../../work-items/received-dependencies.ts';
import { parseSharedWorkspaceCommand } from '../../workspaces/shared-workspace-commands.ts';
import { parseSharedWorkspaceResult } from '../../workspaces/shared-workspace-results.ts';
import { optionalOperation } from './operation.ts';
import { unavailableSharedWorkspaces } from './unavailable.ts';

export const receivedItemOperations = {
  'dependencies.execute': optionalOperation(parseDependencyCommand, {
    method: 'executeDependencies',
    args: (command) => [command],
    value: parseDependencyReport,
    unserved: () => {
      // A caller has to expect an exception here, since no result object is returned.
      throw new Error('Dependency setup is unavailable');
    },
  }),
  'sharedWorkspaces.execute': optionalOperation(parseSharedWorkspaceCommand, {
    method: 'executeSharedWorkspace',
    args: (command) => [command],
    value: parseSharedWorkspaceResult,
    // This failure is marked retryable where it is built.
    unserved: () => unavailableSharedWorkspaces,
  }),
};
