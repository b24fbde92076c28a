import type { AutomationCheckState } from '../../contracts/automations/check.ts';
import type { TaskRecurrence } from '../../contracts/automations/recurrence.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { RecordDiagnostic } from '../../contracts/diagnostics/events.ts';
import type { AutomationStore, Occurrence } from '../../local-data/automations.ts';
import type { CollaborationRepository } from '../../repositories/collaboration.ts';
import type { Clock } from '../../support/clock.ts';
import type { Scheduler } from '../../support/deadline.ts';
import type { AutomationCheckResult } from '../scripts/check.ts';

export interface SchedulerOptions {
  /** The signed-in member and their organization. */
  readonly scope: () => LocalDataScope | null;
  /** Calls the listener on every change that may make work due. */
  readonly subscribe: (listener: () => void) => () => void;
  readonly local: () => LocalAutomations | null;
  readonly cloud: Pick<
    CollaborationRepository,
    | 'admitTemplateAutomationInstance'
    | 'listAutomationChecks'
    | 'listTaskRecurrences'
    | 'recordAutomationCheck'
  >;
  /** The ids of the connectors that the member may use. */
  readonly connectors: (scope: LocalDataScope, signal: AbortSignal) => Promise<ReadonlySet<string>>;
  readonly runCheck: (run: DueCheck, signal: AbortSignal) => Promise<AutomationCheckResult>;
  /** With targets when the cloud has admitted a run. */
  readonly changed: (targets?: { readonly taskIds: string[]; readonly workflowIds: string[] }) => void;
  readonly record: RecordDiagnostic;
  readonly now?: Clock;
  readonly timers?: Scheduler;
}

export interface LocalAutomations {
  readonly scope: LocalDataScope;
  readonly store: AutomationStore;
  /** Whether the cache holds every record of the run. */
  confirmed(occurrence: Occurrence): boolean;
}

export interface DueCheck {
  readonly scope: LocalDataScope;
  readonly state: AutomationCheckState;
  readonly projectId: TaskRecurrence['projectId'];
  readonly now: number;
}
