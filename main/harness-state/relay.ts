/** The road from the window, and from the runtime's own services, to the harness of the running engine. */
export { harnessEventSessionId } from './client/events.ts';
export { DesktopHarnessRecoveryController } from './client/recovery.ts';
export { ProductWindowHarnessRelay } from './relay/relay.ts';
export type { EngineChats } from './relay/facade-factory.ts';
