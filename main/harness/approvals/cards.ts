import type { ToolApprovalWaitRequest } from '../../contracts/agents/approval-requests.ts';
import { POLICY_PERMISSION } from '../../contracts/agents/engine-names.ts';
import { TOOL_APPROVAL_PREFIX } from '../../contracts/harness/approvals.ts';
import { SerialQueue } from '../../support/serial-queue.ts';
import type { TransportApproval, TransportApprovalResolution } from '../engine-transport.ts';
import { defined } from '../projection/fields.ts';
import type { GrantEpoch } from './session-grants.ts';

export const READ_SESSION_ACTION = 'ostrel_read_session';

export type ApprovalEvent = TransportApproval | TransportApprovalResolution;

export interface Verdict {
  readonly allowed: boolean;
  /** For the whole chat, not only this call or run. */
  readonly forSession?: boolean;
  readonly persistent?: boolean;
}

export interface Caller {
  readonly sessionId: string;
  readonly callId: string;
}

interface CardOptions {
  readonly request: ToolApprovalWaitRequest;
  readonly scope: string;
  readonly epoch: GrantEpoch;
  readonly createdAtMs: number;
  readonly emit: (event: ApprovalEvent) => Promise<void>;
  readonly onClosed: () => void;
}

/** One question to the member. It is announced before it is resolved, and resolved exactly once. */
export class ApprovalCard {
  readonly id = `${TOOL_APPROVAL_PREFIX}${crypto.randomUUID()}`;
  readonly request: ToolApprovalWaitRequest;
  readonly scope: string;
  readonly epoch: GrantEpoch;
  readonly #options: CardOptions;
  readonly #callers = new Set<Caller>();
  readonly #publications = new SerialQueue();
  readonly #verdict = Promise.withResolvers<Verdict>();
  #closed = false;

  constructor(options: CardOptions) {
    this.request = options.request;
    this.scope = options.scope;
    this.epoch = options.epoch;
    this.#options = options;
    // All callers may have left before a publication fails.
    this.#verdict.promise.catch(() => undefined);
  }

  /** Calls that read the same places share one card, shown in their root chat. */
  get isShared(): boolean {
    return this.request.sessionRead !== undefined;
  }

  get sessionId(): string {
    return this.isShared ? this.scope : this.request.sessionId;
  }

  get callers(): readonly Caller[] {
    return [...this.#callers];
  }

  /** Resolves once the resolution has been published. */
  get verdict(): Promise<Verdict> {
    return this.#verdict.promise;
  }

  get event(): TransportApproval {
    const {
      tool,
      callId,
      arguments: given,
      targets,
      browserDownload,
      automation,
      project,
      task,
    } = this.request;
    const shown = {
      ...given,
      ...defined({ browserDownload, targets: targets?.length ? targets : undefined }),
    };
    return {
      type: 'approval.requested',
      approvalId: this.id,
      sessionId: this.sessionId,
      messageId: null,
      ...(this.isShared ? { callId: null, members: this.callers } : { callId }),
      action: actionOf(this.request),
      title: tool,
      patterns: [],
      metadata: { mcp: { toolName: tool, arguments: shown }, ...defined({ automation, project, task }) },
      createdAtMs: this.#options.createdAtMs,
    };
  }

  join(caller: Caller): void {
    this.#callers.add(caller);
    this.#announce();
  }

  /** A card that nobody waits on any more is rejected. */
  async leave(caller: Caller): Promise<void> {
    if (this.#closed || !this.#callers.has(caller)) return;
    if (this.#callers.size === 1) return this.settle({ allowed: false });
    this.#callers.delete(caller);
    this.#announce();
  }

  async settle(verdict: Verdict): Promise<void> {
    if (!this.#close()) return;
    const resolution: ApprovalEvent = {
      type: 'approval.resolved',
      sessionId: this.sessionId,
      approvalId: this.id,
      response: verdict.allowed ? 'once' : 'reject',
      ...(verdict.persistent && { persistent: true }),
    };
    const published = this.#publications.run(() => this.#options.emit(resolution));
    this.#verdict.resolve(published.then(() => verdict));
    await published;
  }

  /** A card that cannot be shown is withdrawn, and its calls fail. */
  #announce(): void {
    const { event } = this;
    this.#publications
      .run(() => this.#options.emit(event))
      .catch((error: unknown) => this.#close() && this.#verdict.reject(error));
  }

  #close(): boolean {
    if (this.#closed) return false;
    this.#closed = true;
    this.#options.onClosed();
    return true;
  }
}

function actionOf({ computerRun, browserRun, sessionRead }: ToolApprovalWaitRequest): string {
  if (computerRun) return 'ostrel_computer_run';
  if (browserRun) return 'ostrel_browser_run';
  return sessionRead ? READ_SESSION_ACTION : POLICY_PERMISSION;
}
