/*
 * Lets meeting batches use the same voice controller as dictation without getting in its way. A
 * batch that finds the controller busy waits and tries again, for as long as its signal allows.
 * The deadline covers one attempt, not the waiting between attempts, and every attempt removes its
 * timer and abort listener before the next begins.
 */
import { systemScheduler, type Scheduler } from '../../support/deadline.ts';
import { sleep } from '../../support/wait.ts';
import { LocalVoiceControllerError, type LocalVoiceController } from '../../voice/controller.ts';
import type { MeetingBatchTranscriber } from './types.ts';

export const MEETING_BATCH_DEADLINE_MS = 600_000;
export const BUSY_RETRY_MS = 2_000;

class MeetingBatchTimeoutError extends Error {
  override readonly name = 'MeetingBatchTimeoutError';

  constructor(requestId: string, cause: unknown) {
    super(`Meeting transcription batch ${requestId} timed out`, { cause });
  }
}

/** Meeting batches yield to dictation, between two batches too. */
export function createVoiceControllerMeetingTranscriber({
  controller,
  scheduler = systemScheduler,
}: {
  readonly controller: Pick<LocalVoiceController, 'transcribe' | 'cancel' | 'isAwaited'>;
  readonly scheduler?: Scheduler;
}): MeetingBatchTranscriber {
  return {
    async transcribe({ requestId, pcmWav, signal }) {
      const cancel = () => controller.cancel(requestId);
      if (controller.isAwaited) await sleep(BUSY_RETRY_MS, signal, scheduler);
      for (;;) {
        // A signal that has already aborted fires no further event, so the listener below would
        // miss it.
        signal.throwIfAborted();
        let timedOut = false;
        const disarm = scheduler.schedule(MEETING_BATCH_DEADLINE_MS, () => {
          timedOut = true;
          cancel();
        });
        signal.addEventListener('abort', cancel);
        try {
          return await controller.transcribe({ requestId, pcmWav, conditionOnPreviousText: false });
        } catch (error) {
          // Reaching the deadline cancels the request, which surfaces as an ordinary failure. The
          // flag tells the two apart and has to be checked before the error itself.
          if (timedOut) throw new MeetingBatchTimeoutError(requestId, error);
          if (!(error instanceof LocalVoiceControllerError && error.code === 'busy')) throw error;
        } finally {
          disarm();
          signal.removeEventListener('abort', cancel);
        }
        await sleep(BUSY_RETRY_MS, signal, scheduler);
      }
    },
  };
}
