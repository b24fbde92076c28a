import type { AutomationCheckDefinition } from '../../contracts/automations/check.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { CallScope } from '../../product-tools/ports.ts';
import type { CloudProductMcpRepository } from '../../repositories/product-tools.ts';
import type { TaskRecord } from '../../repositories/records.ts';
import type { Clock } from '../../support/clock.ts';

export interface CommitTargets {
  readonly taskIds: readonly string[];
  readonly workflowIds: readonly string[];
}

export interface ChatProject {
  /** Where new items go. Absent for the Private project. */
  readonly target?: string | undefined;
  /** What searches are limited to. */
  readonly filter?: string | undefined;
  /** Only for a Viewer: returns the sentence that refuses a change. */
  readonly readOnly?: ((signal: AbortSignal) => Promise<string>) | undefined;
}

/** What the backend ports ask of this computer. */
export interface ProductWorkHost {
  /** The project that the call names, else that of its chat. */
  chatProject(call: CallScope, signal: AbortSignal): Promise<ChatProject>;
  /** The task whose own chat this is. */
  chatTask(sessionId: string): Promise<string | null>;
  taskCreated(taskId: string, sessionId: string): void;
  /** Brings the local copy up to date. Never rejects. */
  refreshTasks(targets?: CommitTargets): Promise<unknown>;
  automationsChanged(): void;
  /** The tools that a check script used when this chat tested it; undefined for an untested script. */
  testedCheckTools(sessionId: string, script: string): AutomationCheckDefinition['tools'] | undefined;
  readonly taskUpdateState: {
    /** Null unless the local copy is known to be current. */
    freshTask(taskId: string): TaskRecord | null;
    wasAttempted(idempotencyKey: string): boolean;
    recordAttempt(idempotencyKey: string): void;
  };
}

export interface ProductWorkContext {
  readonly cloud: CloudProductMcpRepository;
  readonly scope: LocalDataScope;
  readonly host: ProductWorkHost;
  readonly now: Clock;
}
