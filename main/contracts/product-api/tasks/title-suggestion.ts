import { nullable, refusedAs, text } from '../primitives/index.ts';

const MAX_TITLE_LENGTH = 160;
const MAX_TITLE_WORDS = 6;

/** Null when nothing better than the present title was found. */
export const parseTaskTitleSuggestion = refusedAs(
  'Invalid task title suggestion',
  nullable(text(MAX_TITLE_LENGTH)),
);

/** A description up to this length is its own title. */
export const MAX_SELF_TITLING_LENGTH = 40;

/** What a model wrote, if it can serve as a task's title. */
export function generatedTaskTitle(value: unknown): string | null {
  if (typeof value !== 'string') return null;
  const title = value
    .trim()
    .replace(/^["“](.*)["”]$/, '$1')
    .trim();
  const isShort = title.length <= MAX_TITLE_LENGTH && title.split(/\s+/).length <= MAX_TITLE_WORDS;
  const isPlain = !title.split('').some((character) => character < ' ');
  return title !== '' && isShort && isPlain && title !== 'Generating title...' ? title : null;
}
