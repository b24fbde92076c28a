/*
 * Works out which tools a script uses, either from the program text before it runs or from the
 * JSON it printed afterwards. Names found in code carry a null count, while names from a result
 * carry a real one. Both ways apply the same name pattern and return at most 20 entries.
 */
import { parseJson } from '../../contracts/values/json.ts';
import { isWholeNumberWithin } from '../../contracts/values/records.ts';
import { recordOf } from './fields.ts';
import type { ScriptToolCall } from './records.ts';

const MAX_SCRIPT_TOOL_CALLS = 20;
const MAX_SCRIPT_CALL_COUNT = 10_000;
const TOOL_NAME = /^[\w-]{1,160}$/;
/**
 * The lookbehind skips `mytools.x` and `a.tools.x`. The backreference makes a bracketed name end
 * with the quote it began with.
 */
const CODE_TOOL_PATTERN = /(?<![\w$.])tools\s*(?:\.\s*([A-Za-z_$][\w$]*)|\[\s*(['"`])([\w-]{1,160})\2\s*\])/g;

/** The tools that a program names, before anything ran. */
export function scriptCodeToolCalls(code: string): ScriptToolCall[] {
  const names = new Set<string>();
  for (const match of code.matchAll(CODE_TOOL_PATTERN)) {
    const name = match[1] ?? match[3] ?? '';
    if (TOOL_NAME.test(name)) names.add(name);
    if (names.size === MAX_SCRIPT_TOOL_CALLS) break;
  }
  return Array.from(names, (name) => ({ name, count: null }));
}

/** The tools that a script did call; undefined when its result does not say. */
export function scriptResultToolCalls(output: string): ScriptToolCall[] | undefined {
  const calls = recordOf(parseJson(output))?.toolCalls;
  const counts = new Map<string, number>();
  if (Array.isArray(calls)) {
    // A list is tallied, so `['a', 'b', 'a']` gives a 2 and b 1.
    for (const name of calls) if (typeof name === 'string') counts.set(name, (counts.get(name) ?? 0) + 1);
  } else {
    const record = recordOf(calls);
    if (!record) return undefined;
    for (const [name, count] of Object.entries(record)) {
      if (isWholeNumberWithin(count, 1, Infinity)) counts.set(name, count);
    }
  }
  return [...counts]
    .filter(([name]) => TOOL_NAME.test(name))
    .slice(0, MAX_SCRIPT_TOOL_CALLS)
    .map(([name, count]) => ({ name, count: Math.min(count, MAX_SCRIPT_CALL_COUNT) }));
}
