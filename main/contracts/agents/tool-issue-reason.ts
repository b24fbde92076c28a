/*
 * Turns the text or code of a failed tool call into one reason from a closed list.
 * `toolIssueReason` walks `RULES` from the top and returns the reason of the first entry with a
 * test that holds, or `unknown`. The tests come from four small builders that take their texts or
 * patterns once and give back a function of the failure text. Only the order of the entries
 * settles a text that fits several of them.
 */
import { isToolArgumentError } from './tool-arguments.ts';

/** Why an item of a tool call failed or was skipped, in the few words that a chat has for it. */
export const TOOL_OUTCOME_REASONS = [
  'connector_policy',
  'connector_personal_tool',
  'connector_connect',
  'connector_reconnect',
  'connector_configuration',
  'organization_access',
  'connector_session',
  'connector_unknown',
  'connector_unavailable',
  'connector_provider',
  'connector_transport',
  'connector_execution',
  'access',
  'missing',
  'conflict',
  'invalid',
  'temporary',
  'unknown',
  'tool_unavailable',
  'tool_rejected',
  'skill_arguments',
  'skill_selection',
  'native_dependency',
  'native_launch',
  'native_architecture',
  'invalid_pattern',
  'workspace_unavailable',
  'timeout',
  'cancelled',
] as const;
/**
 * Derived from the list, so a reason added there widens this type and the enum in
 * `ToolOutcomeIssueSchema` together.
 */
export type ToolOutcomeReason = (typeof TOOL_OUTCOME_REASONS)[number];

type Test = (text: string) => boolean;

/**
 * Compares the whole text, case included; one added word makes it fail.
 */
const is =
  (...texts: readonly string[]): Test =>
  (text) =>
    texts.includes(text);
/**
 * Ignores whatever follows the fixed opening, so a message may carry details at its end.
 */
const begins =
  (...starts: readonly string[]): Test =>
  (text) =>
    starts.some((start) => text.startsWith(start));
/**
 * In the patterns below "." stands for one separator of any kind: /timed.out/ takes both "timed
 * out" and "timed_out". The patterns must not have the g or y flag, since `test` would then
 * remember its position between calls.
 */
const says =
  (pattern: RegExp): Test =>
  (text) =>
    pattern.test(text);

/** `first`, and further on in the same line `then`. One pattern with ".*" would take minutes over a long hostile line. */
const saysLater =
  (first: RegExp, then: RegExp): Test =>
  (text) =>
    first.test(text) &&
    text.split(/[\r\n\u2028\u2029]/).some((line) => {
      // `exec` gives the leftmost match, which leaves the longest rest of the line for `then`.
      const match = first.exec(line);
      // Only the text after the match counts. "spawn EACCES" is thus `native_launch`, while
      // "EACCES: spawn" fails that rule and falls to `access`.
      return match !== null && then.test(line.slice(match.index + match[0].length));
    });

// The first rule that holds decides, so the narrow ones stand before the wide ones.
const RULES: readonly (readonly [ToolOutcomeReason, ...Test[]])[] = [
  ['tool_unavailable', is('The requested tool was not available in this chat. No tool was executed.')],
  ['tool_rejected', is('The tool call was rejected before execution.')],
  ['invalid', isToolArgumentError],
  [
    'skill_arguments',
    begins(
      'The skill request uses an invalid ID, incompatible arguments or an unsupported resource.',
      'The skill request combines incompatible arguments or an unsupported resource.',
    ),
    is('The resource argument is only available for built-in document skills without a Library selector.'),
  ],
  [
    'skill_selection',
    begins(
      'The requested skill ID is unavailable in this chat.',
      'The requested Library skill name or selector is unavailable in this chat.',
    ),
  ],
  ['missing', is('browser_tab_unavailable'), begins('This browser tab is no longer available in this chat.')],
  ['cancelled', says(/cancelled|canceled|AbortError/i)],
  ['timeout', says(/timeout|timed.out/i)],
  ['native_architecture', says(/bad.cpu.type|exec.format|wrong.architecture|ENOEXEC/i)],
  ['invalid_pattern', says(/regex.parse|invalid.regular.expression|unclosed.character.class|invalid.regex/i)],
  [
    'workspace_unavailable',
    saysLater(/workspace/i, /unavailable|not.found/i),
    saysLater(/directory/i, /unavailable|not.found/i),
  ],
  ['native_launch', saysLater(/spawn|launch|execute/i, /EACCES|EPERM|denied/i), says(/Gatekeeper/i)],
  [
    'native_dependency',
    says(/ripgrep.execution.failed|native.search.unavailable/i),
    saysLater(/ripgrep/i, /missing|not.found/i),
    saysLater(/spawn.rg/i, /ENOENT/i),
  ],
  ['access', says(/EACCES|EPERM|permission|forbidden|unauthori[sz]ed|access.denied|\b403\b/i)],
  ['missing', says(/ENOENT|not.found|no.such.file|does.not.exist|\b404\b/i)],
  ['conflict', says(/conflict|revision|changed.since|stale|\b409\b/i)],
  ['invalid', says(/invalid|validation|required.field|\b400\b/i)],
  ['temporary', says(/rate.limit|unavailable|ECONN|ENET|\b(?:429|50[234])\b/i)],
];

/** Reads the reason from a failure text or code that says no more than it does. */
export function toolIssueReason(failure: string): ToolOutcomeReason {
  // One holding test is enough for an entry. "spawn rg ENOENT" passes `native_launch`, which wants
  // a denial, and stops at `native_dependency`, before the wider ENOENT rule of `missing` can take
  // it.
  return RULES.find(([, ...tests]) => tests.some((holds) => holds(failure)))?.[0] ?? 'unknown';
}
