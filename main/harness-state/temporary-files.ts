/** Files that are needed for a while only, and their removal. */
export { StaleFileCleanup } from './chat-state/stale-files.ts';
export { ChatTemporaryFiles } from './chat-state/temporary-folders.ts';
