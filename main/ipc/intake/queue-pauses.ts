/*
 * Turns the pausing or resuming of a chat's queue into an info record that carries a scope
 * reference for the session.
 */
import type { QueuePauseChange } from '../../harness-state/application.ts';
import { chatScopeRef, type ScopedRecorder } from './chat-scope.ts';

export function createQueuePauseRecorder(recorder: ScopedRecorder): (change: QueuePauseChange) => void {
  return ({ sessionId, paused, queuedMessages }) => {
    // Making the reference is inside the `try` as well, so its failure is swallowed like that of
    // the recorder.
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
