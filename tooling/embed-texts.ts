/*
 * Puts the text of files into the bundle while it is built, so that the calls that name them need
 * no file at run time. Callers can pass a list and find in it which files were taken in.
 */
import { readFileSync } from 'node:fs';
import path from 'node:path';
import type { Plugin } from 'rolldown';

const CALL = /embeddedText\(\s*import\.meta\.url,\s*'([^']+)',?\s*\)/g;

/** Replaces each call of `embeddedText` by the file's text, and adds the file to `embedded`. */
export function embedTexts(embedded: string[] = []): Plugin {
  return {
    name: 'embed-texts',
    transform: {
      filter: { code: 'embeddedText(', id: { exclude: [/node_modules/, /embedded-text\.ts$/] } },
      handler(code, id) {
        // The name is resolved from the folder of the calling module; `JSON.stringify` makes the
        // text a valid string literal, quotes and line breaks included.
        const replaced = code.replace(CALL, (_call, name: string) => {
          const file = path.resolve(path.dirname(id), name);
          embedded.push(file);
          return JSON.stringify(readFileSync(file, 'utf8'));
        });
        return replaced === code ? null : { code: replaced, map: null };
      },
    },
  };
}
