/*
 * Renders the board views against faked backend answers, keyed by request name, and checks either
 * the requests they send or the text they show. Each test hands showPage an element and a table of
 * handlers, then works the page by its visible labels. Where showPage's show is used, show(null)
 * takes the element away and a second show brings it back, which tests what outlives a closed
 * panel. The Monitor tests share one element and one table of empty answers, which they spread
 * first and then override.
 */
import { expect, test, vi } from 'vitest';
import { useCurrentProject } from '../../app/current-project.ts';
import { NavigationProvider, useNavigation } from '../../app/route.tsx';
import { after, click, control, refusal, showPage, type, value } from '../../testing/page.tsx';
import { ChatsProvider } from '../chats/state/context.tsx';
import { TestRuntime } from '../chats/testing/runtime.ts';
import { useBoardChoices, useEntityName } from './choices.ts';
import { NewItem } from './new-item.tsx';
import Monitor from './monitor.tsx';
import { ItemNote } from './note.tsx';
import { ValueField } from './value-field.tsx';

test('the last letters of a note are kept when its panel closes', async () => {
  const save = vi.fn(({ text }: { readonly text: string }) => value(text));
  const { show } = await showPage(<ItemNote workflowId="w1" />, {
    'itemNotes.load': () => value({}),
    'itemNotes.save': save,
  });
  await type('Private note', 'Call Ines');
  // Nothing waits between the last letter and the closing, so the note has to be sent by the
  // closing at the latest. Only the last call counts, since earlier saves may hold part of the
  // text.
  await show(null);
  expect(save.mock.lastCall?.[0]).toMatchObject({ workflowId: 'w1', text: 'Call Ines' });
});

test('a note that could not be saved is there again, and saved then', async () => {
  // Taken in order by shift: the first save is refused, the second accepted. A third would get
  // undefined.
  const answers = [refusal('storage_full'), value(null)];
  const saved: unknown[] = [];
  const note = <ItemNote workflowId="w1" />;
  const { show } = await showPage(note, {
    'itemNotes.load': () => value({}),
    'itemNotes.save': ({ text }: { readonly text: string }) => {
      saved.push(text);
      return answers.shift();
    },
  });
  await type('Private note', 'Call Ines');
  await show(null);
  await show(note);
  // The load handler still answers with no note, so this text can only come from what the renderer
  // kept after the refused save.
  expect(control<HTMLTextAreaElement>('Private note').value).toBe('Call Ines');
  // The exact list also proves that the reopened note is saved without further typing, and only
  // once.
  expect(saved).toEqual(['Call Ines', 'Call Ines']);
});

test('a new item of a board that cannot be read says so, and tries again', async () => {
  // Only the pipeline action reaches this mock, so its call count is not blurred by the other
  // board requests.
  const board = vi.fn(() => refusal('unavailable'));
  await showPage(<NewItem branchId="b1" onCreated={() => undefined} onClose={() => undefined} />, {
    'projects.list': () => value([]),
    'preferences.load': () => value({}),
    'library.workflowTemplate.load': () => value({ branchId: 'b1', nodes: [] }),
    'workflowBoards.request': ({ action }: { readonly action: string }) =>
      action === 'pipeline'
        ? board()
        : value({ boardCompatibility: { entity: { name: 'Order', fields: [] } } }),
  });
  // Counted just before the click, so the test does not depend on how often the first showing
  // asks.
  const before = board.mock.calls.length;
  await click('Try again');
  expect(board.mock.calls.length).toBe(before + 1);
});

test('a new item begins in a project that the member may change', async () => {
  // The answer is a refusal because only the request matters here; the typed parameter lets
  // lastCall be read.
  const launch = vi.fn((_request: object) => refusal('unavailable'));
  await showPage(<NewItem branchId="b1" onCreated={() => undefined} onClose={() => undefined} />, {
    'projects.list': () =>
      value([
        { id: 'p1', name: 'Roastery move', kind: 'shared', role: 'viewer' },
        { id: 'p2', name: 'Suppliers', kind: 'shared', role: 'editor' },
      ]),
    'preferences.load': () => value({ currentProject: 'p1' }),
    'library.workflowTemplate.load': () =>
      value({ branchId: 'b1', templateId: 't1', revision: 1, contentHash: 'f'.repeat(64), nodes: [] }),
    'workflowBoards.request': (request: { readonly action: string }) => {
      if (request.action === 'launch') return launch(request);
      return value({ boardCompatibility: { entity: { name: 'Order', fields: [] } } });
    },
  });
  await type('Name', 'Lot two');
  await click('Start');
  // The kept current project is p1, where the member is a viewer, so the start has to fall to p2,
  // where the role is editor.
  expect(launch.mock.lastCall?.[0]).toMatchObject({ projectId: 'p2' });
});

test('a new item that is there already says which values it did not take over', async () => {
  const field = (name: string) => {
    return { id: crypto.randomUUID(), name, type: 'text', required: true, visible: true };
  };
  // Lot is marked as identity and Origin is not, so the launch can match an existing item by Lot
  // while Origin differs.
  const fields = [{ ...field('Lot'), identity: true }, field('Origin')];
  const differing = [{ field: 'Origin', existing: 'Brazil', yours: 'Peru' }];
  await showPage(<NewItem branchId="b1" onCreated={() => undefined} onClose={() => undefined} />, {
    'projects.list': () => value([]),
    'preferences.load': () => value({}),
    'library.workflowTemplate.load': () =>
      value({ branchId: 'b1', templateId: 't1', revision: 1, contentHash: 'f'.repeat(64), nodes: [] }),
    'workflowBoards.request': ({ action }: { readonly action: string }) =>
      action === 'launch'
        ? value({ context: null, identity: { matchedExisting: 'w1', filled: [], differing } })
        : value({ boardCompatibility: { entity: { name: 'Delivery', fields } } }),
  });
  await type('Name', 'Huila');
  await type('Lot', '26-118');
  await type('Origin', 'Peru');
  await click('Start');
  // Of the two values in differing, the member's own is named: Peru, not the existing Brazil.
  expect(document.body.textContent).toContain('Origin (Peru)');
});

/**
 * Fixed rather than random, because the expected requests below use it as a key in patch and data.
 */
const ORIGIN = '0b0e7a52-6c1d-4a0e-9d55-3f6f0c0a1e03';

// Each row gives the field changed after the unanswered start, what the later answer adds to the
// started item, and the one request expected after the repeat. Null means that no further request
// may follow.
test.each([
  [
    'the item gets the value that was changed since',
    { field: 'Origin', text: 'Peru', made: {} },
    { action: 'entity.patch', workflowId: 'w1', patch: { [ORIGIN]: { before: 'Brazil', after: 'Peru' } } },
  ],
  [
    'the item under its first name is offered, and no second one started',
    { field: 'Name', text: 'Huila', made: {} },
    null,
  ],
  [
    'an item that was on the board before keeps its values',
    { field: 'Origin', text: 'Peru', made: { identity: { matchedExisting: 'w1' } } },
    { action: 'launch', data: { [ORIGIN]: 'Peru' } },
  ],
])('after a start that went unanswered, %s', async (_case, { field, text, made }, last) => {
  const fields = [{ id: ORIGIN, name: 'Origin', type: 'text', required: true, visible: true }];
  const started = value({ context: { workflowId: 'w1', stateId: 's1' }, ...made });
  const sent: { readonly request: object; readonly id: string | undefined }[] = [];
  const onCreated = vi.fn();
  await showPage(<NewItem branchId="b1" onCreated={onCreated} onClose={() => undefined} />, {
    'projects.list': () => value([]),
    'preferences.load': () => value({}),
    'library.workflowTemplate.load': () =>
      value({ branchId: 'b1', templateId: 't1', revision: 1, contentHash: 'f'.repeat(64), nodes: [] }),
    'workflowBoards.request': (request: { readonly action: string }, id) => {
      // Reads of the board are answered here and not recorded, so sent holds only requests that
      // change something.
      if (!['launch', 'entity.patch'].includes(request.action))
        return value({ boardCompatibility: { entity: { name: 'Delivery', fields } } });
      sent.push({ request, id });
      // The first request fails as offline and retryable, which leaves open whether the item was
      // made. Everything after it, a patch included, gets the started item w1.
      return sent.length === 1 ? { ...refusal('offline'), retryable: true } : started;
    },
  });
  await type('Name', 'Santos');
  await type('Origin', 'Brazil');
  await click('Start');
  await type(field, text);
  await click('Start');
  // The second Start repeats the first request unchanged, id included, although the form was
  // edited in between. With Origin changed to Peru, sent[1] still carries Brazil, and the
  // difference follows as a request of its own.
  expect(sent[1]).toEqual(sent[0]);
  // toMatchObject also compares the length of arrays, so the empty list fails if anything more was
  // sent.
  expect(sent.slice(2)).toMatchObject(last ? [{ request: last }] : []);
  // After the change of name from Santos to Huila, the item made under Santos is offered, and
  // onCreated is reached only through Open.
  if (!last) {
    expect(document.body.textContent).toContain('“Santos” already exists.');
    await click('Open');
  }
  expect(onCreated).toHaveBeenCalledWith('w1');
});

test.each([
  ['number', 1],
  ['text', 0],
] as const)('Enter in a %s of a form sends the form %i times', async (kind, times) => {
  // preventDefault keeps the form from navigating away when it is sent.
  const send = vi.fn((event: { preventDefault(): void }) => event.preventDefault());
  const field = { id: 'f1', name: 'Bags', type: kind, required: true, visible: true };
  await showPage(
    <form onSubmit={send}>
      <label htmlFor="bags">Bags</label>
      <ValueField id="bags" field={field} value={null} onChange={() => undefined} />
    </form>,
    {},
  );
  // An event made by script does not trigger the browser's own sending of a form, so the one send
  // expected for a number has to come from ValueField.
  const enter = new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true });
  await after(() => control('Bags').dispatchEvent(enter));
  expect(send).toHaveBeenCalledTimes(times);
});

const monitor = (
  <NavigationProvider>
    <Monitor />
  </NavigationProvider>
);
/**
 * Spread before a test's own handlers; spread after them, its empty lists would replace theirs.
 */
const NOTHING_ELSE = {
  'projects.list': () => value([]),
  'preferences.load': () => value({}),
  'library.list': () => value({ items: [], nextCursor: null }),
  'workflows.list': () => value({ items: [], nextCursor: null }),
};

test('a colleague’s new item on another board does not change the one that shows', async () => {
  // The handler reads this variable at each request, so reassigning it later changes the next
  // catalogue.
  let boards = ['Suppliers', 'Cafés'];
  const { show } = await showPage(monitor, {
    ...NOTHING_ELSE,
    'workflowBoards.request': ({ action }: { readonly action: string }) =>
      action === 'catalogue'
        ? value({ catalogue: boards.map((title) => ({ title, templateBranchId: title })) })
        : value({}),
  });
  const shown = () => document.querySelector('[role=combobox]')?.textContent;
  expect(shown()).toBe('Suppliers');
  await show(null);
  // Cafés now comes first. Suppliers stays because useShownBoard keeps the first board shown
  // together with its project, and prefers it to the first one in the list.
  boards = boards.toReversed();
  await show(monitor);
  expect(shown()).toBe('Suppliers');
});

const [SUPPLIERS, FAIR] = ['0b0e7a52-6c1d-4a0e-9d55-3f6f0c0a1e01', '0b0e7a52-6c1d-4a0e-9d55-3f6f0c0a1e02'];

test('an item that is opened from elsewhere brings its own board and project, and leaves the others as they were', async () => {
  // Sits in the same NavigationProvider as Monitor, so its buttons change the route that Monitor
  // reads.
  const Links = () => {
    const { go } = useNavigation();
    const { choose } = useCurrentProject();
    // Chooses the project first and then goes to the monitor without a workflowId, so no item
    // decides the board any more.
    const goBack = () => {
      choose(SUPPLIERS);
      go({ view: 'monitor' });
    };
    return (
      <>
        <button onClick={() => go({ view: 'monitor', workflowId: 'w2' })}>Hall 4</button>
        <button onClick={goBack}>Back</button>
      </>
    );
  };
  const templates = ['Onboarding', 'Stands'].map((title) => ({ id: title, title, entityIcon: 'box' }));
  const chosen: unknown[] = [];
  // The item names its board but no project. That has to be found through its task: tasks.load
  // puts t1 in FAIR.
  const item = {
    branchId: 'Stands',
    taskIds: { n1: 't1' },
    definition: { states: [], nodes: [], edges: [] },
  };
  await showPage(
    <ChatsProvider>
      <NavigationProvider>
        <Links />
        <Monitor />
      </NavigationProvider>
    </ChatsProvider>,
    {
      ...NOTHING_ELSE,
      'projects.list': () => value([SUPPLIERS, FAIR].map((id) => ({ id, name: id, kind: 'shared' }))),
      'preferences.load': () => value({ currentProject: SUPPLIERS }),
      'preferences.save': (change: object) => {
        chosen.push(change);
        return value(null);
      },
      'library.list': () => value({ items: templates, nextCursor: null }),
      'tasks.load': () => value({ id: 't1', projectId: FAIR }),
      'workflowBoards.request': ({ action, workflowId, projectId }: Record<string, string>) => {
        // Each project uses one board, so the title that shows also tells which project was asked
        // for.
        const title = projectId === FAIR ? 'Stands' : 'Onboarding';
        return value({
          ...(action === 'catalogue' && { catalogue: [{ title, templateBranchId: title }] }),
          ...(action === 'context' && workflowId === 'w2' && { context: item }),
        });
      },
    },
    new TestRuntime().desktop,
  );
  const shown = () => document.querySelector('[role=combobox]')?.textContent;
  await click('Hall 4');
  expect(shown()).toBe('Stands');
  // Searched as text, so the test does not depend on the shape of the saved preference.
  expect(JSON.stringify(chosen)).toContain(FAIR);
  await click('Back');
  // In the first project Stands is merely an unused template, so the board that came with the item
  // must not carry over.
  expect(shown()).toBe('Onboarding');
});

test('a board whose last item is finished still names its items', async () => {
  // With an empty catalogue the first choice comes from the library and has no entity name, which
  // makes useEntityName ask for template.status.
  const ItemName = () => useEntityName(useBoardChoices('p1').choices[0]);
  await showPage(<ItemName />, {
    ...NOTHING_ELSE,
    'library.list': () =>
      value({ items: [{ id: 'b1', title: 'Tasting', entityIcon: 'box' }], nextCursor: null }),
    'workflowBoards.request': ({ action }: { readonly action: string }) =>
      value({
        ...(action === 'catalogue' && { catalogue: [] }),
        ...(action === 'template.status' && { boardCompatibility: { entity: { name: 'Sample' } } }),
      }),
  });
  // Sample is the name of the items; the title of the board, Tasting, would be wrong here.
  expect(document.body.textContent).toBe('Sample');
});

test('a board says that its items are hidden because none of them is the member’s own', async () => {
  const definition = { entity: { name: 'Supplier' }, states: [{ id: 's1', name: 'New' }], nodes: [] };
  // The stage counts one item while the page below returns no cards, which is how hidden items
  // look to the board.
  const pipeline = { definition, counts: { s1: 1 } };
  await showPage(monitor, {
    ...NOTHING_ELSE,
    'workflowBoards.request': ({ action }: { readonly action: string }) =>
      value({
        ...(action === 'catalogue' && { catalogue: [{ title: 'Suppliers', templateBranchId: 'b1' }] }),
        ...(action === 'pipeline' && { pipeline }),
        ...(action === 'pipeline.page' && { page: { cards: [], nextCursor: null } }),
      }),
  });
  const says = () => document.body.textContent.includes('None of these items is yours.');
  // An empty page alone must not bring the message; it belongs to the Mine filter.
  expect(says()).toBe(false);
  await click('Mine');
  expect(says()).toBe(true);
  await click('Show everyone’s');
  expect(says()).toBe(false);
});
