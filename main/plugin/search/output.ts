/*
 * Turns a checkpoint into the answer of a tool call: a continuation line while work remains, the
 * rows found so far, and the progress as metadata. `finished` decides on the continuation and
 * `outcome` on the wording, so a finished search can still be called incomplete.
 */
import { SEARCH_PROGRESS_METADATA } from '../../contracts/agents/shell-results.ts';
import type { ToolResult } from '../../contracts/engine/tool.ts';
import type { SearchCheckpoint } from '../../governance/bridge.ts';

export const MAX_SHOWN_RESULTS = 100;

/** What the model reads. The continuation comes first, where cutting a long output cannot lose it. */
export function searchAnswer(checkpoint: SearchCheckpoint, continuation: string): ToolResult {
  const tool = checkpoint.query.contents ? 'grep' : 'glob';
  const next = checkpoint.finished ? '' : `Continue with ${tool}(${JSON.stringify({ continuation })}).\n`;
  return {
    output: next + searchOutput(checkpoint),
    metadata: { [SEARCH_PROGRESS_METADATA]: checkpoint.progress },
  };
}

function searchOutput({ query, results, warnings, progress }: SearchCheckpoint): string {
  const { outcome, reason, timeoutMs, filesSearched, bytesRead } = progress;
  // Rows past the limit are cut from the text only; the checkpoint keeps them.
  const found = results.slice(0, MAX_SHOWN_RESULTS).join('\n');
  if (outcome === 'complete') return found || (query.contents ? 'No matches.' : 'No files found.');
  const causes = [...warnings];
  if (reason === 'deadline') {
    causes.push(
      `Deadline reached after ${timeoutMs} ms; a pending filesystem operation may still be settling`,
    );
  }
  if (reason === 'batch_limit') causes.push('Batch complete; more files remain');
  // The joined causes win, then the bare reason code, then the general sentence.
  const why = causes.join('; ') || (reason ?? 'Saved checkpoint; more work may remain');
  return (
    `${found || 'No matches in the searched portion.'}\n(Search incomplete: ${why}. ` +
    `Searched ${filesSearched} files; ${bytesRead} bytes read. Results above are cumulative for this scan.)`
  );
}
