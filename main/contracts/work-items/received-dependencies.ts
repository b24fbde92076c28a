import { OPAQUE_ID_PATTERN, SHA256_HEX_PATTERN } from '../values/text-forms.ts';
import {
  boundedText,
  choice,
  flag,
  invalid,
  listOf,
  strictRecord,
  wholeNumber,
  optional,
} from '../values/strict-records.ts';

// What a received item needs on its recipient's side: folders, connectors and skills.

const DATA = 'dependency data';
const FIELDS = 'dependency fields';
const REPORT = 'dependency report';

const identity = boundedText('dependency identity', 128, 1, OPAQUE_ID_PATTERN);
const hash = boundedText('dependency revision', 64, 64, SHA256_HEX_PATTERN);
const label = boundedText('dependency text', 512, 1, /^[^\0]*$/);

export const parseDependencyTarget = strictRecord(
  DATA,
  {
    kind: choice('dependency target', ['task', 'workflow', 'library_share', 'library_branch']),
    id: identity,
  },
  FIELDS,
);
export type DependencyTarget = ReturnType<typeof parseDependencyTarget>;

const readCommand = strictRecord(
  DATA,
  {
    target: parseDependencyTarget,
    action: choice('dependency action', ['check', 'install', 'locate']),
    /** The definition that the member saw. */
    expectedHash: optional(hash),
    /** The folder to be located. */
    workspaceId: optional(identity),
  },
  FIELDS,
);
export type DependencyCommand = ReturnType<typeof readCommand>;

export function parseDependencyCommand(value: unknown): DependencyCommand {
  const command = readCommand(value);
  const { action, expectedHash, workspaceId } = command;
  if (
    (action !== 'check' && expectedHash === undefined) ||
    (action === 'locate') !== (workspaceId !== undefined)
  ) {
    throw invalid('dependency action');
  }
  return command;
}

const parseRow = strictRecord('dependency row', {
  kind: choice('dependency row', ['workspace', 'skill', 'connector']),
  id: identity,
  label,
  /** "install" is left to the setup, "connect" to the member; "policy" is closed to both. */
  status: choice('dependency row', ['ready', 'install', 'missing', 'connect', 'policy', 'unavailable']),
  /** The titles of the tasks that need it. */
  tasks: listOf('dependency row', 200, label),
});
export type DependencyRow = ReturnType<typeof parseRow>;

const readReport = strictRecord(
  DATA,
  {
    target: parseDependencyTarget,
    hash,
    revision: wholeNumber(REPORT, 1),
    /** The item still awaits its setup in the cloud. */
    pending: flag(REPORT),
    ready: flag(REPORT),
    rows: listOf(REPORT, 20_000, parseRow),
  },
  FIELDS,
);
export type DependencyReport = ReturnType<typeof readReport>;

export function parseDependencyReport(value: unknown): DependencyReport {
  const report = readReport(value);
  if (report.ready !== report.rows.every(({ status }) => status === 'ready')) {
    throw new TypeError('Inconsistent dependency readiness');
  }
  return report;
}
