import { parseProjectCopyNotice } from '../../main/contracts/workspaces/project-copy-notice.ts';
import { parseWorkspaceRecoverySnapshot } from '../../main/contracts/workspaces/recovery.ts';
import { parseAchievements } from '../../main/ipc/product-contract/achievements/achievements.ts';
import { parseAchievementUnlockedEvent } from '../../main/ipc/product-contract/primitives/index.ts';
import { parseProjectMoveProgress } from '../../main/ipc/product-contract/projects/moves.ts';
import { parseRuntimeHealth } from '../../main/ipc/product-contract/system/runtime-health.ts';
import { parseUpdaterView } from '../../main/ipc/product-contract/system/updater.ts';
import { DESKTOP_IPC_CHANNELS as CHANNELS } from '../../main/ipc/records/channels.ts';
import { parseTaskLaunchNotice } from '../../main/ipc/records/task-launch-notice.ts';
import type { DesktopCalls } from '../ipc.ts';

/** What the product tells unasked. */
export function productNews({ hear }: DesktopCalls) {
  return {
    onRuntimeChanged: hear(CHANNELS.productRuntimeChanged, parseRuntimeHealth),
    onUpdaterChanged: hear(CHANNELS.productUpdaterChanged, parseUpdaterView),
    onWorkspaceRecoveryChanged: hear(CHANNELS.workspaceRecoveryChanged, parseWorkspaceRecoverySnapshot),
    onTaskLaunchNotice: hear(CHANNELS.productTaskLaunchNotice, parseTaskLaunchNotice),
    onProjectMoveProgress: hear(CHANNELS.productProjectMoveProgress, parseProjectMoveProgress),
    onProjectCopyNotice: hear(CHANNELS.productProjectCopyNotice, parseProjectCopyNotice),
    onAchievementsChanged: hear(CHANNELS.productAchievementsChanged, parseAchievements),
    onAchievementUnlocked: hear(CHANNELS.productAchievementUnlocked, parseAchievementUnlockedEvent),
  };
}
