/*
 * Reads a template's due-date rule from its configuration: a missing or null rule gives the
 * default, and any other shape than the expected one throws a TypeError.
 */
import { hasExactKeys, isPlainRecord, isWholeNumberWithin, type PlainRecord } from '../values/records.ts';
import { requireTimeZone } from '../values/times.ts';

/** The due date that a template gives its tasks, counted from the day they are created for. */
interface TaskTemplateDeadline {
  readonly days: number;
  /** "business" leaves weekends out. */
  readonly day_kind: 'business' | 'calendar';
  readonly time_zone: string;
}

export function taskTemplateDeadline(
  configuration: PlainRecord | null | undefined,
  fallbackTimeZone = 'UTC',
): TaskTemplateDeadline {
  const stored = configuration?.['template_deadline'] ?? null;
  // The fallback zone is returned unchecked here; only a stored deadline reaches requireTimeZone.
  if (stored === null) return { days: 0, day_kind: 'business', time_zone: fallbackTimeZone };
  if (!isPlainRecord(stored) || !hasExactKeys(stored, ['days', 'day_kind'], ['time_zone'])) throw invalid();
  // The fallback replaces only an absent time_zone. A stored null stays null and fails the string
  // check below.
  const { days, day_kind: dayKind, time_zone: timeZone = fallbackTimeZone } = stored;
  if (
    !isWholeNumberWithin(days, 0, 3650) ||
    (dayKind !== 'business' && dayKind !== 'calendar') ||
    typeof timeZone !== 'string' ||
    timeZone.length > 100
  ) {
    throw invalid();
  }
  return { days, day_kind: dayKind, time_zone: requireTimeZone(timeZone) };
}

function invalid(): TypeError {
  return new TypeError('Invalid task template deadline');
}
