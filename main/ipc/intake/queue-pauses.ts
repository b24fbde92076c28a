import { chatScopeRef, type ScopedRecorder } from './chat-scope.ts';

export interface QueuePauseChange {
  readonly sessionId: string;
  readonly paused: boolean;
  /** The messages that wait in the queue. */
  readonly queuedMessages: number;
}

export function createQueuePauseRecorder(recorder: ScopedRecorder): (change: QueuePauseChange) => void {
  return ({ sessionId, paused, queuedMessages }) => {
    try {
      recorder.record({
        level: 'info',
        component: 'chat-queue',
        code: paused ? 'queue.paused' : 'queue.resumed',
        attributes: { scopeRef: chatScopeRef(recorder, sessionId), queuedMessages },
      });
    } catch {
      // The queue goes on without its record.
    }
  };
}
