/*
 * Passes the window's learning guide requests to the guide, and its snapshots back as answers and
 * as pushed changes. The sender check, parsing and handling share one try block, so a failure in
 * any of them becomes an envelope with a fixed message.
 */
import { ipcFailure, ipcSuccess } from '../../contracts/ipc/envelope.ts';
import { LEARNING_GUIDE_CHANGED_CHANNEL, LEARNING_GUIDE_CHANNEL } from '../../contracts/ipc/channels.ts';
import {
  LearningGuideContractError,
  LearningGuideError,
  parseLearningGuideRequest,
  type LearningGuideRequest,
  type LearningGuideSnapshot,
} from '../../contracts/ipc/learning-guide.ts';
import type { Source } from '../../contracts/values/listeners.ts';
import type { WindowChannels } from './channels.ts';

/** Answers questions about the article that the member reads. */
export interface LearningGuide {
  /**
   * Null is a valid result and reaches the window as a success.
   */
  handle(request: LearningGuideRequest): Promise<LearningGuideSnapshot | null>;
  readonly subscribe: Source<LearningGuideSnapshot>;
}

export function registerLearningGuideIpc(channels: WindowChannels, guide: LearningGuide): void {
  channels.handleFreely(LEARNING_GUIDE_CHANNEL, async (value, sender) => {
    try {
      channels.assertSender(sender);
      return ipcSuccess(await guide.handle(parseLearningGuideRequest(value)));
    } catch (error) {
      return failureOf(error);
    }
  });
  channels.follow(LEARNING_GUIDE_CHANGED_CHANNEL, (listener) => guide.subscribe(listener));
}

/**
 * Only 'busy' becomes a conflict, which tells the window that an answer is still under way. A
 * refused sender, or a guide error with another code, ends at the last line.
 */
function failureOf(error: unknown) {
  if (error instanceof LearningGuideContractError) {
    return ipcFailure('invalid-request', 'The learning guide request was invalid.');
  }
  if (error instanceof LearningGuideError && error.code === 'busy') {
    return ipcFailure('conflict', 'The guide is still answering.');
  }
  return ipcFailure('harness-unavailable', 'The learning guide is unavailable.');
}
