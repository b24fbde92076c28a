/*
 * Turns line numbers that a search found into the matches an agent receives. It reads each line
 * from the record's own content, shortens it and counts its printed size against the output limit.
 * Matches keep the order in which they were found, and the first one that passes a bound ends the
 * work with what was collected before it.
 */
import {
  AgentDataBrokerError,
  type AgentDataBrokerLimits,
  type RecordReference,
} from '../../contracts/agents/data-broker.ts';
import { matchLine, type BrokerSearchMatch } from '../../contracts/agents/data-queries.ts';
import { truncateUtf8 } from '../../contracts/values/text.ts';
import { referenceOf, type SearchResult } from '../sources/source.ts';

export interface MatchedLine {
  readonly document: RecordReference & { readonly content: string };
  readonly lineNumber: number;
}

/** Takes each line from its record, so that nothing which ripgrep printed reaches an agent. */
export function collectMatches(found: readonly MatchedLine[], limits: AgentDataBrokerLimits): SearchResult {
  const linesByUri = new Map<string, readonly string[]>();
  const matches: BrokerSearchMatch[] = [];
  let room = limits.maximumSearchOutputBytes;
  for (const { document, lineNumber } of found) {
    const lines = linesByUri.get(document.logicalUri) ?? document.content.split('\n');
    linesByUri.set(document.logicalUri, lines);
    const line = lines[lineNumber - 1];
    if (line === undefined) throw new AgentDataBrokerError('integrity_failed');
    const match = {
      ...referenceOf(document),
      lineNumber,
      lineText: truncateUtf8(line, limits.maximumSearchLineBytes),
    };
    // Measures the printed form, with the line already shortened. With room for 100 bytes, matches
    // of 60 and 50 leave 40 and then -10, so only the first is returned, marked as truncated.
    room -= Buffer.byteLength(matchLine(match));
    if (room < 0 || linesByUri.size > limits.maximumSearchRecords) return { matches, truncated: true };
    matches.push(match);
  }
  return { matches, truncated: false };
}
