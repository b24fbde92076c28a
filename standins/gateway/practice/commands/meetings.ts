/*
 * Finds recorded meetings, shows their transcripts, and writes the summary that the runtime asks
 * for after a meeting. Transcripts are fetched page by page into one list, which is either quoted
 * in full or sorted into main points and next steps. The summary is added to an earlier one in the
 * same file, if there is one, and is also given as the reply.
 */
import { parseJson } from '../../../../main/contracts/values/json.ts';
import { recordsOf, type PlainRecord } from '../../../../main/contracts/values/records.ts';
import type { PracticeCommand } from '../command.ts';
import {
  list,
  product,
  productAnswer,
  productCommand,
  replayedCommand,
  unquote,
  type Script,
} from '../product-command.ts';

/**
 * Applies to main points and next steps separately, so a summary quotes at most twelve lines.
 */
const MAX_POINTS = 6;
const MAX_LISTED = 10;
/**
 * Matches whole words in any case, and deadlines such as “by Friday” or “by next week”.
 */
const PROMISE = /\b(?:will|shall|should|must|needs? to|let['’]s|agreed?|decided?|by (?:next \w+|\w+day))\b/i;
const TRANSCRIPT_STATES: Readonly<Record<string, string>> = {
  ready: 'transcript ready',
  in_progress: 'not transcribed yet',
  none: 'no transcript',
};

function* transcriptOf(meetingId: unknown) {
  const lines: PlainRecord[] = [];
  // Each page names the offset of the next; a missing or null one ends the loop.
  for (let offset: unknown = 0; offset !== null;) {
    const page: PlainRecord = yield product('meetings.read_transcript', { meetingId, offset });
    lines.push(...recordsOf(page['lines']));
    offset = page['nextOffset'] ?? null;
  }
  return lines;
}

function quote({ source, startSeconds, text }: PlainRecord): string {
  // Whole seconds are taken first, so 125.7 becomes 2:05. Hours are not split off: 3725 gives
  // 62:05.
  const seconds = Math.floor(Number(startSeconds));
  const time = `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`;
  return `${source === 'you' ? 'You' : 'The others'}, at ${time}: “${String(text)}”`;
}

/** It cannot understand, so it quotes: what sounds like a promise, and the longest of the other lines. */
function summaryOf(lines: readonly PlainRecord[]): string {
  const length = ({ text }: PlainRecord) => String(text).length;
  const steps = lines.filter(({ text }) => PROMISE.test(String(text))).slice(0, MAX_POINTS);
  // Promises beyond the first six land here and can still become main points.
  const others = lines.filter((line) => !steps.includes(line));
  const longest = others.toSorted((left, right) => length(right) - length(left)).slice(0, MAX_POINTS);
  // Filtering the unsorted list puts the longest lines back in the order in which they were
  // spoken.
  const points = others.filter((line) => longest.includes(line));
  return [
    '## Main points',
    list(
      points.map(quote),
      lines.length === 0 ? 'Nothing was heard in the recording.' : 'Only the steps below.',
    ),
    '## Next steps',
    list(steps.map(quote), 'None were named.'),
  ].join('\n\n');
}

/**
 * The parameters follow the groups of the pattern below, so keep both in the same order.
 */
function* summarize(meetingId: string, filePath: string, frontMatter: string): Script {
  const summary = summaryOf(yield* transcriptOf(meetingId));
  // The title is written as a JSON string in the front matter, so it is parsed to drop the quotes
  // and escapes.
  const title = String(parseJson(/^title: (.*)$/m.exec(frontMatter)?.[1] ?? ''));
  // Writing replaces the whole file, so what it holds has to be read first.
  const { output: before } = yield { tool: 'read', input: { filePath } };
  const earlier = /<content>\n([\s\S]*?)\n*<\/content>/.exec(String(before))?.[1];
  // The read output numbers its lines, so `12: Text` is turned back into `Text`. An earlier
  // summary keeps its own front matter, and the new one follows under a further heading.
  const head = earlier
    ? `${earlier.replaceAll(/^\d+: ?/gm, '').trim()}\n\n# Further recording (${meetingId})`
    : `${frontMatter}\n\n# ${title}`;
  const { output } = yield { tool: 'write', input: { filePath, content: `${head}\n\n${summary}\n` } };
  const saved = String(output).startsWith('Wrote ')
    ? `Saved as [summary.md](<${filePath}>).`
    : `It was not saved. ${String(output)}`;
  return `I am a practice model, not a real one: this summary only quotes the transcript.\n\n${summary}\n\n${saved}`;
}

/** Follows the prompt that the runtime sends after a meeting; no member types it. */
export const MEETING_SUMMARY = replayedCommand(
  'Summarize the meeting …',
  String.raw`Summarize the meeting ".*\(meetingId ([\w-]+)\).*Save the summary as "([^"]+)"[^\n]*\n(---\n.*\n---)\n.*`,
  summarize,
  (output, call) =>
    call.tool === 'read' || call.tool === 'write' ? { output } : productAnswer(output, call),
);

/**
 * Without words the query is left out and the meetings are not narrowed down.
 */
function* find(query: string) {
  const found: PlainRecord = yield product('meetings.find', {
    ...(query && { query: unquote(query) }),
    limit: MAX_LISTED,
  });
  return recordsOf(found['meetings']);
}

export const MEETING_COMMANDS: readonly PracticeCommand[] = [
  productCommand(
    'find meetings [WORDS]',
    String.raw`(?:find|list)\s+(?:my\s+)?meetings(?:\s+(.+?))?`,
    function* (query = '') {
      const lines = (yield* find(query)).map(
        ({ title, startedAt, transcript }) =>
          `${String(title)}, ${new Date(String(startedAt)).toDateString()} (${TRANSCRIPT_STATES[String(transcript)]})`,
      );
      return list(lines, 'No recorded meeting was found.');
    },
  ),
  productCommand(
    'show the transcript of MEETING',
    String.raw`(?:show|read)\s+(?:the\s+)?transcript\s+of\s+(.+?)`,
    function* (query = '') {
      // The first meeting found is the one shown.
      const [meeting] = yield* find(query);
      if (!meeting) return 'No recorded meeting was found.';
      const lines = yield* transcriptOf(meeting['meetingId']);
      return list(lines.map(quote), 'Nothing was heard in the recording.');
    },
  ),
];
