/*
 * Defines the library rows for browsing branches, running commands, importing skills and sharing.
 * Pages, branches and mutation values come with a serializer beside their parser, because the
 * application's form is turned back into wire form on the way out. The recipient, share and
 * discovery rows have none and pass their value on as it is.
 */
import {
  parseLibraryBranchView,
  parseLibraryPage,
  serializeLibraryBranchView,
  serializeLibraryPage,
} from '../library/branches.ts';
import {
  parseLibraryCommand,
  parseLibraryMutationValue,
  serializeLibraryMutationValue,
} from '../library/commands.ts';
import { parseLibraryShares, parseLibrarySharesPage } from '../library/shares.ts';
import { parseLocalSkillDiscovery } from '../library/skill-discovery.ts';
import { parsePeople } from '../people/people.ts';
import {
  LIBRARY_COMPONENT_TYPES,
  named,
  oneOf,
  optional,
  pageRequest,
  parseBoolean,
  parseEmptyPayload,
  parseId,
  record,
} from '../primitives/index.ts';
import { operation } from './operation.ts';

/**
 * Shared by both share rows, so they accept the same directions and name the field alike in
 * errors.
 */
const parseDirection = named('library share direction', oneOf(['received', 'sent']));

export const libraryOperations = {
  'library.list': operation(
    record({ page: pageRequest(50), componentType: optional(oneOf(LIBRARY_COMPONENT_TYPES)) }),
    {
      method: 'listLibrary',
      // Leaves the second argument off instead of passing undefined: a payload with only a page
      // gives [page], one with a component type gives [page, componentType].
      args: ({ page, componentType }) => (componentType === undefined ? [page] : [page, componentType]),
      value: parseLibraryPage,
      serialize: serializeLibraryPage,
    },
  ),
  'library.load': operation(record({ branchId: parseId }), {
    method: 'loadLibraryBranch',
    args: ({ branchId }) => [branchId],
    value: parseLibraryBranchView,
    serialize: serializeLibraryBranchView,
  }),
  'library.execute': operation(record({ command: parseLibraryCommand }), {
    method: 'executeLibrary',
    args: ({ command }) => [command],
    value: parseLibraryMutationValue,
    serialize: serializeLibraryMutationValue,
    // One method serves both changes and a plain load, so the payload decides: kind 'fork' is a
    // command, 'load_skill_package' is not.
    command: ({ command }) => command.kind !== 'load_skill_package',
  }),
  'library.discoverSkills': operation(record({ chooseDirectory: parseBoolean }), {
    method: 'discoverLibrarySkills',
    args: ({ chooseDirectory }) => [chooseDirectory],
    value: parseLocalSkillDiscovery,
  }),
  'library.importSkill': operation(record({ selectionId: optional(parseId) }), {
    method: 'importLibrarySkill',
    // Without a selection the method is called with no arguments at all.
    args: ({ selectionId }) => (selectionId === undefined ? [] : [selectionId]),
    value: parseLibraryBranchView,
    serialize: serializeLibraryBranchView,
    command: true,
  }),
  'library.recipients': operation(parseEmptyPayload, {
    method: 'listLibraryShareRecipients',
    value: parsePeople,
  }),
  'library.shares': operation(record({ direction: parseDirection }), {
    method: 'listLibraryShares',
    args: ({ direction }) => [direction],
    value: parseLibraryShares,
  }),
  'library.sharesPage': operation(record({ direction: parseDirection, page: pageRequest(100) }), {
    method: 'listLibrarySharesPage',
    args: ({ direction, page }) => [direction, page],
    value: parseLibrarySharesPage,
  }),
};
