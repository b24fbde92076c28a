/** Everything on this computer that the harness of any engine generation asks for. */
export type { QueuePauseChange } from './chat-state/ui-state.ts';
export { DesktopPrivateHarnessApplication } from './private/application.ts';
export { DesktopPrivateHarnessApplicationError } from './private/failures.ts';
export type { EngineRuntimePort } from './private/options.ts';
