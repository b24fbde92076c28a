// When the daily pass is due, and what this device remembers of the last ones.
import { z } from 'zod';
import { isMemoryProjectId } from '../../contracts/agents/memory-facts.ts';
import { DAY_MS, localParts, wallInstant } from '../../contracts/values/wall-time.ts';
import {
  firstVersionCodec,
  OrganizationRecords,
  type DeviceAccess,
} from '../../local-data/device-records.ts';
import { timestamp } from '../../support/clock.ts';
import { isDay } from './layout.ts';

export const MAX_DAILY_TRIES = 3;
export const WINDOW_LENGTH_MINUTES = 540;
const WINDOW_START_MINUTES = 540;
const LOOK_AHEAD_DAYS = 9;
const SCHEDULE_KEY = 'schedule';

const DaySchema = z.string().refine(isDay);
const TimeSchema = z.string().refine((text) => !Number.isNaN(Date.parse(text)));

/** Lenient field by field: a damaged one costs a repeated pass at most. */
const ScheduleStateSchema = z.object({
  /** The last day whose pass had no failure. */
  lastRunDate: DaySchema.nullable().catch(null),
  /** By project. */
  digestedUntil: z
    .record(z.string(), TimeSchema.catch(''))
    .catch({})
    .transform((times) => Object.entries(times).filter(([id, time]) => isMemoryProjectId(id) && time !== ''))
    .transform((entries) => Object.fromEntries(entries)),
  retry: z
    .object({ date: DaySchema, failures: z.int().min(1), after: TimeSchema })
    .nullable()
    .catch(null),
});
export type ScheduleState = z.infer<typeof ScheduleStateSchema>;

const schedules = new OrganizationRecords(
  'project-memory',
  firstVersionCodec(ScheduleStateSchema, 'Invalid project memory state'),
);

export function readProjectMemoryState(access: DeviceAccess): ScheduleState {
  return schedules.get(access, SCHEDULE_KEY) ?? { lastRunDate: null, digestedUntil: {}, retry: null };
}

export function writeProjectMemoryState(access: DeviceAccess, state: ScheduleState): void {
  schedules.set(access, SCHEDULE_KEY, state, timestamp());
}

/** The next instant at which a pass may run, on a weekday in working hours; at or before `now` it is due. */
export function nextSlot(
  state: ScheduleState,
  now: number,
  timeZone: string,
  plannedMinute: (day: string) => number,
): number {
  for (let ahead = 0; ahead < LOOK_AHEAD_DAYS; ahead += 1) {
    const { day, isWeekend } = localParts(now + ahead * DAY_MS, timeZone);
    const at = (minute: number) => wallInstant(day, WINDOW_START_MINUTES + minute, timeZone);
    const end = at(WINDOW_LENGTH_MINUTES);
    if (isWeekend || day === state.lastRunDate || now >= end) continue;
    if (state.retry?.date !== day) return at(plannedMinute(day));
    const after = Date.parse(state.retry.after);
    if (state.retry.failures < MAX_DAILY_TRIES && after < end) return Math.max(after, at(0));
  }
  return now + DAY_MS;
}
