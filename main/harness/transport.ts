export { createOpenCodeSdkTransport, type SdkTransportOptions } from './transport/sdk-transport.ts';
export type { PromptStage, PromptTiming } from './transport/stage-timer.ts';
export {
  createOpenCodeProviderAuthClient,
  type OpenCodeProviderAuthClient,
  type ProviderAccount,
} from './transport/provider-sign-in.ts';
