/*
 * Checks the stall watch and the preparation of attachments without any agent. The first test
 * drives a manual scheduler and reads from its pending delays whether the watch is armed. The
 * others give `planAttachmentContent` a fake `convert` and compare the images, documents and notes
 * that come back.
 */
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, test, vi } from 'vitest';
import type { MediaResult } from '../../contracts/media/requests.ts';
import { testFolder } from '../../support/testing/folder.ts';
import { ManualScheduler } from '../../support/testing/scheduler.ts';
import { planAttachmentContent } from './attachments.ts';
import { watchPlanStall } from './stall-watch.ts';
import { recordingSink } from './testing/sink.ts';

/**
 * Nothing keeps the controller, so this signal cannot abort.
 */
const NEVER = new AbortController().signal;

test('the stall watch runs only while no tool runs and nobody waits for the member', async () => {
  const scheduler = new ManualScheduler();
  const onStall = vi.fn<() => void>();
  // Holds the question open until the test answers it.
  const answer = Promise.withResolvers<null>();
  const watch = watchPlanStall(recordingSink({ question: () => answer.promise }).sink, {
    scheduler,
    timeoutMs: 60,
    onStall,
  });
  const { sink } = watch;
  const call = { callId: 'call_1', tool: 'bash', input: {} };
  // The comma runs the action first and then reads the number of pending delays: 1 means armed, 0
  // means not.
  const isArmedAfter = (action: () => unknown) => (action(), scheduler.delays.length);

  // Activity before `start` must not arm the watch.
  expect(isArmedAfter(() => sink.retrying())).toBe(0);
  expect(isArmedAfter(() => watch.start())).toBe(1);
  expect(isArmedAfter(() => sink.tool({ ...call, status: 'running' }))).toBe(0);
  expect(isArmedAfter(() => sink.tool({ ...call, status: 'failed' }))).toBe(1);
  const subagent = sink.subagent('call_2', { description: '', prompt: '', agent: '' });
  // A tool of a subagent holds the watch back just as one of the main agent does.
  expect(isArmedAfter(() => subagent.tool({ ...call, status: 'running' }))).toBe(0);
  // The subagent's tool was still running, so finishing the subagent must release it as well.
  expect(isArmedAfter(() => subagent.finish('failed'))).toBe(1);
  // The sink's answer is still pending, so the time the member takes does not count as a stall.
  expect(isArmedAfter(() => sink.question({ callId: 'call_3', questions: [] }, NEVER))).toBe(0);
  answer.resolve(null);
  // The answer has armed the watch again, and now its 60 milliseconds run out.
  await scheduler.expire(60);
  // After a stall, new activity does not arm the watch again, and `onStall` has run just once.
  expect(isArmedAfter(() => sink.retrying())).toBe(0);
  expect([watch.stalled(), onStall.mock.calls.length]).toEqual([true, 1]);
});

const pdf = (displayName: string) => ({
  uri: 'file:///nowhere',
  mimeType: 'application/pdf',
  displayName,
  dataUrl: 'data:application/pdf;base64,AA==',
});

test('page images are taken while they fit into the message, and each note names those it has', async () => {
  // Each page holds 7 × 1,048,576 = 7,340,032 characters, big enough that a few of them fill a
  // message.
  const pages = [1, 2].map((page) => ({ page, mime: 'image/png' as const, data: 'A'.repeat(7 << 20) }));
  const pdfImages = { totalPages: 2, pages, truncated: false };
  const convert = async (): Promise<MediaResult> => ({
    kind: 'text',
    text: 'Text',
    method: 'LiteParse',
    truncated: false,
    pdfImages,
  });
  const input = { sessionId: 'ses_1', files: ['a.pdf', 'b.pdf', 'c.pdf'].map(pdf), convert };

  const { images, notes } = await planAttachmentContent({ ...input, cli: 'codex' }, NEVER);
  // Six pages are offered and three fit: both of the first file and one of the second, 22,020,096
  // characters in all.
  expect(images).toHaveLength(3);
  // Captures the list of pages and whether a sentence starting with "Visual" follows, which is
  // expected where pages were left out.
  expect(notes.map((note) => /included pages (.*?) of 2\.( Visual)?/.exec(note)?.slice(1))).toEqual([
    ['1, 2', undefined],
    ['1', ' Visual'],
    ['none', ' Visual'],
  ]);
  // For this CLI the same files are passed on as documents, so neither page images nor notes
  // arise.
  const whole = await planAttachmentContent({ ...input, cli: 'claude-code' }, NEVER);
  expect(whole).toMatchObject({ images: [], notes: [], documents: [{ name: 'a.pdf' }, {}, {}] });
});

test('a file that cannot be read becomes a note, and only a stop ends the work', async () => {
  // `gone.mp3` is left out of the folder, so reading it fails.
  const folder = testFolder({ 'talk.mp3': 'sound' });
  const files = ['gone.mp3', 'talk.mp3'].map((displayName) => {
    return { uri: pathToFileURL(path.join(folder, displayName)).href, mimeType: 'audio/mpeg', displayName };
  });
  const convert = async ({ data }: { data: string }): Promise<MediaResult> => {
    // Decoding the base64 input gives back "sound", which shows that the file's own bytes reached
    // `convert`.
    return { kind: 'text', text: atob(data), method: 'Whisper', truncated: true, nextStartSeconds: 90 };
  };
  const input = { cli: 'codex', sessionId: 'ses_1', files, convert } as const;
  // The notes keep the order of the files, and the failure of the first does not stop the second.
  expect((await planAttachmentContent(input, NEVER)).notes).toEqual([
    expect.stringMatching(/gone\.mp3.*\n\[media_preparation_failed\] /),
    expect.stringContaining('\nsound\nThe transcript stops at 90 seconds'),
  ]);
  // With the signal already aborted, the same missing file makes the call reject instead of
  // becoming a note.
  await expect(planAttachmentContent(input, AbortSignal.abort())).rejects.toThrow('ENOENT');
});
