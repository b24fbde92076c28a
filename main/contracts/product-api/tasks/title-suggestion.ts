import { nullable, refusedAs, text } from '../primitives/index.ts';

/** Null when nothing better than the present title was found. */
export const parseTaskTitleSuggestion = refusedAs('Invalid task title suggestion', nullable(text(160)));
