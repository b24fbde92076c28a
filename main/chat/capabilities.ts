/** What each chat has switched on, and the answers to its agent's requests. */
export { DesktopChatCapabilities } from './capabilities/service.ts';
export type { ChatCapabilityPorts, ChatRequest } from './capabilities/ports.ts';
export { DesktopLibraryUsageActivationRecorder } from './usage/activations.ts';
export type { UsageLookup } from './usage/attribution.ts';
