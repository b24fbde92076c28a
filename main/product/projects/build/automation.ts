/*
 * Turns one automation of a project into the entry that the process map shows for it. Ownership is
 * settled once by comparing canonical ids; it then decides whether the check is included, whether
 * the entry counts as the member's, and where the member's own approval state is looked up first.
 * The task is found by the caller and passed through, null when there is none to show.
 */
import type { BuildAutomation, BuildTask } from '../../../contracts/boards/build-overview.ts';
import { cutWhole } from '../../../contracts/values/text.ts';
import type { ProjectAutomation } from '../../../repositories/projects.ts';
import { canonical } from './library.ts';

export function buildAutomation(
  automation: ProjectAutomation,
  task: BuildTask | null,
  userId: string,
): BuildAutomation {
  const { id, revision, title, ownerName, runMode, editable, active, schedule, timeZone } = automation;
  const isOwn = canonical(automation.ownerId) === canonical(userId);
  const check = isOwn ? automation.check : undefined;
  return {
    id,
    revision,
    title: cutWhole(title, 512),
    ownerName: cutWhole(ownerName, 240),
    runMode,
    mine: isOwn || runMode === 'each_member',
    editable,
    active,
    schedule: { ...schedule },
    timeZone,
    nextRunAt: automation.nextRunAt,
    task,
    check: check
      ? {
          mode: check.mode,
          tools: [...check.tools],
          startFrom: check.startFrom,
          consecutiveFailures: check.consecutiveFailures,
        }
      : null,
    runnerApproval: runnerApproval(automation, userId, isOwn),
  };
}

/** Whom the automation still waits for: first the member, then whoever declined, then whoever has not answered. */
function runnerApproval(
  automation: ProjectAutomation,
  userId: string,
  isOwn: boolean,
): NonNullable<BuildAutomation['runnerApproval']> | null {
  const runners = automation.runnerApprovals?.runners ?? [];
  const isMember = (runner: { readonly userId: string }) => canonical(runner.userId) === canonical(userId);
  // For an owner the automation's own approval state wins, and the runner list is asked only when
  // that state is absent.
  const own = (isOwn ? automation.approval?.state : undefined) ?? runners.find(isMember)?.state;
  if (own === 'waiting' || own === 'declined') {
    // With 'each_member' the member reviews their own copy. Without a copy the key reviewId is
    // left out instead of being set to undefined.
    const reviewId = automation.runMode === 'each_member' ? automation.ownCopy?.id : automation.id;
    return { state: own, you: true, names: [], ...(reviewId !== undefined && { reviewId }) };
  }
  // The first state with a match ends the search, so one runner who declined hides those still
  // waiting.
  for (const state of ['declined', 'waiting'] as const) {
    const others = runners.filter((runner) => runner.state === state && !isMember(runner));
    if (others.length > 0) return { state, you: false, names: others.map(({ name }) => name) };
  }
  return null;
}
