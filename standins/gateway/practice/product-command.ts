import { PRODUCT_TOOLS, type ProductMcpToolName } from '../../../main/contracts/agents/product-tools.ts';
import { parseJson } from '../../../main/contracts/values/json.ts';
import { fieldsOf, recordsOf, type PlainRecord } from '../../../main/contracts/values/records.ts';
import type { PracticeCall, PracticeCommand } from './command.ts';

/** Yields each call, is resumed with that call's `data`, and returns what the model says at the end. */
export type Script = Generator<PracticeCall, string, PlainRecord>;

export function product(name: ProductMcpToolName, input: PracticeCall['input'] = {}): PracticeCall {
  return { tool: PRODUCT_TOOLS[name].runtimeName, input };
}

export function loadToolset(id: string): PracticeCall {
  return { tool: 'load_capabilities', input: { ids: [`toolset:${id}`] } };
}

export const unquote = (text: string) => text.trim().replace(/^["“](.*)["”]$/s, '$1');

export function list(lines: readonly string[], none: string): string {
  return lines.map((line) => `- ${line}`).join('\n') || none;
}

/** Runs the script anew over the results so far. `read` returns what it is resumed with, or the sentence that ends it. */
export function replayedCommand(
  usage: string,
  source: string,
  script: (...words: string[]) => Script,
  read: (result: string, call: PracticeCall) => PlainRecord | string,
): PracticeCommand {
  const replay = (words: readonly string[], results: readonly string[]) => {
    const run = script(...words);
    const calls: PracticeCall[] = [];
    let step = run.next();
    while (!step.done) {
      const result = results[calls.length];
      calls.push(step.value);
      const answer = result === undefined ? '' : read(result, step.value);
      if (typeof answer === 'string') return { calls, report: answer };
      step = run.next(answer);
    }
    return { calls, report: step.value };
  };
  return {
    usage,
    pattern: new RegExp(String.raw`^${source}[.?]?$`, 'is'),
    calls: (words, results) => replay(words, results).calls,
    report: (words, results) => replay(words, results).report,
  };
}

/** A command over the product's tools. It stops at the first call that is refused, and says why. */
export function productCommand(
  usage: string,
  source: string,
  script: (...words: string[]) => Script,
): PracticeCommand {
  return replayedCommand(usage, source, script, productAnswer);
}

/** The call's `data`, or the sentence that says why it was refused. */
export function productAnswer(result: string, { tool }: PracticeCall): PlainRecord | string {
  const answer = fieldsOf(parseJson(result.slice(Math.max(0, result.indexOf('{')))));
  const succeeded = answer['ok'] === true || tool === 'load_capabilities';
  return succeeded ? fieldsOf(answer['data']) : failureText(answer, result);
}

function failureText(answer: PlainRecord, result: string): string {
  const { message, details, commit_state: state } = fieldsOf(answer['error']);
  const { message: sentence, hint } = fieldsOf(details);
  const why = [sentence, hint, recordsOf(answer['issues'])[0]?.['message'], message].find(
    (text) => typeof text === 'string',
  );
  const unsure =
    state === 'unknown' || ['unconfirmed', 'outcome_unknown'].includes(String(answer['outcome']));
  return `${unsure ? 'I cannot tell whether that was saved.' : 'That did not work.'} ${why ?? result}`;
}
