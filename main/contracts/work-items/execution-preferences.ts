import { fieldsOf, isPlainRecord, isWholeNumberWithin, type PlainRecord } from '../values/records.ts';
import { MAX_TASK_RETRY_LIMIT, MODEL_ROLES, type ModelRole } from './task-constants.ts';
import { CLOCK_TIME_PATTERN, OPAQUE_ID_PATTERN } from '../values/text-forms.ts';
import { requireTimeZone } from '../values/times.ts';

/** The saved folder of a task or project. Its identity is `shared_id` when present, else `id`. */
export interface WorkspaceSelection {
  readonly id: string;
  readonly label: string;
  readonly owner_id: string;
  readonly device_id: string;
  readonly shared_id?: string;
}

/** When a task that a template creates starts by itself. */
interface TemplateDelay {
  readonly days: number;
  readonly time: string;
  readonly time_zone: string;
  /** Present only when the whole days are waited for, without a clock time. */
  readonly use_time?: false;
}

interface TaskExecutionPreferences {
  /** How often an agent may pause and look again; null switches that off. */
  readonly retry_limit?: number | null;
  readonly workspace: WorkspaceSelection | null;
  readonly model_id: string | null;
  readonly model_role: ModelRole | null;
  readonly template_delay: TemplateDelay | null;
}

/** Reads the stored agent configuration of a task. It refuses a malformed one and never guesses. */
export function taskExecutionPreferences(configuration: unknown): TaskExecutionPreferences {
  const settings = plainSettings(configuration ?? {});
  const retryLimit = settings['retry_limit'];
  if (
    retryLimit !== undefined &&
    retryLimit !== null &&
    !isWholeNumberWithin(retryLimit, 1, MAX_TASK_RETRY_LIMIT)
  ) {
    throw new TypeError(`Wake-ups must be a whole number from 1 to ${MAX_TASK_RETRY_LIMIT}`);
  }
  const workspace = settings['workspace'] ?? null;
  const delay = settings['template_delay'] ?? null;
  const modelId = settings['model_id'] ?? null;
  return {
    ...(retryLimit === undefined ? {} : { retry_limit: retryLimit }),
    workspace: workspace === null ? null : workspaceSelection(workspace),
    template_delay: delay === null ? null : templateDelay(delay),
    model_id: modelId === null ? null : identifier(modelId),
    // A role that a newer desktop saved runs on the default model.
    model_role: MODEL_ROLES.find((role) => role === settings['model_role']) ?? null,
  };
}

/** What can be read of the same, for showing it: a setting that this version does not know costs only itself. */
export function readableExecutionPreferences(configuration: unknown): TaskExecutionPreferences {
  const settings = Object.entries(fieldsOf(configuration)).filter(([name, value]) => {
    try {
      taskExecutionPreferences({ [name]: value });
      return true;
    } catch {
      return false;
    }
  });
  return taskExecutionPreferences(Object.fromEntries(settings));
}

export function taskRetryLimit(configuration: unknown): number | null {
  return readableExecutionPreferences(configuration).retry_limit ?? null;
}

/** The folder that all tasks of a workflow share, read from the workflow's settings. */
export function workflowUnifiedWorkspace(
  settings: PlainRecord | null | undefined,
): WorkspaceSelection | null {
  return taskExecutionPreferences({ workspace: settings?.['unified_workspace'] }).workspace;
}

function workspaceSelection(value: unknown): WorkspaceSelection {
  const { id, label, owner_id: ownerId, device_id: deviceId, shared_id: sharedId } = plainSettings(value);
  if (typeof label !== 'string' || label.trim() === '' || label.length > 240) {
    throw new TypeError('Invalid workspace label');
  }
  return {
    id: identifier(id),
    label,
    owner_id: identifier(ownerId),
    device_id: identifier(deviceId),
    ...(sharedId === undefined ? {} : { shared_id: identifier(sharedId) }),
  };
}

function templateDelay(value: unknown): TemplateDelay {
  const { days, time, time_zone: timeZone, use_time: useTime } = plainSettings(value);
  if (
    !isWholeNumberWithin(days, 0, 3650) ||
    typeof time !== 'string' ||
    !CLOCK_TIME_PATTERN.test(time) ||
    typeof timeZone !== 'string' ||
    timeZone.length > 100 ||
    (useTime !== undefined && typeof useTime !== 'boolean')
  ) {
    throw new TypeError('Invalid task template delay');
  }
  return {
    days,
    time,
    time_zone: requireTimeZone(timeZone),
    ...(useTime === false ? { use_time: false } : {}),
  };
}

function plainSettings(value: unknown): PlainRecord {
  if (!isPlainRecord(value)) throw new TypeError('Invalid task execution settings');
  return value;
}

function identifier(value: unknown): string {
  if (typeof value !== 'string' || !OPAQUE_ID_PATTERN.test(value)) {
    throw new TypeError('Invalid task execution identifier');
  }
  return value;
}
