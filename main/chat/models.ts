/** Asking one of the organization's models directly, outside any chat. */
export { ApprovalTextWriter } from './models/approval-texts.ts';
export { memoryModel, MemoryModelText } from './models/one-shot.ts';
export { DesktopAdvisor } from './models/advisor.ts';
export { DesktopDecider } from './models/decider.ts';
export { createTaskTitleGenerator } from './models/titles.ts';
