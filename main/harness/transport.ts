export { createOpenCodeSdkTransport } from './transport/sdk-transport.ts';
export type { PromptTiming } from './transport/stage-timer.ts';
export {
  createOpenCodeProviderAuthClient,
  type OpenCodeProviderAuthClient,
} from './transport/provider-sign-in.ts';
export { isOpenCodeDefaultSessionTitle } from './adapter/session-records.ts';
export { projectOpenCodePart } from './projection/parts.ts';
export { promptSkillText } from './transport/prompt-parts.ts';
