/*
 * Describes the calls for finding people and listing directory entries. An entry joins a reader
 * for the request, the name of an application method, a function that turns the parsed request
 * into that method's arguments, and a reader for the answer. Search and resolve both send their
 * query through parsePeopleContext, so the same pairing of purpose and context id holds for both,
 * and both answers are read as a people page.
 */
import { productOk } from '../../product/result.ts';
import { parseDirectoryPage, parsePeopleContext, parsePeoplePage } from '../people/people.ts';
import {
  MAX_PRODUCT_PAGE_LIMIT,
  exactRecord,
  list,
  named,
  nullableText,
  oneOf,
  openText,
  parseId,
  parseNullProductValue,
  record,
  whole,
} from '../primitives/index.ts';
import { operation, optionalOperation } from './operation.ts';

const parseSearchText = openText(120);
const parseCursor = nullableText(4096);
const parseSelection = list(named('person id', parseId), 200);

/**
 * parsePeopleContext gives back only purpose and contextId, so search and cursor must be added to
 * the result here or they would be lost.
 */
function parseSearch(value: unknown) {
  const query = exactRecord(value, ['purpose', 'contextId', 'search', 'cursor']);
  return {
    ...parsePeopleContext(query),
    search: parseSearchText(query.search, 'people search'),
    cursor: parseCursor(query.cursor, 'people cursor'),
  };
}

function parseResolve(value: unknown) {
  const query = exactRecord(value, ['purpose', 'contextId', 'userIds']);
  return { ...parsePeopleContext(query), userIds: parseSelection(query.userIds, 'selected people') };
}

export const peopleOperations = {
  'people.search': operation(record({ requestId: parseId, query: parseSearch }), {
    method: 'searchPeople',
    // The request id is checked but not handed on; the method gets the query and the signal.
    args: ({ query }, signal) => [query, signal],
    value: parsePeoplePage,
  }),
  'people.resolve': operation(record({ requestId: parseId, query: parseResolve }), {
    method: 'resolvePeople',
    args: ({ query }, signal) => [query, signal],
    value: parsePeoplePage,
  }),
  /** Ends the running search of the same request id; nothing is asked of the application. */
  'people.cancel': optionalOperation(record({ requestId: parseId }), {
    method: null,
    value: parseNullProductValue,
    // With no method to call, the answer is a successful null, which agrees with the null reader
    // in value.
    unserved: () => productOk(null),
  }),
  'directory.list': operation(
    record({
      kind: named('directory kind', oneOf(['members', 'share_recipients', 'workflows'])),
      search: named('directory search', openText(120)),
      cursor: named('directory cursor', nullableText(512)),
      limit: named('directory limit', whole(1, MAX_PRODUCT_PAGE_LIMIT)),
    }),
    {
      method: 'listDirectory',
      // The whole parsed request goes on as one object, not as separate arguments.
      args: (request) => [request],
      value: parseDirectoryPage,
    },
  ),
};
