// The judge of agent tool calls. It also runs inside the engine, so it uses no service of the main process.
export { commandReach } from './policy/command-reach.ts';
export { PolicyPathDeniedError } from './policy/critical-paths.ts';
export type { PathInspection } from './policy/path-inspection.ts';
export * from './policy/policy.ts';
export { POLICY_REVISION } from './policy/schema.ts';
export { isDestructive } from './policy/shell/harm.ts';
export { shellPolicyInput } from './policy/shell/policy-input.ts';
export { EXCEL_PATH_FIELDS, EXCEL_TOOLS, namesFiles } from './policy/tool-sets.ts';
