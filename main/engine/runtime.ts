/** The application's one owner of the agent engine. */
export { DesktopOpenCodeRuntime } from './runtime/facade.ts';
export type { DesktopOpenCodeRuntimeError } from './runtime/failures.ts';
export type {
  ActivationContext,
  DesktopOpenCodeRuntimeOptions,
  GovernedActivation,
} from './runtime/types.ts';
