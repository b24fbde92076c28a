/*
 * Converts an internal copy notice into the form the window gets: `accountId` becomes `userId`,
 * three path lists are cut to a common maximum, and the remaining fields pass through.
 */
import {
  MAX_PROJECT_COPY_NOTICE_PATHS,
  type ProjectCopyNotice,
} from '../../contracts/workspaces/project-copy-notice.ts';
import type { CopyNotice } from '../../projects/cloud.ts';

const firstPaths = (paths: readonly string[]) => paths.slice(0, MAX_PROJECT_COPY_NOTICE_PATHS);

export function copyNoticeView({
  accountId,
  sideBySide,
  notSent,
  failed,
  ...project
}: CopyNotice): ProjectCopyNotice {
  return {
    ...project,
    userId: accountId,
    sideBySide: firstPaths(sideBySide),
    notSent: firstPaths(notSent),
    failed: firstPaths(failed),
  };
}
