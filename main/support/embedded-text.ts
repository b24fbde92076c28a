import { readFileSync } from 'node:fs';

/**
 * A text file that belongs to the code. Call it as `embeddedText(import.meta.url, './name')`, with a literal name:
 * a bundle gets the text itself in the place of that call (tooling/embed-texts.ts).
 */
export function embeddedText(moduleUrl: string, name: string): string {
  return readFileSync(new URL(name, moduleUrl), 'utf8');
}
