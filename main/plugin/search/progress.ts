/*
 * Limits how often a search's progress is sent. The returned function stores the newest value and
 * starts one sending loop if none runs; values that come in while the loop waits replace each
 * other.
 */
import type { LocalSearchProgress } from '../../contracts/agents/search-progress.ts';
import type { ToolContext } from '../../contracts/engine/tool.ts';
import { sleep } from '../../support/wait.ts';
import type { RequestCapability } from '../bridge/client.ts';

const REPORT_INTERVAL_MS = 200;

/** Shows a search's latest progress on its card. One that ends quickly reports nothing; its result says it all. */
export function progressReporter(request: RequestCapability, context: ToolContext, signal: AbortSignal) {
  const call = { sessionId: context.sessionID, messageId: context.messageID, callId: context.callID };
  let latest: LocalSearchProgress | undefined;
  let sequence = 0;
  let isSending = false;

  async function sendLatest(): Promise<void> {
    while (latest) {
      await sleep(REPORT_INTERVAL_MS, signal);
      const progress = latest;
      // Cleared before the request, so that a value arriving during it keeps the loop going for
      // another round.
      latest = undefined;
      sequence += 1;
      await request({ action: 'local_search.progress', ...call, sequence, progress }, signal);
    }
  }

  return (progress: LocalSearchProgress): void => {
    latest = progress;
    if (isSending) return;
    isSending = true;
    // A failed or aborted report must not fail the search, and a later one can start the loop
    // again.
    void sendLatest()
      .catch(() => undefined)
      .finally(() => (isSending = false));
  };
}
