/*
 * Makes the input for tests of project memory: fact texts, chat messages and a whole MemoryPass
 * over a TestDevice. The pass reads its time from a shared object that moves only when a test
 * changes it. Jobs have harmless defaults that a test replaces one by one, and files shows what
 * has been written to the memory folder.
 */
import { mkdirSync } from 'node:fs';
import { at, TestDevice } from '../../harness-state/testing/device.ts';
import type { MemoryJobs, MemoryPass } from '../memory/jobs.ts';
import { treeOf } from './folders.ts';

export const PROJECT = 'harvest';
export const MEMORY = `team/.ostrel/memory/${PROJECT}`;

export const fact = (name: string, description = `About ${name}`) =>
  `---\nname: ${name}\ndescription: "${description}"\ntype: project\n---\n\nIt is so.\n`;

/**
 * The number sets id, part id and creation time together, so higher numbers are later messages.
 * The extra fields are spread last and may replace any of these.
 */
export function message(number: number, text: string, fields: object = {}) {
  const times = { startedAt: null, completedAt: null };
  return {
    schemaVersion: 1,
    id: `msg_${String(number).padStart(4, '0')}`,
    sessionId: 'ses_1',
    parentMessageId: null,
    role: 'user',
    parts: [{ kind: 'text', id: `prt_${number}`, text, synthetic: false, ignored: false, ...times }],
    state: 'complete',
    agentName: null,
    modelId: null,
    createdAt: at(number),
    completedAt: null,
    finishReason: null,
    tokenUsage: null,
    error: null,
    summary: false,
    ...fields,
  };
}

/** A project in the folder "team", and a pass on 2 May 2026 whose short waits end at once. */
export function memoryPass(jobs: Partial<MemoryJobs> = {}) {
  const device = new TestDevice();
  for (const folder of ['team', 'snapshot']) mkdirSync(device.path(folder));
  const time = { now: Date.parse('2026-05-02T10:00:00.000Z') };
  const pass: MemoryPass = {
    scope: device.scope,
    signal: new AbortController().signal,
    platform: 'darwin',
    // toISOString works in UTC, like the time zone below, so the day does not depend on the
    // machine that runs the test.
    localDate: (instant) => new Date(instant).toISOString().slice(0, 10),
    clock: {
      now: () => time.now,
      random: () => 0,
      timeZone: () => 'UTC',
      schedule(delay, callback) {
        // A wait of 9,999 ms runs as a microtask; one of 10,000 ms or more never fires. The clock
        // does not advance either way, and the returned cancel function does nothing.
        if (delay < 10_000) queueMicrotask(callback);
        return () => undefined;
      },
    },
    jobs: {
      chats: async () => [{ sessionId: 'ses_1', title: 'Bags', lastActivityAt: at(1000) }],
      readMessages: async () => [],
      digest: async () => 'A digest.',
      snapshotFolder: async () => device.path('snapshot'),
      dream: async () => 'completed',
      ...jobs,
    },
  };
  /** The memory's files with their texts. */
  const files = () =>
    Object.fromEntries(Object.entries(treeOf(device.path(MEMORY))).filter(([, text]) => text !== null));
  return { device, pass, time, files, project: { id: PROJECT, workspace: device.path('team') } };
}
