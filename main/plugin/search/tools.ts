/*
 * Declares the two search tools that the model sees and passes their calls on to one `searches`
 * object, told apart by name. Both share the continuation arguments and the wording of the limits,
 * so a change to either reaches both tools. The code here only describes and validates; scanning,
 * saved progress and time limits are left to `searches`.
 */
import { z } from 'zod';
import { tool, type ToolDefinition } from '../../contracts/engine/tool.ts';
import type { FileSearches } from './searches.ts';

const bounds = (verb: string, roots: string) =>
  `Ordinary folders inside and outside the workspace can be ${verb} without approval. ${roots} require approval. ` +
  'Critical paths, unapproved sensitive subtrees and links outside the search root are omitted. ' +
  'Results are bounded; incomplete batches return cumulative results and a continuation. ' +
  'Continue using only continuation and optional timeout_ms; do not repeat the original query. ' +
  'Use continuation with inspect:true to read saved progress without scanning, including after a lost response. ' +
  'timeout_ms defaults to 30000 and is capped at 120000. Never treat an incomplete search as exhaustive.';

/**
 * Optional but not empty: a missing value passes, while '' is refused.
 */
const text = (description: string) => z.string().min(1).describe(description).optional();

/**
 * A continuation repeats no query, so the schema cannot demand a pattern: `{}` passes it as well
 * as `{continuation, inspect: true}`. `timeout_ms` takes any positive integer, 150000 included;
 * neither the default nor the cap named in the description is applied at this point.
 */
const shared = {
  continuation: text('From an incomplete answer of the same tool.'),
  inspect: z.boolean().describe('With a continuation: show its saved results without scanning.').optional(),
  path: text('Where to search: absolute, or relative to the working folder, which is the default.'),
  timeout_ms: z.int().positive().optional(),
};

export function createSearchTools(searches: FileSearches): Record<string, ToolDefinition> {
  return {
    glob: tool({
      description:
        'Find file names with a glob pattern, newest files first. Base-name patterns such as *.md match at every ' +
        `depth; patterns with a slash are relative to the search root. ${bounds('explored', 'Sensitive search roots')}`,
      args: { pattern: text('The glob. Required unless you continue.'), ...shared },
      execute: (args, context) => searches.call('glob', args, context),
    }),
    grep: tool({
      description:
        'Search file contents with ripgrep regular expressions, newest files first. The optional include is a ' +
        'file-name glob (*.md matches Markdown files at every depth). Inline flags such as (?i) work; look-around ' +
        `and backreferences do not. ${bounds('searched', 'Sensitive roots')}`,
      args: {
        pattern: text('The regular expression. Required unless you continue.'),
        include: text('Search only files that match this glob.'),
        ...shared,
      },
      execute: (args, context) => searches.call('grep', args, context),
    }),
  };
}
