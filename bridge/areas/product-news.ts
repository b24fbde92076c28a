/*
 * Pairs the product's event channels with the parsers for their payloads, and adds one request for
 * copy notices that were missed. The object is flat because createDesktopApi spreads it into the
 * top level of its own, where a name used here replaces an equal one from desktopMethods, spread
 * in before it.
 */
import {
  parseMissedCopyNotices,
  parseProjectCopyNotice,
} from '../../main/contracts/workspaces/project-copy-notice.ts';
import { parseWorkspaceRecoverySnapshot } from '../../main/contracts/workspaces/recovery.ts';
import { parseAchievements } from '../../main/contracts/product-api/achievements/achievements.ts';
import { parseAchievementUnlockedEvent } from '../../main/contracts/product-api/primitives/index.ts';
import { parseProjectMoveProgress } from '../../main/contracts/product-api/projects/moves.ts';
import { parseRuntimeHealth } from '../../main/contracts/product-api/system/runtime-health.ts';
import { parseUpdaterView } from '../../main/contracts/product-api/system/updater.ts';
import { DESKTOP_IPC_CHANNELS as CHANNELS } from '../../main/contracts/ipc/channels.ts';
import { parseTaskLaunchNotice } from '../../main/contracts/ipc/task-launch-notice.ts';
import type { DesktopCalls } from '../ipc.ts';

/** What the product tells unasked. */
export function productNews({ ask, hear }: DesktopCalls) {
  // The hear calls run while this object is built, and what they return becomes the methods. The
  // ask call sits inside an arrow function so that its request goes out when the page calls it,
  // not at construction.
  return {
    onRuntimeChanged: hear(CHANNELS.productRuntimeChanged, parseRuntimeHealth),
    onUpdaterChanged: hear(CHANNELS.productUpdaterChanged, parseUpdaterView),
    onWorkspaceRecoveryChanged: hear(CHANNELS.workspaceRecoveryChanged, parseWorkspaceRecoverySnapshot),
    onTaskLaunchNotice: hear(CHANNELS.productTaskLaunchNotice, parseTaskLaunchNotice),
    onProjectMoveProgress: hear(CHANNELS.productProjectMoveProgress, parseProjectMoveProgress),
    onProjectCopyNotice: hear(CHANNELS.productProjectCopyNotice, parseProjectCopyNotice),
    /** Each is answered once. */
    missedCopyNotices: () => ask(CHANNELS.productMissedCopyNotices, parseMissedCopyNotices),
    onAchievementsChanged: hear(CHANNELS.productAchievementsChanged, parseAchievements),
    onAchievementUnlocked: hear(CHANNELS.productAchievementUnlocked, parseAchievementUnlockedEvent),
  };
}
