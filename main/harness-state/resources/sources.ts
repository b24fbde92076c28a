import type { DurableChatAttachmentStore } from '../durable/store.ts';
import type { AttachmentHandles } from './attachment-handles.ts';
import type { WorkspaceFolders } from './workspace-folders.ts';

/** The registry's state, as its operations share it. */
export interface ResourceSources {
  readonly handles: AttachmentHandles;
  readonly folders: WorkspaceFolders;
  readonly store: DurableChatAttachmentStore;
}

/** Throws when the caller's context is stale. */
export type AssertCurrent = () => void;
