// Over the real store, device state, product tools and local backend; only the summary's chat is made up.
import { randomUUID } from 'node:crypto';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { automation, offline, SCOPE } from '../../automations/testing/world.ts';
import { CloudSupabaseError } from '../../cloud/errors.ts';
import type { TaskRecurrence } from '../../contracts/automations/recurrence.ts';
import { MEETING } from '../../contracts/meetings/testing/meeting.ts';
import { ListenerSet } from '../../contracts/values/listeners.ts';
import { jsonSize } from '../../contracts/values/text.ts';
import { SqliteConnection } from '../../local-data/sqlite.ts';
import { connectAgent } from '../../product-tools/testing/agent.ts';
import { automationAsListed, startWorld, SUPPLIERS, type World } from '../../product-tools/testing/world.ts';
import { MeetingsService } from '../service.ts';
import type { MeetingsServiceOptions } from '../service/options.ts';
import type { TranscriptLine } from '../store/meeting.ts';
import { MeetingsStore } from '../store/meetings-store.ts';
import { meetingTranscriptPort } from './agent-port.ts';
import {
  admitAfterMeetingAutomations,
  afterMeetingAutomations,
  afterMeetingTriggerData,
} from './automations.ts';
import { MeetingFollowUp } from './follow-up.ts';
import { MeetingSummaryRelayError, meetingSummaryTitle } from './summary-chat.ts';

const line = (startSeconds: number, text: string): TranscriptLine => ({
  source: 'you',
  startSeconds,
  endSeconds: 60,
  text,
});

let world: World;
beforeAll(async () => {
  // One world serves all tests in the file, so an automation left active by one test would also be
  // started by the meetings of the next.
  world = await startWorld({ testedCheckTools: () => [] });
});
afterAll(() => world.close());

function recorded() {
  const { scope } = world.desktop.localData.access ?? expect.unreachable();
  const store = new MeetingsStore(SqliteConnection.open(':memory:'));
  // The service gets just the options that these tests need, hence the cast below. The scope is
  // fixed when the helper is called.
  const options = { store, now: Date.now, scope: () => scope, quitSignal: new AbortController().signal };
  const service = new MeetingsService(options as unknown as MeetingsServiceOptions);
  // With null lines the meeting stays in `transcribing`. `fields` is spread last, so a test can
  // override the start or even the scope.
  const add = (lines: readonly TranscriptLine[] | null, fields = {}) => {
    const now = MEETING.startedAt;
    const { id } = store.create(
      { ...MEETING, id: randomUUID(), scheduledEndAt: null, scope, ...fields },
      now,
    );
    store.transition(id, 'transcribing', now, { endedAt: new Date().toISOString() });
    if (lines) store.completeTranscription(id, lines, now);
    return id;
  };
  return { scope, store, service, add };
}

/** `start` makes a new follow-up over the same disk, as a restart does. */
function followUps() {
  const { service, add, store } = recorded();
  const { cloud, localData } = world.desktop;
  // This state and the store live outside `start`, so they outlast a simulated restart. `chats`
  // maps each chat to the number of prompts it was sent.
  const state = {
    chats: new Map<string, number>(),
    isRefused: false,
    isWorking: true,
    isWritten: false,
    checksRun: 0,
    codes: [] as string[],
  };
  const endedTurns = new ListenerSet<string>();
  // Each call gives an instance with empty memory of running follow-ups and of its own chats; only
  // what is on disk carries over.
  const start = () =>
    new MeetingFollowUp({
      summaries: () => service,
      localData,
      locale: () => 'en',
      summaryChat: () => ({
        privateProjectId: () => 'private',
        defaultModelId: async () => 'model',
        async createChat() {
          const id = randomUUID();
          state.chats.set(id, 0);
          return id;
        },
        // Null means that the chat is gone, false that it exists but has no prompt yet. The
        // follow-up treats the two differently.
        hasMessages: async (id) => (state.chats.has(id) ? state.chats.get(id) !== 0 : null),
        async send(id) {
          // The refusal comes before the count goes up, so a refused chat remains with 0 prompts.
          if (state.isRefused) throw new MeetingSummaryRelayError({ code: 'quota', message: 'Used up.' });
          state.chats.set(id, (state.chats.get(id) ?? expect.unreachable()) + 1);
        },
        isWorking: async () => state.isWorking,
        isWritten: async () => state.isWritten,
      }),
      async admitAfterMeeting({ accountId: userId, organizationId }, meeting, only) {
        const all = await cloud.collaboration.listTaskRecurrences(organizationId);
        // The real admission code runs against the local backend; only the check itself is
        // replaced, by a counter that finds no items.
        return admitAfterMeetingAutomations(meeting, {
          userId,
          organizationId,
          automations: all.filter(({ id }) => only?.includes(id) ?? true),
          cloud: cloud.collaboration,
          runCheck: async () => ((state.checksRun += 1), { ok: true, items: [], toolCalls: 0 }),
        });
      },
      engine: { ready: () => true, subscribe: () => () => {} },
      subscribeEndedTurns: (listener) => endedTurns.add(listener),
      diagnostics: {
        // The code and its reason are joined by a space, and trimmed when there is no reason.
        record: (code, { reason = '' } = {}) => void state.codes.push(`${code} ${reason}`.trim()),
      },
    });
  return { state, start, store, endedTurns, id: add([line(0, 'Hello')]) };
}

/** Returns the count of its runs. It is paused when the test ends. */
async function afterMeetingAutomation(check?: object) {
  const chat = await world.agent.chat(SUPPLIERS);
  const definition = { ...(await world.automation()), schedule: { kind: 'after_meeting' } };
  const { automation_id } = (await chat.data('automations.create', definition)).automation;
  const update = async (change: object) => {
    // The current definition is read again before each change, since the update sends the whole
    // definition and not just the changed fields.
    const listed = automationAsListed((await chat.data('automations.get', { automation_id })).automation);
    await chat.data('automations.update', { ...listed, ...change });
  };
  if (check) await update({ check });
  onTestFinished(() => update({ active: false }));
  return async () => (await chat.data('automations.runs', { automation_id })).runs.length;
}

test('a summary that keeps failing leaves one chat and runs each check once, also across restarts', async () => {
  const runs = await afterMeetingAutomation({
    script: 'return { items: [] };',
    mode: 'batch',
    on_failure: 'skip',
  });
  const { state, start, store, id } = followUps();
  state.isRefused = true;
  const refused = start();
  // The second call joins the promise of the first, so both get the same answer and one chat is
  // made.
  expect(await Promise.all([refused.followUp({ id }), refused.followUp({ id })])).toEqual([false, false]);
  // A new instance finds the kept chat on disk and tries that one again instead of making another.
  await start().retryPending();
  expect([[...state.chats.values()], store.get(id)?.status]).toEqual([[0], 'transcribed']);
  expect(state.codes).toContain('meeting-summary-start-failed quota');

  state.isRefused = false;
  const followUp = start();
  await Promise.all([followUp.retryPending(), followUp.followUp({ id })]);
  // The chat from the refused attempts is reused: it is still the only one, and now holds one
  // prompt.
  expect([...state.chats]).toEqual([[store.get(id)?.summarySessionId, 1]]);
  // The check ran once although the summary was tried several times. An admission with nothing
  // pending is saved as an empty list, and later follow-ups skip the automations on seeing it.
  expect([store.get(id)?.status, state.checksRun, await runs()]).toEqual(['summarizing', 1, 1]);
});

test('a meeting counts as summarized once its agent has ended and the file is there, also after a restart', async () => {
  const { state, start, store, endedTurns, id } = followUps();
  const followUp = start();
  onTestFinished(followUp.watchSummaries());
  const status = () => store.get(id)?.status;
  await followUp.followUp({ id });
  // The chat belongs to this instance and still reports work, so the check leaves the status
  // alone.
  await followUp.retryPending();
  expect(status()).toBe('summarizing');
  const [refused = ''] = state.chats.keys();
  // The turn has ended and no file is there, so the summary counts as failed and the meeting
  // returns to `transcribed`.
  endedTurns.notify(refused);
  await expect.poll(status).toBe('transcribed');
  // A retry does not ask on the member's behalf: the summary was begun before, so no second chat
  // appears.
  await start().retryPending();
  expect([status(), state.chats.size]).toEqual(['transcribed', 1]);

  // An explicit request does begin again, and in a new chat, because the first has already had its
  // turn.
  expect(await followUp.followUp({ id })).toBe(true);
  expect([status(), [...state.chats.values()]]).toEqual(['summarizing', [1, 1]]);
  state.isWritten = true;
  // `isWorking` is still true here, but the new instance did not start this chat and so does not
  // ask. The file alone decides.
  await start().retryPending();
  expect([status(), state.checksRun]).toEqual(['summarized', 0]);

  const [, written = ''] = state.chats.keys();
  endedTurns.notify(written);
  // The status is expected to stay the same, so there is nothing to poll for; this wait gives the
  // check time to finish.
  await new Promise(setImmediate);
  expect(status()).toBe('summarized');
  // Deleting the chat undoes a finished summary. The file still counts as there in this state, so
  // the deletion is what decides.
  state.chats.clear();
  endedTurns.notify(written);
  await expect.poll(status).toBe('transcribed');
  await start().retryPending();
  expect([status(), state.chats.size]).toEqual(['transcribed', 0]);
  expect(await followUp.followUp({ id })).toBe(true);
});

// Each case changes the chats between a refused attempt and the next start. Setting the count to 1
// stands for a prompt that arrived without the follow-up having noted it, which must not be sent
// twice.
test.each([
  ['deleted', (chats: Map<string, number>) => chats.clear()],
  [
    'sent its prompt just before a kill',
    (chats: Map<string, number>) => chats.forEach((_count, id) => chats.set(id, 1)),
  ],
])('a kept chat that was %s ends as one chat with one prompt', async (_name, meanwhile) => {
  const { state, start, id } = followUps();
  state.isRefused = true;
  await start().followUp({ id });
  meanwhile(state.chats);
  state.isRefused = false;
  expect([await start().followUp({ id }), [...state.chats.values()]]).toEqual([true, [1]]);
});

test.each(['list_template_automations', 'admit_template_automation_event'])(
  'an automation runs once although the answer to %s was lost after the summary had started',
  async (procedure) => {
    const runs = await afterMeetingAutomation();
    const { state, start, id } = followUps();
    const { network } = world.desktop;
    const online = network.fetch;
    network.fetch = async (url, init) => {
      // The request is completed before the error is thrown, so the backend has done its work and
      // only the answer is lost.
      const response = await online(url, init);
      if (url.includes(procedure)) throw new TypeError('fetch failed');
      return response;
    };
    // The summary starts before the automations are admitted, so their failure does not change
    // this answer.
    expect(await start().followUp({ id })).toBe(true);
    network.fetch = online;
    state.codes.length = 0;
    await start().retryPending();
    // The first retry finishes the work and clears the record on disk. The second finds nothing to
    // do, which is why the code below appears just once.
    await start().retryPending();
    expect([state.codes, await runs(), state.chats.size]).toEqual([['meeting-automations-retried'], 1, 1]);
  },
);

/**
 * The number tells automations apart when a test needs more than one.
 */
const afterMeeting = (fields: Partial<TaskRecurrence> = {}, number = 1) =>
  automation(number, { schedule: { kind: 'after_meeting' }, ...fields });
const approval = (state: string, runsFrom: string | null) =>
  ({ approval: { state, runsFrom } }) as Partial<TaskRecurrence>;

// The first row sets `runsFrom` to the very end of the meeting and passes, as the bound is
// inclusive. Each later row breaks a single condition of the selection.
test.each<[Partial<TaskRecurrence>, boolean]>([
  [approval('approved', MEETING.endedAt), true],
  [approval('approved', '2026-10-14T12:45:01.000Z'), false],
  [approval('waiting', null), false],
  [{ ownerId: 'colleague' }, false],
  [{ active: false }, false],
  [{ templateSnapshot: null }, false],
  [{ schedule: { kind: 'cron', expression: '0 9 * * *' } }, false],
])('an automation with %j is selected: %s', (fields, isSelected) => {
  expect(afterMeetingAutomations(MEETING, [afterMeeting(fields)], SCOPE.accountId).length > 0).toBe(
    isSelected,
  );
});

/**
 * The status is 409 in every case, so the rows differ only in the cause's code and the message,
 * which are what the outcome is read from.
 */
const refused = (code: string, message: string) =>
  new CloudSupabaseError('conflict', message, { status: 409, cause: { name: 'PostgrestError', code } });

test.each([
  [refused('PT409', 'automation_event_skipped'), { outcome: 'skipped', reason: 'nothing_new' }],
  [refused('PT409', 'automation_check_changed'), { outcome: 'pending' }],
  [refused('PT409', 'automation_paused'), { outcome: 'rejected', failure: { reason: 'paused' } }],
  [refused('42501', 'denied'), { outcome: 'rejected', failure: { reason: 'access' } }],
  [offline(), { outcome: 'pending' }],
])('%s is one outcome, and the next automation still starts', async (error, outcome) => {
  // The one error is taken by the first automation; the list is then empty and the second is
  // admitted.
  const failures = [error];
  const admissions = await admitAfterMeetingAutomations(MEETING, {
    userId: SCOPE.accountId,
    organizationId: SCOPE.organizationId,
    automations: [afterMeeting(), afterMeeting({}, 2)],
    cloud: {
      // Neither automation has a check, so a call to any of the check functions fails the test.
      listAutomationChecks: () => expect.unreachable(),
      recordAutomationEventCheck: () => expect.unreachable(),
      admitTemplateAutomationEvent: async () =>
        failures.length > 0 ? Promise.reject(failures.pop()) : 'run',
    },
    runCheck: () => expect.unreachable(),
  });
  expect(admissions).toMatchObject([outcome, { outcome: 'started' }]);
});

test('a large meeting is cut to what the cloud takes', () => {
  // Each name takes 400 bytes, as "é" is two bytes in UTF-8. That makes over 40,000 bytes for 100
  // attendees and over 20,000 for 50, while 25 fit. Counting characters instead would have stopped
  // at 50.
  const attendees = Array.from({ length: 150 }, () => ({ name: 'é'.repeat(200), address: 'a@example.com' }));
  const data = afterMeetingTriggerData({ ...MEETING, attendees });
  expect([data.attendees.length, jsonSize(data) <= 16_000]).toEqual([25, true]);
  // The title is cut so that the whole stays at 240 characters: 221 kept, 1 for the ellipsis, 3
  // for the separator and 15 for the German word.
  expect(meetingSummaryTitle('x'.repeat(300), 'de-CH')).toBe(`${'x'.repeat(221)}… · Zusammenfassung`);
});

test("an agent finds the member's own meetings by times with any offset, and reads those that are ready", async () => {
  const { scope, service, add } = recorded();
  // The lines are out of order, one is blank and one has spaces around it, so the read below shows
  // sorting, dropping and trimming at once.
  const ready = add([line(12.36, ' second '), line(5, '  '), line(12.34, 'first')]);
  const transcribing = add(null, { startedAt: '2026-10-14T15:00:00.000Z' });
  // Same member, other organization: the meeting is in the store but must not be visible through
  // this port.
  const foreign = add([line(0, 'secret')], { scope: { ...scope, organizationId: randomUUID() } });
  const agent = await connectAgent(world.desktop, { meetings: meetingTranscriptPort(() => service, scope) });
  onTestFinished(() => agent.close());
  const chat = await agent.chat();
  const find = async (filter: object) => (await chat.data('meetings.find', filter)).meetings;
  const read = (meetingId: string) => chat.call('meetings.read_transcript', { meetingId });

  // In UTC the range runs from 12:00 to 15:00. Compared as given, the end would sort before the
  // start. The meeting that starts at exactly 15:00 is left out, so the end is exclusive.
  expect(await find({ from: '2026-10-14T14:00:00+02:00', to: '2026-10-14T10:00:00-05:00' })).toMatchObject([
    { meetingId: ready, transcript: 'ready' },
  ]);
  // The same meeting is found when 15:00 is the start of the range, so that bound is inclusive.
  expect(await find({ from: '2026-10-14T15:00:00Z' })).toMatchObject([{ transcript: 'in_progress' }]);
  expect((await read(ready)).data.lines).toEqual([
    { source: 'you', startSeconds: 12.3, text: 'first' },
    { source: 'you', startSeconds: 12.4, text: 'second' },
  ]);
  // An unfinished transcript is refused with a reason that the agent can act on, whereas a meeting
  // outside the scope looks the same as one that does not exist.
  expect((await read(transcribing)).error.details.reason).toBe('meeting_transcript_not_ready');
  expect((await read(foreign)).error.code).toBe('not_found');
});
