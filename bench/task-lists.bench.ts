// The first page of each task list must not depend on how many tasks the organization has.
import { sessionFixture } from '../main/cloud/testing/session-fixture.ts';
import { dispatchDesktopProductRequest } from '../main/contracts/product-api/dispatch.ts';
import { parseDesktopProductRequest } from '../main/contracts/product-api/requests.ts';
import { productApplication } from '../main/product/testing/application.ts';
import { TestLocalData } from '../main/product/testing/local-data.ts';
import type { Row } from '../tooling/bench/row.ts';
import { copyOf, openCopy } from './support/local-copy.ts';

const FILTERS = { workflowSearch: '', priority: null, taskStatus: null, due: { kind: 'any' } };
/**
 * What each list adds to the common query. These fields are spread last, so "today" asks for 5
 * tasks where the others ask for 50.
 */
const SCOPES: Readonly<Record<string, object>> = {
  open: {},
  assigned: {},
  scheduled: {},
  alerts: { alertKind: 'needs_me' },
  today: { limit: 5, dueThrough: '2027-01-01' },
  completed: {},
  cancelled: {},
  archived: {},
  cancelled_or_archived: {},
};

/**
 * Opens the mixed copy of this size behind a product application and returns one read of the list.
 * The connection stays open between reads, so the caller has to close it.
 */
async function openList(size: number, query: { readonly limit: number }) {
  const access = openCopy(copyOf(size, 'mixed'));
  const session = sessionFixture({ minutesLeft: 60 });
  await session.controller.restore();
  const localData = new TestLocalData();
  localData.access = access;
  localData.publish('fresh');
  const product = productApplication(session, localData);
  // Parsed once, outside the read, so that a read is only the dispatch and what lies behind it.
  const request = parseDesktopProductRequest({
    schemaVersion: 1,
    operation: 'tasks.list',
    payload: { query },
  });
  const read = () => dispatchDesktopProductRequest(product, request, new AbortController().signal);
  // Both sizes must do the same work, or the ratio says nothing.
  const answer = (await read()) as { value?: { items: readonly unknown[] } };
  // An answer without a value fails here too, since undefined differs from the limit.
  if (answer.value?.items.length !== query.limit) throw new Error(`The page of ${size} tasks is not full.`);
  return { read, close: () => access.connection.close() };
}

export const rows: readonly Row[] = Object.entries(SCOPES).map(([status, more]) => ({
  name: `the task list "${status}", 100,000 tasks against 1,000`,
  limit: 1.5,
  async prepare(brief) {
    const query = { status, search: '', cursor: null, limit: 50, filters: FILTERS, ...more };
    // Both copies hold 1,000 tasks of the member's own; the larger one adds only those of a
    // colleague. A brief run takes 10,000 tasks, which are quicker to make.
    const [small, large] = [await openList(1_000, query), await openList(brief ? 10_000 : 100_000, query)];
    return { plain: small.read, ours: large.read, end: () => [small, large].forEach(({ close }) => close()) };
  },
}));
