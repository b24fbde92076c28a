/*
 * Repairs finished compaction summaries that have no visible text before the messages go to the
 * model. It looks through the reasoning parts for a complete set of summary headings, turns the
 * match into a text part and tries to store it. If none matches, it adds a note that the summary
 * is missing. Either outcome is reported to the cache event tracker once for each message,
 * although the hook runs again on later requests.
 */
import type { PromptCachePluginEvent } from '../../contracts/agents/model-call-headers.ts';
import type { EngineMessage, EngineTextPart } from '../../contracts/engine/parts.ts';
import { COMPACTION_SUMMARY_HEADINGS, type Hooks } from '../../contracts/engine/plugin.ts';
import { BoundedSet } from '../../contracts/values/recent-map.ts';
import { deadlineSignal } from '../../support/deadline.ts';
import { SharedRuns } from '../../support/shared-runs.ts';
import type { PluginContext } from '../entry/context.ts';

const MAX_NOTED = 1024;
const SAVE_DEADLINE_MS = 10_000;

const SUMMARY_MISSING_NOTE =
  "No summary is available for the earlier part of this conversation: it was removed from your context to make room, and writing its summary failed. Don't rely on details from before this point. Re-read the files or re-check the results you need, and ask the user only for what you can't find.";

/** Some models write a compaction's summary into their reasoning and answer nothing, which would empty the chat's memory. */
export function createSummaryRescueHooks({ client, cacheEvents }: PluginContext): Hooks {
  const noted = new BoundedSet<string>(MAX_NOTED);
  const saves = new SharedRuns<unknown>();

  function report({ id, sessionID }: EngineMessage['info'], event: PromptCachePluginEvent): void {
    // The set is bounded, so a message that has dropped out of it may be reported again.
    if (!noted.has(id)) cacheEvents.note(sessionID, event);
    noted.add(id);
  }

  async function rescue({ info, parts }: EngineMessage): Promise<void> {
    const { id: messageID, sessionID } = info;
    // Goes from the latest part to the earliest on a copy, while the index still gives the place
    // in the original list.
    for (const [index, part] of [...parts.entries()].toReversed()) {
      if (part.type !== 'reasoning') continue;
      const text = summaryInThinking(part.text);
      if (text === undefined) continue;
      // Keeps the reasoning part's ids, so the update below replaces that part in storage instead
      // of adding another.
      const rescued: EngineTextPart = {
        ...part,
        type: 'text',
        text,
        metadata: { ostrel: { recoveredFrom: 'reasoning' } },
      };
      // Replaced in memory before the save, so this request carries the summary even if saving
      // fails or reaches its 10-second deadline.
      parts[index] = rescued;
      report(info, 'summary_recovered');
      const save = async (signal: AbortSignal) =>
        client.part?.update({ body: rescued, signal, throwOnError: true });
      // When this fails, the next request rescues the summary again.
      await saves.join(part.id, save, deadlineSignal(SAVE_DEADLINE_MS)).catch(() => undefined);
      return;
    }
    // Derived from the message id, so the note has the same id each time it is added. It is not
    // saved here, so later requests add it again.
    const id = `${messageID}_summary_missing`;
    parts.push({ id, sessionID, messageID, type: 'text', synthetic: true, text: SUMMARY_MISSING_NOTE });
    report(info, 'summary_missing');
  }

  return {
    async 'experimental.chat.messages.transform'(_input, { messages }) {
      for (const message of messages.filter(isEmptySummary)) await rescue(message);
    },
  };
}

function isEmptySummary({ info, parts }: EngineMessage): boolean {
  // A summary without a finish reason may still be in progress, and one with an error has failed,
  // so neither is touched.
  const isFinishedSummary =
    info.role === 'assistant' && info.summary === true && Boolean(info.finish) && !info.error;
  return isFinishedSummary && !parts.some((part) => part.type === 'text' && part.text.trim() !== '');
}

/** From the last opening heading that all other headings follow in order, to the end of the text. */
function summaryInThinking(reasoning: string): string | undefined {
  const lines = reasoning.split('\n');
  let start = lines.length;
  for (const heading of COMPACTION_SUMMARY_HEADINGS.toReversed()) {
    // Searches backwards for each heading above the one found before. With headings A and B and
    // lines A, B, A, x, B, it finds B at 4, then A at 2, so the earlier draft is skipped. Trailing
    // spaces are ignored, but an indented heading does not match.
    start = lines.slice(0, start).findLastIndex((line) => line.trimEnd() === heading);
    if (start < 0) return undefined;
  }
  return lines.slice(start).join('\n').trim();
}
