import type { ToolApprovalWaitResult } from '../../contracts/agents/approval-requests.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { EmbeddedBrowserDriver } from '../driver.ts';
import type { PreviewSource } from '../snapshots/bundle.ts';
import type { DownloadFacts } from './files.ts';

export interface RunContext {
  readonly rootSessionId: string;
  readonly promptMessageId: string;
}

type Ask<Input extends unknown[], Value> = (
  scope: LocalDataScope,
  sessionId: string,
  ...input: Input
) => Promise<Value>;

/** What the browser must ask of the chats. */
export interface BrowserAuthority {
  /** The engine's control endpoint, while it runs. */
  readonly endpoints: () => readonly string[];
  /** Fails unless the chat is active and bound to the scope. */
  readonly assertSession: Ask<[], unknown>;
  /** Fails when the chat has no running prompt. */
  readonly run: Ask<[signal: AbortSignal], RunContext>;
  readonly approve: Ask<[callId: string, signal: AbortSignal], ToolApprovalWaitResult>;
  readonly approveDownload: Ask<[download: DownloadFacts, signal: AbortSignal], boolean>;
  /** The file of a download for the chat's other tools, which take no handles. `owner` is the chat that holds it. */
  readonly downloadedFile: Ask<[owner: string, attachmentHandleId: string, signal: AbortSignal], string>;
  readonly previewSource: Ask<[path: string, signal: AbortSignal], PreviewSource>;
}

export type BrowserDriver = Pick<EmbeddedBrowserDriver, keyof EmbeddedBrowserDriver>;
