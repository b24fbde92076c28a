/*
 * Binds the usage, audit and bug-report functions to one transport. Each function takes the
 * transport first, and its method here takes only the remaining arguments, so checking and mapping
 * stay in the imported modules.
 */
import { operationsOver, type RepositoryTransport } from './shared/transport.ts';
import * as audit from './telemetry/audit.ts';
import * as bugs from './telemetry/bug-reports.ts';
import * as usage from './telemetry/usage-analytics.ts';

/** What an organization's administrators learn of its use, its audit trail and its bug reports. */
export class TelemetryRepository {
  readonly #transport: RepositoryTransport;
  /**
   * Field initializers run before the constructor body, so the transport is not set yet; the arrow
   * function reads it at each call instead. This field must stay above the operations, which use
   * it while they are initialized.
   */
  readonly #on = operationsOver(() => this.#transport);

  constructor(transport: RepositoryTransport) {
    this.#transport = transport;
  }

  readonly loadUsageReport = this.#on(usage.loadUsageReport);
  readonly loadUsageViewReport = this.#on(usage.loadUsageViewReport);
  readonly queryLlmApiCalls = this.#on(usage.queryLlmApiCalls);
  readonly queryAuditEvents = this.#on(audit.queryAuditEvents);
  readonly requestAuditExport = this.#on(audit.requestAuditExport);
  readonly getAuditExportStatus = this.#on(audit.getAuditExportStatus);
  readonly downloadAuditExport = this.#on(audit.downloadAuditExport);
  readonly reserveBugEvidence = this.#on(bugs.reserveBugEvidence);
  readonly uploadBugEvidence = this.#on(bugs.uploadBugEvidence);
  readonly listBugReports = this.#on(bugs.listBugReports);
  readonly submitBugReport = this.#on(bugs.submitBugReport);
  readonly triageBugReport = this.#on(bugs.triageBugReport);
  readonly resolveBugReport = this.#on(bugs.resolveBugReport);
}
