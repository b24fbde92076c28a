import { COMPUTER_SERVER_NAME, COMPUTER_TOOLS } from '../../contracts/agents/toolsets.ts';
import type { ToolHookResult } from '../../contracts/engine/plugin.ts';
import { fieldsOf, isPlainRecord } from '../../contracts/values/records.ts';

const EFFECT_VERDICTS: ReadonlyMap<unknown, string> = new Map([
  ['unverifiable', 'Not confirmed: the action was sent, but nothing showed that the app acted on it.'],
  ['suspected_noop', 'Probably did nothing: the window looked the same afterwards.'],
  ['partial', 'Only partly done.'],
  ['refused', 'Refused: nothing was sent.'],
]);

/** The elements tree comes as structured content only, which a model never sees. */
export function readableComputerArguments(args: Record<string, unknown>): void {
  for (const fields of [args, args['observe']]) {
    if (isPlainRecord(fields) && fields['tree_format'] === 'elements')
      Object.assign(fields, { tree_format: 'markdown' });
  }
}

/** Puts in front of the result what the driver tells only in its structured content. */
export function annotateComputerResult(result: ToolHookResult): void {
  const { content, structuredContent } = result;
  if (!Array.isArray(content)) return;
  const { effect, hint: givenHint, next_call: next } = fieldsOf(structuredContent);
  const verdict = EFFECT_VERDICTS.get(effect);
  const hint = typeof givenHint === 'string' ? givenHint.trim() : '';
  if (!verdict && !hint) return;
  const first = content.map(fieldsOf).find((item) => item['type'] === 'text');
  // The driver's check mark means "sent", and would contradict the verdict.
  if (verdict && typeof first?.['text'] === 'string')
    Object.assign(first, { text: first['text'].replace(/^✅\s*/, '') });
  content.unshift({ type: 'text', text: [verdict, hint, nextCall(next)].filter(Boolean).join(' ') });
}

function nextCall(next: unknown): string | undefined {
  const { tool, arguments: args } = fieldsOf(next);
  const known = COMPUTER_TOOLS.find((name) => name === tool);
  return known && `Next: ${COMPUTER_SERVER_NAME}_${known}(${JSON.stringify(fieldsOf(args))})`;
}
