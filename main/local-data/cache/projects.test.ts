/*
 * Tests the project reads of the cache against published fixture data: which projects a member
 * sees and in what order, who is in them, and what is counted. The first two tests share one small
 * data set, whose task keys name the case each task stands for. The last builds its own, with more
 * projects than one list returns.
 */
import { expect, test } from 'vitest';
import { DEFAULT_SQLITE_CACHE_LIMITS } from './limits.ts';
import { CacheFixture, now, record, scope } from '../testing/cache-fixture.ts';

const me = scope.accountId;
const other = '99999999-9999-4999-8999-999999999999';
const organization_id = scope.organizationId;
/**
 * Takes a single digit, since the text before it already holds eleven of the last group's twelve.
 */
const id = (number: number) => `00000000-0000-4000-8000-00000000000${number}`;

function project(number: number, columns: object = {}) {
  return record(id(number), 1, { organization_id, kind: 'shared', updated_at: now, ...columns });
}

/**
 * The record id joins project and user with a colon, and the payload repeats both; the queries
 * under test check the name and the payload.
 */
function member(number: number, userId: string, created_at = now) {
  const project_id = id(number);
  return record(`${project_id}:${userId}`, 1, { organization_id, project_id, user_id: userId, created_at });
}

const task = {
  organization_id,
  project_id: id(1),
  owner_id: me,
  status: 'not_started',
  execution_type: 'agent',
};
/**
 * Each entry overrides the base task. The first five are project 1's open tasks; of these, input
 * and reviewed wait for the member. The task seen differs from reviewed only in its execution
 * type, so naming the member as reviewer is not enough.
 */
const TASKS: Readonly<Record<string, object>> = {
  open: {},
  waiting: { status: 'waiting', owner_id: other },
  input: { status: 'needs_input' },
  reviewed: { status: 'needs_review', owner_id: other, reviewer_id: me, execution_type: 'agent_review' },
  seen: { status: 'needs_review', owner_id: other, reviewer_id: me },
  gave_up: { status: 'error', execution_error: 'retry_exhausted', run_status: 'failed' },
  done: { status: 'completed' },
  shelved: { archived_at: now },
  of_old_workflow: { workflow_id: 'old' },
  elsewhere: { project_id: id(2) },
};

function fixture(): CacheFixture {
  const device = new CacheFixture();
  // Project 2's time, 12:00:01 at +01:00, is 11:00:01 in UTC, so the order can only come out right
  // if offsets are taken into account. Project 4 has no membership record for the member.
  device.publish({
    projects: [
      project(1),
      project(2, { updated_at: '2026-05-01T12:00:01.000+01:00' }),
      project(3, { kind: 'private', updated_at: '2020-01-01T00:00:00.000Z' }),
      project(4),
      project(5),
    ],
    project_members: [
      member(1, me, '2026-05-02T00:00:00.000Z'),
      member(1, other),
      member(2, me),
      member(3, me),
      member(4, other),
      member(5, me),
    ],
    workflows: [
      record('old', 1, { organization_id, project_id: id(1), archived_at: now }),
      record('new', 1, { organization_id, project_id: id(1) }),
    ],
    tasks: Object.entries(TASKS).map(([key, columns]) => record(key, 1, { ...task, ...columns })),
  });
  return device;
}

test('the member sees their projects and who is in them', () => {
  const { cache } = fixture();
  const ids = cache.listProjectRecords({ scope, actorId: me }).map((entry) => entry.id);
  // Project 3 leads as the private one despite its old date, project 2 follows by time, and 1 and
  // 5 tie and fall back to their ids.
  expect(ids).toEqual([id(3), id(2), id(1), id(5)]);
  // Project 2 is asked for twice and first, yet its member comes once and last. In project 1 the
  // other user joined earlier and so precedes the member.
  const members = cache.listProjectMemberRecords({ scope, projectIds: [id(2), id(1), id(2)] });
  expect(members.map((entry) => entry.id)).toEqual([`${id(1)}:${other}`, `${id(1)}:${me}`, `${id(2)}:${me}`]);
});

test('a project counts its open work and what of it waits for the member', () => {
  const { cache } = fixture();
  const counts = () =>
    Object.fromEntries(cache.projectCounts({ scope, actorId: me, projectIds: [id(1), id(2), id(3)] }));
  expect(counts()).toEqual({
    [id(1)]: { workflows: 1, openTasks: 5, needsMe: 2 },
    [id(2)]: { workflows: 0, openTasks: 1, needsMe: 0 },
    [id(3)]: { workflows: 0, openTasks: 0, needsMe: 0 },
  });
  // The overlay completes the task called input without changing its published record, so both
  // openTasks and needsMe must drop by one.
  cache.putOptimisticOverlay({
    scope,
    collection: 'tasks',
    recordId: 'input',
    expectedRevision: 1,
    idempotencyKey: other,
    createdAt: now,
    payload: { ...task, status: 'completed' },
  });
  expect(counts()[id(1)]).toEqual({ workflows: 1, openTasks: 4, needsMe: 1 });
});

test('of more projects than a list takes, the first are listed and all are counted', () => {
  const device = new CacheFixture({ ...DEFAULT_SQLITE_CACHE_LIMITS, maximumPageRecords: 4_000 });
  const uuidOf = (number: number) => `00000000-0000-4000-8000-${String(number).padStart(12, '0')}`;
  const ids = Array.from({ length: 1_002 }, (_, index) => uuidOf(index));
  const member = (projectId: string, userId: string) =>
    record(`${projectId}:${userId}`, 1, { organization_id, project_id: projectId, user_id: userId });
  // The private project has the highest id, so it would fall outside the first thousand if the
  // list went by id alone.
  const own = ids.at(-1)!;
  const others = ids.slice(0, 50);
  device.publish({
    projects: ids.map((projectId) =>
      record(projectId, 1, {
        organization_id,
        updated_at: now,
        kind: projectId === own ? 'private' : 'shared',
      }),
    ),
    project_members: [...ids.map((id) => member(id, me)), ...others.map((userId) => member(ids[0]!, userId))],
  });
  const listed = device.cache.listProjectRecords({ scope, actorId: me }).map(({ id }) => id);
  expect([listed.length, listed[0]]).toEqual([1_000, own]);
  expect(device.cache.countProjects({ scope, actorId: me })).toBe(1_002);
  // The first project has the member and 50 others, which gives 51 people but only 4 records: the
  // member's own and the 3 shown. The second has the member alone.
  const people = device.cache.projectPeople({ scope, actorId: me, projectIds: ids.slice(0, 2), shown: 3 });
  expect([...people.values()].map(({ count, records }) => [count, records.length])).toEqual([
    [51, 4],
    [1, 1],
  ]);
  expect(people.get(ids[0]!)?.records[0]?.id).toBe(`${ids[0]}:${me}`);
});
