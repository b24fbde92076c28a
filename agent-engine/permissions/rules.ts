import type { PermissionAction, PermissionRule } from '../../main/contracts/engine/parts.ts';

const ASKED_WITHOUT_RULE: ReadonlySet<string> = new Set(['edit', 'external_directory', 'doom_loop']);

/** "*" matches any run of characters. No regular expression: patterns may come from a model's command. */
export function matchesWildcard(pattern: string, text: string): boolean {
  // Nearly all patterns are one of these two, and each tool is held against each rule before every step.
  if (pattern === '*') return true;
  if (!pattern.includes('*')) return text === pattern;
  const [first = '', ...pieces] = pattern.split('*');
  const last = pieces.pop() ?? '';
  if (!text.startsWith(first)) return false;
  let position = first.length;
  for (const piece of pieces) {
    const found = text.indexOf(piece, position);
    if (found < 0) return false;
    position = found + piece.length;
  }
  return text.length - last.length >= position && text.endsWith(last);
}

/** The last matching rule wins. */
export function decide(
  rules: readonly PermissionRule[],
  permission: string,
  pattern: string,
): PermissionAction {
  const rule = rules.findLast(
    (rule) => matchesWildcard(rule.permission, permission) && matchesWildcard(rule.pattern, pattern),
  );
  return rule?.action ?? (ASKED_WITHOUT_RULE.has(permission) ? 'ask' : 'allow');
}

export function isAlwaysDenied(rules: readonly PermissionRule[], permission: string): boolean {
  const deciding = rules.findLast(
    (rule) =>
      matchesWildcard(rule.permission, permission) && (rule.pattern === '*' || rule.action !== 'deny'),
  );
  return deciding?.action === 'deny';
}
