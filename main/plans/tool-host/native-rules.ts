// The engine's own permission rules, applied here because no engine runs a plan chat's calls.
import type { PermissionAsk } from '../../contracts/engine/tool.ts';
import { isPlainRecord, type PlainRecord } from '../../contracts/values/records.ts';

/** The action of the exact rule, else of the rule with the longest matching prefix before a final "*". */
export function nativePermission(rules: PlainRecord, name: string): string | undefined {
  const actions = Object.entries(rules).filter(
    (rule): rule is [string, string] => typeof rule[1] === 'string',
  );
  const [longest] = actions
    .filter(([key]) => key.endsWith('*') && name.startsWith(key.slice(0, -1)))
    .toSorted(([left], [right]) => right.length - left.length);
  return (actions.find(([key]) => key === name) ?? longest)?.[1];
}

/** Nobody can answer the engine's "ask" here, so it refuses. */
export function nativeAskAllowed(
  rules: PlainRecord,
  { permission, patterns }: Pick<PermissionAsk, 'permission' | 'patterns'>,
): boolean {
  const rule = rules[permission];
  if (!isPlainRecord(rule)) return rule === 'allow';
  return patterns.length > 0 && patterns.every((pattern) => nativePermission(rule, pattern) === 'allow');
}
