/*
 * Tests the meeting, project and people tools against stub ports with fixed answers. One world and
 * one chat are started for the whole file and shared by its tests. The stubs deliberately return
 * too much, the wrong order or the wrong person, so that the expected results show what the tools
 * do with such answers.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { MeetingsPort, ProjectsPort } from './ports.ts';
import { startWorld, type Chat, type World } from './testing/world.ts';

// The tools over ports that other services fill.

const [PROJECT, CURRENT, PERSON] = [crypto.randomUUID(), crypto.randomUUID(), crypto.randomUUID()];
const project = (id: string) =>
  ({ id, name: 'Harvest', kind: 'shared', role: 'manager', memberCount: 2 }) as const;
const lines = (count: number, length: number) =>
  Array.from(
    { length: count },
    () => ({ source: 'you', startSeconds: 1, text: 'x'.repeat(length) }) as const,
  );
/**
 * Each transcript meets a different paging case: too many lines, three lines of which only two fit
 * on a page, a line so long that it gets a page to itself, and none at all.
 */
const TRANSCRIPTS = new Map([
  ['many', lines(2500, 1)],
  ['long', lines(3, 40_000)],
  ['huge', lines(2, 100_001)],
  ['empty', []],
]);
/**
 * Has 60 guests, ten more than the tool is expected to list.
 */
const meeting = (id: string) => ({
  id,
  eventId: null,
  summaryPath: 'Meetings/summary.md',
  summaryChatId: null,
  title: 'Cupping',
  startedAt: '2026-11-02T09:00:00.000Z',
  endedAt: null,
  attendees: Array.from({ length: 60 }, () => ({ name: null, address: 'guest@example.com' })),
});

const meetings: MeetingsPort = {
  findMeetings: async () => [{ ...meeting('many'), transcript: 'ready' }],
  async readTranscript(id) {
    const found = TRANSCRIPTS.get(id);
    // An unknown id gives `undefined`, but the empty transcript is still found, because an empty
    // array is truthy.
    return found && { ...meeting(id), lines: found };
  },
};
const projects: ProjectsPort = {
  // Lists the current project last, so the test can see that the tool moves it to the front.
  list: async () => ({
    currentProjectId: CURRENT,
    projects: [project(PROJECT), project(CURRENT)].map((one) => ({ ...one, folder: null })),
  }),
  create: async () => ({ project: project(PROJECT), revision: 1 }),
  // Answers with the same person whoever was asked for, which the crossed reply in the last test
  // depends on.
  addMember: async ({ projectId }) => ({
    project: project(projectId),
    revision: 2,
    member: { userId: PERSON, name: 'Elif' },
  }),
  searchPeople: async () => [{ userId: PERSON, name: 'Elif', email: null }],
};

let world: World;
let chat: Chat;
beforeAll(async () => {
  world = await startWorld({ meetings, projects });
  chat = await world.agent.chat();
});
afterAll(async () => {
  await world.close();
});

test.each([
  ['many', 0, 1000, 1000],
  ['many', 2000, 500, null],
  ['long', 0, 2, 2],
  ['huge', 0, 1, 1],
  ['empty', 0, 0, null],
])(
  'the transcript "%s" from line %i has a page of %i lines',
  async (meetingId, offset, count, nextOffset) => {
    const page = await chat.data('meetings.read_transcript', { meetingId, offset });
    expect([page.lines.length, page.nextOffset]).toEqual([count, nextOffset]);
  },
);

test('meetings are found with at most 50 guests, and a wrong id or offset names its remedy', async () => {
  expect((await chat.data('meetings.find')).meetings[0].attendees).toHaveLength(50);
  const reason = async (input: object) =>
    (await chat.call('meetings.read_transcript', input)).error.details.reason;
  expect(await reason({ meetingId: 'gone' })).toBe('meeting_transcript_not_found');
  // The last line has index 2499, so 2500 is the first offset past the end.
  expect(await reason({ meetingId: 'many', offset: 2500 })).toBe('offset_past_end');
});

test("the chat's project is listed first, and a change that names somebody else still counts as saved", async () => {
  expect((await chat.data('projects.list')).projects.map(({ project_id }: any) => project_id)).toEqual([
    CURRENT,
    PROJECT,
  ]);
  const [{ user_id }] = (await chat.data('people.search', { query: 'Elif' })).people;
  const member = { user_id, role: 'editor' };
  const create = (members: object[]) =>
    chat.call('projects.create', { name: 'Harvest', folder: '/harvest', members });
  // The same member given twice is refused, while the same call with one entry succeeds below.
  expect((await create([member, member])).issues).toEqual([
    { field: 'members', message: 'Name each person once.' },
  ]);
  expect((await create([member])).mutation.audit_event_id).toMatch(/^project-command:/);
  const add = { project_id: world.agent.projectId('Café openings'), ...member };
  expect((await chat.call('projects.add_member', add)).outcome).toBe('member_added');
  // The port replies about its fixed person, not the random id sent here. The write has happened
  // by then, so the agent must hear that it was committed and must not be offered a retry.
  const crossed = await chat.call('projects.add_member', { ...add, user_id: crypto.randomUUID() });
  expect(crossed).toMatchObject({ outcome: 'committed_response_unavailable', error: { retryable: false } });
});
