/*
 * Tests table reads through a running backend: filters, order, the form of times, refused queries
 * and who sees which rows. The backend and mara's signed-in desktop are created once and shared by
 * the tests, so rows written by one test stay for the next. The filter cases work on four tasks
 * with the description 'queried', which titles adds to each query to keep other tasks out.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Backend, startBackend } from '../main.ts';
import { Desktop } from '../testing/desktop.ts';

let backend: Backend;
let mara: Desktop;
beforeAll(async () => {
  backend = await startBackend();
  mara = await Desktop.signedIn(backend, 'mara');
  // The titles hold signs that mean something in a filter or a pattern: comma, quotes, brackets,
  // percent and underscore. 'gamma x50' is there to catch a lost escape, since an unescaped
  // Gamma_% would match it too.
  for (const [title, dueOn] of [
    ['Alpha, "first"', '2030-01-01'],
    ['Bêta (b)', '2030-01-02'],
    ['Gamma_50%', null],
    ['gamma x50', null],
  ] as const) {
    await mara.newTask(title, { dueOn, priority: 'critical', description: 'queried' });
  }
});
afterAll(() => backend.close());

/**
 * The case's own parameters come last and so may replace the defaults. The order of the rows is
 * kept, which is why a case expecting several rows also asks for an order.
 */
const titles = async (query: Record<string, string>) =>
  (await mara.rows('tasks', { select: 'title', description: 'eq.queried', ...query })).map(
    ({ title }) => title,
  );

/**
 * Capitals sort before small letters here, so 'Gamma_50%' precedes 'gamma x50'. With case ignored,
 * the space would come before the underscore and turn the two round.
 */
const BY_TITLE = { order: 'title.asc' };
const [ALPHA, BETA, GAMMA, PLAIN] = ['Alpha, "first"', 'Bêta (b)', 'Gamma_50%', 'gamma x50'];

// In the last case Alpha has the due date of the position, and its id is not above the given one,
// so it is left out; Bêta is later and the two tasks without a date pass the null test. The BÊTA
// case needs case folding beyond ASCII, which SQLite's own LIKE does not do.
test.each([
  ['equal to a text with signs', { title: `eq.${ALPHA}` }, [ALPHA]],
  [
    'one of a quoted list',
    { title: String.raw`in.("Alpha, \"first\"","Bêta (b)")`, ...BY_TITLE },
    [ALPHA, BETA],
  ],
  ['an empty list', { title: 'in.()' }, []],
  ['no value', { due_on: 'is.null', ...BY_TITLE }, [GAMMA, PLAIN]],
  ['some value', { due_on: 'not.is.null', ...BY_TITLE }, [ALPHA, BETA]],
  ['a flag', { feedback_required: 'is.false', priority: 'eq.critical', limit: '1', ...BY_TITLE }, [ALPHA]],
  ['a figure', { revision: 'eq.1', limit: '1', ...BY_TITLE }, [ALPHA]],
  ['an escaped pattern', { title: String.raw`ilike.GAMMA\_50\%` }, [GAMMA]],
  ['a pattern in capitals', { title: 'ilike.BÊTA%' }, [BETA]],
  ['no match of a pattern', { title: 'not.ilike.gamma%', ...BY_TITLE }, [ALPHA, BETA]],
  [
    'one of several conditions',
    { and: String.raw`(or(title.eq."Bêta (b)",title.ilike.Gamma\_%))`, ...BY_TITLE },
    [BETA, GAMMA],
  ],
  [
    'after a position, with empty values last',
    {
      and: '(or(due_on.gt.2030-01-01,and(due_on.eq.2030-01-01,id.gt.ffffffff-ffff-4fff-bfff-ffffffffffff),due_on.is.null))',
      order: 'due_on.asc.nullslast,title.asc',
    },
    [BETA, GAMMA, PLAIN],
  ],
])('rows with %s', async (_name, query, expected) => {
  expect(await titles(query as Record<string, string>)).toEqual(expected);
});

// The time 09:00 at +01:00 comes back as 08:00 at +00:00. The filter reuses the returned
// updated_at text unchanged and must still find the row.
test('times come as the database writes them, finer than the desktop’s own and with an offset', async () => {
  const { task } = await mara.newTask('Timed', { scheduledFor: '2030-01-02T09:00:00.000+01:00' });
  expect(task.scheduled_for).toBe('2030-01-02T08:00:00+00:00');
  const read = { select: 'updated_at', updated_at: `eq.${task.updated_at}` };
  expect(await mara.rows('tasks', read)).toEqual([
    { updated_at: expect.stringMatching(/T[\d:]{8}\.\d{6}\+00:00$/) },
  ]);
});

// A parameter name that is no column is refused like an unknown column in select, SQL signs or
// not. An undefined message is left unchecked.
test.each([
  ['tasks?select=title,colour', 400, '42703', 'column tasks.colour does not exist'],
  ["tasks?select=title&title');drop table records;--=eq.1", 400, '42703', undefined],
  ['tasks?select=title&limit=201', 400, 'PGRST100', undefined],
  ['tasks?select=title&owner_id=eq.mara', 400, '22P02', 'invalid input syntax for type uuid: "mara"'],
  ['secrets?select=id', 404, 'PGRST205', undefined],
])('%s is refused', async (path, status, code, message) => {
  const answer = await mara.call('GET', `/rest/v1/${path}`);
  expect([answer.status, answer.body.code]).toEqual([status, code]);
  if (message) expect(answer.body.message).toBe(message);
});

test('members read their own work, their projects and their colleagues, and nothing else', async () => {
  const tomas = await Desktop.signedIn(backend, 'tomas');
  // 200 is accepted while 201 is refused above. A row cut off by a smaller limit would look like a
  // hidden one.
  const all = { select: 'title', limit: '200' };
  const [own, other] = await Promise.all([mara.rows('tasks', all), tomas.rows('tasks', all)]);
  const seen = (rows: { title: string }[], title: string) => rows.some((row) => row.title === title);
  expect([seen(own, 'Book the train to Gothenburg'), seen(other, 'Book the train to Gothenburg')]).toEqual([
    true,
    false,
  ]);
  expect([seen(own, 'Print the shelf cards'), seen(other, 'Print the shelf cards')]).toEqual([true, false]);
  expect([
    seen(own, 'Plan the barista training in November'),
    seen(other, 'Plan the barista training in November'),
  ]).toEqual([true, true]);
  const comments = await tomas.rows('task_comments', { select: 'body', limit: '200' });
  expect(comments.some(({ body }) => body.startsWith('B reads best'))).toBe(false);
  // The count depends on who shares an organization with tomas, himself included.
  expect(await tomas.rows('profiles', { select: 'display_name' })).toHaveLength(6);
});
