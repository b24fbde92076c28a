/** The application's one owner of the agent engine. */
export { DesktopOpenCodeRuntime } from './runtime/facade.ts';
export type {
  ActivationContext,
  DesktopOpenCodeRuntimeOptions,
  GovernedActivation,
} from './runtime/types.ts';
