import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { sha256 } from '../../support/digest.ts';

// Derived from the launch, so that a step repeated after a crash repeats the same request.

export function taskAgentMessageId(launchId: string): string {
  return `msg_${launchId.replaceAll('-', '')}`;
}

export function launchSessionId(scope: LocalDataScope, taskId: string, launchId: string): string {
  return `ses_${sha256(JSON.stringify(['task-launch', scope.accountId, scope.organizationId, taskId, launchId]))}`;
}

export function cleanupKey(launchId: string): string {
  return `cleanup:${launchId}`;
}
