import { embeddedText } from '../../support/embedded-text.ts';

export const COPY_SIGNED_OFFICE = embeddedText(import.meta.url, './snippets/copy_payload.py');
export const MAKE_LAUNCHERS = embeddedText(import.meta.url, './snippets/launchers.py');
export const COMPILE_SOURCES = embeddedText(import.meta.url, './snippets/compile_sources.py');

/** Isolated from the current folder, and without leaving bytecode in a recorded base. */
export const snippetCommand = (interpreter: string, snippet: string, ...words: string[]) => [
  interpreter,
  '-I',
  '-B',
  '-c',
  snippet,
  ...words,
];
