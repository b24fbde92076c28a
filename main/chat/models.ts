/** Asking one of the organization's models directly, outside any chat. */
export { ApprovalTextWriter } from './models/approval-texts.ts';
export { MemoryModelText } from './models/one-shot.ts';
