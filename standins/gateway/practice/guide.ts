import { LEARNING_GUIDE_TOOL } from '../../../main/contracts/agents/engine-names.ts';
import type { ModelRequest } from '../exchange.ts';
import type { PracticeReply } from './chat.ts';

const MAX_QUOTES = 3;
/** Shorter words are mostly "the" and "how", and a word's ending differs between a question and the guide. */
const STEM = /(?<!\p{L})(?!what|does|with|this|that|mean)\p{L}{4}/gu;
const INTRODUCTION = 'I am a practice model, not a real one: I can only quote the guide.';

const stems = (text: string) => new Set(text.toLowerCase().match(STEM));

/** Reads the guide as a real model would, then quotes the lines that share most words with the question. */
export function guideReply({ entries, tools }: ModelRequest): PracticeReply | undefined {
  if (!tools.some(({ name }) => name === LEARNING_GUIDE_TOOL)) return undefined;
  const guide = entries.findLast((entry) => entry.kind === 'result');
  if (!guide) return { text: '', call: { tool: LEARNING_GUIDE_TOOL, input: {} } };
  const prompt = entries.flatMap((entry) => (entry.kind === 'user' ? [entry.text] : [])).at(-1) ?? '';
  const [, article = '', question = prompt] =
    /<reading_article>(.*)<\/reading_article>([^]*)/.exec(prompt) ?? [];
  const lines = guide.text.split('\n').filter((line) => line.startsWith('- '));
  const quotes = [question, article]
    .map((text) => bestLines(lines, stems(text)))
    .find(({ length }) => length);
  return {
    text: `${INTRODUCTION}\n\n${quotes?.join('\n') ?? 'It says nothing with these words. Try English ones, such as “share a template”.'}`,
  };
}

function bestLines(lines: readonly string[], wanted: ReadonlySet<string>): string[] {
  return lines
    .map((line) => ({ line, score: stems(line).intersection(wanted).size }))
    .filter(({ score }) => score > 0)
    .toSorted((left, right) => right.score - left.score)
    .slice(0, MAX_QUOTES)
    .map(({ line }) => line);
}
