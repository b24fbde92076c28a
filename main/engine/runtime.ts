/** The application's one owner of the agent engine. */
export { DesktopOpenCodeRuntime } from './runtime/facade.ts';
export { DesktopOpenCodeRuntimeError } from './runtime/failures.ts';
export type {
  ActivationContext,
  DesktopOpenCodeRuntimeOptions,
  GovernedActivation,
  GovernedEngineConfiguration,
  MainEngineConnection,
} from './runtime/types.ts';
