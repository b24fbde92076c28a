/** A project's shared memory: what its chats start with, and the daily pass that keeps it. */
export { ProjectMemoryContext, type ChatMemoryTarget } from './memory/context.ts';
export { DIGEST_MAX_OUTPUT } from './memory/digest.ts';
export { MESSAGE_PAGE } from './memory/excerpts.ts';
export type { MemoryClock, MemoryJobs } from './memory/jobs.ts';
export { ProjectMemoryError, type MemoryProject } from './memory/layout.ts';
export { DIGEST_INSTRUCTIONS } from './memory/prompts.ts';
export { ProjectMemoryScheduler } from './memory/scheduler.ts';
