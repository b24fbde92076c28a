/*
 * Writes the refusal of a tool's arguments and recognizes it again by its first line, so the
 * wording and the name's form must change in both functions together.
 */
import { cutText } from '../values/text.ts';

const MAX_ISSUES = 12;
const MAX_ISSUE_LENGTH = 240;

type ArgumentIssue = { readonly path: readonly PropertyKey[]; readonly message: string };

/** What the agent reads when a tool refuses its arguments; `isToolArgumentError` knows exactly these texts again. */
export function toolArgumentError(toolName: string, issues: readonly ArgumentIssue[]): string {
  // Keeps the name within what `isToolArgumentError` matches: "a b/c" becomes "a_b_c", and an
  // empty name "unknown".
  const name = toolName.replaceAll(/[^\w.-]/g, '_').slice(0, 160) || 'unknown';
  const listed = issues.slice(0, MAX_ISSUES).map(({ path, message }) => {
    // The path `['items', 0]` reads "items.0".
    const field = path.length > 0 ? path.map(String).join('.') : 'arguments';
    return `- ${cutText(`${field}: ${message}`, MAX_ISSUE_LENGTH)}`;
  });
  return [
    `Invalid arguments for the tool "${name}". No tool was executed. Correct these fields:`,
    ...listed,
  ].join('\n');
}

export function isToolArgumentError(text: string): boolean {
  return /^Invalid arguments for the tool "[\w.-]{1,160}"\. No tool was executed\./.test(text);
}
