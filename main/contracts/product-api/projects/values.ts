import { OpaqueWorkspaceHandleIdSchema } from '../../harness/identifiers.ts';
import { hasDuplicates } from '../../values/distinct.ts';
import {
  ProductContractError,
  boundedString,
  distinct,
  list,
  oneOf,
  parseArray,
  parseUuid,
  refusedAs,
} from '../primitives/index.ts';

export const PROJECT_ROLES = ['manager', 'editor', 'collaborator', 'viewer'] as const;
export type ProjectRole = (typeof PROJECT_ROLES)[number];

export const MAX_PROJECTS = 1000;
export const MAX_PROJECT_MEMBERS = 2000;
export const MAX_PROJECT_HANDOVER_ITEMS = 5000;
export const MAX_PROJECT_HANDOVER_ASSIGNMENTS = 2000;
export const MAX_PROJECT_AUTOMATIONS = 500;
export const MAX_PROJECT_FILES = 2000;
export const MAX_PROJECT_FILE_DEPTH = 64;
export const MAX_PROJECT_FILE_QUERY = 120;
export const MAX_PROJECT_FILE_MATCHES = 500;
export const MAX_PROJECT_FOLDER_SUGGESTIONS = 5;
export const MAX_UPGRADE_PROJECTS = 1000;
export const MAX_UPGRADE_FOLDERS = 1000;
export const MAX_PROJECT_ICON_LENGTH = 40;
export const DEFAULT_PROJECT_ICON = 'folder';

/** "private" is a member's own project without a shared folder. */
export const PROJECT_KINDS = ['private', 'shared'] as const;
export const FILE_KINDS = ['file', 'folder'] as const;

const PROJECT_ICON_PATTERN = /^[a-z0-9]+(?:-[a-z0-9]+)*$/;
/** Shown for the private project alone. */
const PRIVATE_ICON = 'lock';

export function parseProjectName(value: unknown): string {
  const name = boundedString(value, 'project name', 120);
  if (name.trim() === '') throw new ProductContractError('project name is invalid');
  return name;
}

export function parseProjectIcon(value: unknown): string {
  const icon = boundedString(value, 'project icon', MAX_PROJECT_ICON_LENGTH);
  if (!PROJECT_ICON_PATTERN.test(icon) || icon === PRIVATE_ICON) {
    throw new ProductContractError('project icon is invalid');
  }
  return icon;
}

export function parseProjectRole(value: unknown): ProjectRole {
  return oneOf(PROJECT_ROLES)(value, 'project role');
}

/** The name of one file or folder, never a way out of its folder. */
export function parseProjectFileName(value: unknown): string {
  const name = boundedString(value, 'project file name', 255);
  if (name === '.' || name === '..' || /[/\\]/.test(name)) {
    throw new ProductContractError('project file name is invalid');
  }
  return name;
}

/** Leads from the top of a project's folder to an entry; the empty list is the top itself. */
export function parseProjectFilePath(value: unknown): readonly string[] {
  const path = parseArray(value, parseProjectFileName, MAX_PROJECT_FILE_DEPTH, 'project file path');
  if (path.some((name) => name.startsWith('.'))) {
    throw new ProductContractError('project file path is invalid');
  }
  return path;
}

const readMoveNames = distinct(
  'moved entries repeat a name',
  list(parseProjectFileName, MAX_PROJECT_FILES),
  (name) => name,
);

/** The top-level entries that a move takes along. */
export function parseProjectMoveNames(value: unknown): readonly string[] {
  return readMoveNames(value, 'moved entries');
}

export function parseProjectMoveIds(value: unknown, label: string): readonly string[] {
  const ids = parseArray(value, parseUuid, MAX_PROJECT_AUTOMATIONS, label);
  if (hasDuplicates(ids.map((id) => id.toLowerCase()))) {
    throw new ProductContractError(`${label} repeat an item`);
  }
  return ids;
}

/** Stands for a folder of this computer that the member chose. */
export const parseWorkspaceHandle = refusedAs('workspace handle is invalid', (value) =>
  OpaqueWorkspaceHandleIdSchema.parse(value),
);
