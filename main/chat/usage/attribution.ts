import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { RecordDiagnostic } from '../../contracts/diagnostics/events.ts';
import { operationFailure } from '../../support/operation-failure.ts';
import { emitOperationDiagnostic } from '../../support/request-diagnostics.ts';

/** The id of the task or the project that a chat works for. */
export type UsageLookup = (scope: LocalDataScope, sessionId: string) => Promise<string | null | undefined>;

/** Usage that cannot be attributed is still usage: a failed lookup is recorded, and returns null. */
export async function attributeUsage(
  lookup: Promise<string | null | undefined>,
  attribution: 'task' | 'project',
  component: string,
  record: RecordDiagnostic,
): Promise<string | null> {
  try {
    return (await lookup) ?? null;
  } catch (error) {
    emitOperationDiagnostic(record, {
      component,
      code: 'usage-attribution.unavailable',
      level: 'error',
      attributes: { attribution, ...operationFailure(error) },
    });
    return null;
  }
}
