/*
 * Checks the updater's report: progress is null or a whole percent from 0 to 100, so 101 is
 * refused, and the state must be one of six words. A new state has to be listed here, or views
 * that carry it are refused.
 */
import {
  named,
  nullable,
  nullableText,
  oneOf,
  optional,
  parseBoolean,
  record,
  text,
  whole,
} from '../primitives/index.ts';

export const parseUpdaterView = record({
  progressPercent: nullable(whole(0, 100)),
  /** Whether the organization's policy still admits the running version. */
  versionRequirement: optional(
    record({
      status: named('version requirement', oneOf(['checking', 'supported', 'required', 'unavailable'])),
      minimumVersion: nullableText(64),
    }),
  ),
  state: named('updater state', oneOf(['checking', 'downloading', 'installing', 'error', 'idle', 'ready'])),
  currentVersion: text(64),
  availableVersion: nullableText(64),
  message: nullableText(512),
  canInstall: parseBoolean,
  preparingUpdate: optional(parseBoolean),
});
export type UpdaterView = ReturnType<typeof parseUpdaterView>;
