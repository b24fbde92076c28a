/** The browser that agents use in chats: who may drive it, and the files that pass through it. */
export { BrowserFiles } from './managed/files.ts';
export { BrowserMemberControl } from './managed/member-control.ts';
export { ManagedBrowserService } from './managed/service.ts';
