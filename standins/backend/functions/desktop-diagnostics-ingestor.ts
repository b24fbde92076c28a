import { desktopDiagnosticUploadSchema } from '../../../main/contracts/diagnostics/upload-report.ts';
import { refuse } from '../http/errors.ts';
import type { Database } from '../store/database.ts';
import { sightOf } from '../tables/sight.ts';

/** Takes the failures that a member's desktop reports. Only their receipt matters here, so nothing is kept. */
export function ingestDiagnostics(database: Database, member: string, input: unknown): object {
  const { data: upload } = desktopDiagnosticUploadSchema.safeParse(input);
  if (!upload) throw refuse.argument('invalid_diagnostic_reports');
  const organizations: unknown = JSON.parse(sightOf(database, member).organizations);
  if (!Array.isArray(organizations) || !organizations.includes(upload.organizationId)) {
    throw refuse.notAllowed();
  }
  return { acceptedIds: upload.reports.map(({ id }) => id) };
}
