/** Short programs with the member's tools: an agent's in a chat, and the checks of automations. */
export { ConnectorToolNames, withAllToolsConnectors } from './scripts/all-tools.ts';
export { runChatScript, type ChatScriptOptions } from './scripts/chat-script.ts';
export { testAutomationCheck } from './scripts/check-test.ts';
export { CHECK_NOT_RUN, runAutomationCheck, type AutomationCheckResult } from './scripts/check.ts';
export { ScriptComputer } from './scripts/computer.ts';
export { policyScriptFiles, scriptDirectory, unattendedScriptFiles } from './scripts/files.ts';
export type { CheckedMeeting } from './scripts/globals.ts';
export { AutomationCheckTests } from './scripts/tested-scripts.ts';
