/*
 * Checks that a search in the list of open tasks also turns up finished ones, and that it says so
 * when nothing is found at all.
 */
import { expect, test } from 'vitest';
import { after, showPage, value } from '../../testing/page.tsx';
import { ChatsProvider } from '../chats/state/context.tsx';
import { TestRuntime } from '../chats/testing/runtime.ts';
import { ScopeList } from './scope-list.tsx';
import { EVERYTHING } from './scopes.ts';

test.each([
  ['finds what is done', 'sum', 'Done'],
  ['says when nothing matches', 'bags', 'Nothing matches'],
])('a search among the open tasks %s', async (_case, search, shown) => {
  // Answers with a task only when completed ones are asked for with the search 'sum'. Any other
  // query gets an empty page, so in the first case the match can come only from the finished
  // tasks.
  const list = ({ query }: { readonly query: { readonly search: string; readonly status: string } }) =>
    value({
      items: query.status === 'completed' && query.search === 'sum' ? [{ id: 't1', title: 'Sum up' }] : [],
      nextCursor: null,
    });
  const nothing = () => undefined;
  const panel = { openId: null, open: nothing, enter: nothing, close: nothing } as never;
  await showPage(
    <ChatsProvider>
      <ScopeList
        scope="open"
        narrowing={{ ...EVERYTHING, search }}
        list={{ current: null }}
        panel={panel}
        onClear={nothing}
        onNew={nothing}
      />
    </ChatsProvider>,
    { 'tasks.list': list },
    new TestRuntime().desktop,
  );
  // Lets pending work settle before the page's text is read.
  await after(() => undefined);
  expect(document.body.textContent).toContain(shown);
});
