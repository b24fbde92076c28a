import { LEARNING_GUIDE_CHANGED_CHANNEL, LEARNING_GUIDE_CHANNEL } from '../../main/contracts/ipc/channels.ts';
import {
  parseLearningGuideSnapshot,
  type LearningGuideRequest,
} from '../../main/contracts/ipc/learning-guide.ts';
import { invokeAndValidate, type DesktopCalls, type Messaging } from '../ipc.ts';

/** Questions about the article that the member reads. */
export function learningMethods(messaging: Messaging, { hear }: DesktopCalls) {
  return {
    /** Null once a conversation is closed, or when there is none to stop. */
    invoke: (request: LearningGuideRequest) =>
      invokeAndValidate(messaging, LEARNING_GUIDE_CHANNEL, request, (value) =>
        value === null ? null : parseLearningGuideSnapshot(value),
      ),
    onChanged: hear(LEARNING_GUIDE_CHANGED_CHANNEL, parseLearningGuideSnapshot),
  };
}
