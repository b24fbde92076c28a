/*
 * Reads the answers that accompany a move out of a project: what can be taken along, what the
 * chosen destination already holds, and how far the copying has come. The preview is one
 * declaration whose lists are read separately. The destination and the progress go through a
 * record first and then a comparison of two numbers that the record cannot relate.
 */
import { parsePersonView } from '../people/people.ts';
import {
  ProductContractError,
  list,
  named,
  nullable,
  oneOf,
  parseId,
  parseUuid,
  record,
  text,
  whole,
} from '../primitives/index.ts';
import { FILE_KINDS, MAX_PROJECT_AUTOMATIONS, MAX_PROJECT_FILES, parseProjectFileName } from './values.ts';

/**
 * Used for a template's own id and for an automation's reference to it, so both follow one rule
 * and fail under one label.
 */
const parseTemplateId = named('template id', parseId);

/** What a new project can take along from this one. */
export const parseProjectMovePreview = record({
  /** Null when the project's folder is not on this computer. */
  entries: named(
    'moved entries',
    nullable(
      list(
        record({ name: parseProjectFileName, kind: named('moved entry kind', oneOf(FILE_KINDS)) }),
        MAX_PROJECT_FILES,
      ),
    ),
  ),
  folderLabel: named('project folder label', text(240)),
  templates: named(
    'moved templates',
    list(
      record({ id: parseTemplateId, title: named('template title', text(512)), owner: parsePersonView }),
      MAX_PROJECT_AUTOMATIONS,
    ),
  ),
  automations: named(
    'moved automations',
    list(
      record({
        id: named('automation id', parseId),
        title: named('automation title', text(512)),
        owner: parsePersonView,
        /** The template that it starts. */
        templateId: parseTemplateId,
      }),
      MAX_PROJECT_AUTOMATIONS,
    ),
  ),
});
/**
 * Entries of null and an empty list differ: the first says that the folder is not here, the second
 * that it is here with nothing listed.
 */
export type ProjectMovePreview = ReturnType<typeof parseProjectMovePreview>;

const readDestination = record({
  /** Paths below the destination where a moved item would meet an existing one; the first of all. */
  clashes: named('clashing paths', list(named('clashing path', text(4096)), 200)),
  clashCount: named('clash count', whole(0)),
  folderName: named('destination folder', text(240)),
  existingItems: named('existing items', whole(0)),
});
export type ProjectMoveDestination = ReturnType<typeof readDestination>;

export function parseProjectMoveDestination(value: unknown): ProjectMoveDestination {
  const destination = readDestination(value);
  // The list stops at 200 paths while the count goes on, so a larger count is normal: 500 with one
  // listed path passes. A count of 0 with one path is refused.
  if (destination.clashCount < destination.clashes.length) {
    throw new ProductContractError('clash count is inconsistent');
  }
  return destination;
}

const readProgress = record({
  total: named('files to copy', whole(0)),
  copied: named('files copied', whole(0)),
  moveId: parseUuid,
});
export type ProjectMoveProgress = ReturnType<typeof readProgress>;

export function parseProjectMoveProgress(value: unknown): ProjectMoveProgress {
  const progress = readProgress(value);
  // Equal numbers pass, which includes 0 of 0 for a move without files, so code that divides by
  // total has to expect zero.
  if (progress.copied > progress.total) throw new ProductContractError('files copied is invalid');
  return progress;
}
