export interface Violation<Code extends string = string> {
  readonly code: Code;
  readonly message: string;
  /** Where in the rule's input the fault sits; left out when the rule names no place. */
  readonly path?: readonly (string | number)[];
}

interface RuleSuccess<Value> {
  readonly ok: true;
  readonly value: Value;
}

interface RuleFailure<Code extends string = string> {
  readonly ok: false;
  readonly violations: readonly Violation<Code>[];
}

/** What a rule answers: a refusal is a value, never a thrown failure. */
export type RuleResult<Value, Code extends string = string> = RuleSuccess<Value> | RuleFailure<Code>;

export function ruleSuccess<Value>(value: Value): RuleSuccess<Value> {
  return { ok: true, value };
}

export function ruleFailure<Code extends string>(
  code: Code,
  message: string,
  path?: readonly (string | number)[],
): RuleFailure<Code> {
  return { ok: false, violations: [path === undefined ? { code, message } : { code, message, path }] };
}
