/*
 * Checks untyped data about a project folder's contents and about the results of a file search,
 * and returns it as typed views. The rules for single fields are declared as records, and the
 * exported types are derived from those parsers, so changing a rule changes the type with it.
 * Where one field limits another, a plain function runs the record first and then compares the
 * values it has read, as for the folder view and each entry in it.
 */
import {
  ProductContractError,
  distinct,
  exactly,
  list,
  named,
  nullable,
  nullableTimestamp,
  oneOf,
  openText,
  optional,
  parseBoolean,
  parseId,
  record,
  refusedAs,
  text,
  whole,
} from '../primitives/index.ts';
import {
  FILE_KINDS,
  MAX_PROJECT_FILES,
  MAX_PROJECT_FILE_MATCHES,
  MAX_PROJECT_FILE_QUERY,
  parseProjectFileName,
  parseProjectFilePath,
} from './values.ts';

/**
 * Shared by two refusals: a cloudOnly value other than true, and a true one on an entry that is
 * not a file.
 */
const ONLY_FILES = 'only a file can be in the cloud only';

/**
 * Spread into both folder entries and search matches, so the two describe an entry alike. A size
 * of 0 is a real size and stays distinct from null.
 */
const entryFacts = {
  kind: named('project file kind', oneOf(FILE_KINDS)),
  modifiedAt: nullableTimestamp,
  size: nullable(whole(0)),
};

/**
 * The mark is either absent or true. An explicit false is refused, so an entry that is held here
 * has just one form.
 */
const readEntry = record({
  ...entryFacts,
  name: parseProjectFileName,
  /** A file of the cloud folder that this computer does not hold. */
  cloudOnly: optional(refusedAs(ONLY_FILES, exactly(true))),
});
export type ProjectFileEntry = ReturnType<typeof readEntry>;

function parseEntry(value: unknown): ProjectFileEntry {
  const entry = readEntry(value);
  // The record reads each field by itself, so the tie between cloudOnly and kind can be checked
  // only once both are known.
  if (entry.cloudOnly && entry.kind !== 'file') throw new ProductContractError(ONLY_FILES);
  return entry;
}

/** What is known of a linked folder that cannot be reached, so that it can be reconnected. */
export const parseProjectFolderRecovery = record({
  workspaceId: named('workspace id', openText(128)),
  displayName: named('workspace name', openText(240)),
  revision: named('workspace revision', whole(0)),
  availability: named('workspace availability', oneOf(['missing', 'permission_denied', 'unavailable'])),
});
export type ProjectFolderRecovery = ReturnType<typeof parseProjectFolderRecovery>;

/** Says that the folder is this system's own copy of a cloud folder. */
export const parseProjectFolderCopy = record({
  service: named('project folder copy service', oneOf(['onedrive', 'sharepoint', 'google-drive'])),
  /** When the copy was last brought up to date. */
  checkedAt: nullableTimestamp,
});
export type ProjectFolderCopy = ReturnType<typeof parseProjectFolderCopy>;

/**
 * Names are compared exactly as written: "Plan.pdf" and "plan.pdf" may stand side by side, while
 * "Plan.pdf" twice is refused.
 */
const readFiles = record({
  available: parseBoolean,
  entries: named(
    'project files',
    distinct('project files repeat a name', list(parseEntry, MAX_PROJECT_FILES), ({ name }) => name),
  ),
  projectId: parseId,
  folderLabel: named('folder label', openText(512)),
  path: parseProjectFilePath,
  /** The folder holds more entries than these. */
  truncated: parseBoolean,
  recovery: optional(parseProjectFolderRecovery),
  copy: optional(parseProjectFolderCopy),
});
export type ProjectFilesView = ReturnType<typeof readFiles>;

export function parseProjectFilesView(value: unknown): ProjectFilesView {
  const view = readFiles(value);
  // The recovery details stay optional here: an unavailable folder with an empty list passes with
  // or without them.
  if (!view.available && view.entries.length > 0) {
    throw new ProductContractError('an unavailable project folder has no entries');
  }
  if (view.available && view.recovery) {
    throw new ProductContractError('an available project folder needs no recovery');
  }
  if (!view.available && view.copy) {
    throw new ProductContractError("only an available folder can be Ostrel's copy");
  }
  return view;
}

export const parseProjectFileQuery = named('project file query', text(MAX_PROJECT_FILE_QUERY));

export const parseProjectFileSearchView = record({
  projectId: parseId,
  query: parseProjectFileQuery,
  matches: named(
    'project file matches',
    list(
      record({
        // An empty path is valid elsewhere and means the top of the folder, but a match has to
        // point at something inside it, so at least one name is required.
        path: (value) => {
          const path = parseProjectFilePath(value);
          if (path.length === 0) throw new ProductContractError('a match names an entry');
          return path;
        },
        ...entryFacts,
      }),
      MAX_PROJECT_FILE_MATCHES,
    ),
  ),
  /** The search stopped early. */
  truncated: parseBoolean,
});
export type ProjectFileSearchView = ReturnType<typeof parseProjectFileSearchView>;
