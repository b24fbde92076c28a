// What an organization's policy gives a member's agent, in the form that the engine and its plugin get it.
export { ToolPolicySchema, type ToolPolicy } from './policy/schema.ts';
export * from './records/capability-context.ts';
export * from './records/compile-request.ts';
export * from './records/effective-configuration.ts';
export * from './records/gateway.ts';
export * from './records/models.ts';
export * from './records/plugin-options.ts';
export * from './records/servers.ts';
export * from './records/skills.ts';
