/*
 * Exercises the parsers for runtime health, capabilities and the updater. Small builders make a
 * valid health value and put cache changes of a chosen size into it, so the limits on records can
 * be met exactly and then passed by one. Cache summaries are tested through the health parser,
 * which hands them on.
 */
import { expect, test } from 'vitest';
import { ids } from '../testing/samples.ts';
import { parseProductUiCapabilities } from './capabilities.ts';
import { parseRuntimeHealth } from './runtime-health.ts';
import { parseUpdaterView } from './updater.ts';

const health = {
  appVersion: '1.0.0',
  platform: 'unknown',
  startupPhase: 'shell-ready',
  cloud: 'online',
  cache: 'fresh',
  cacheGenerationId: null,
  cacheUpdatedAt: null,
  policy: 'active',
  harness: 'ready',
  schemaCompatible: true,
};
const change = {
  id: 'record',
  taskId: null,
  workflowId: null,
  workflowKnown: false,
  branchId: null,
  displayOnly: false,
  deleted: false,
};
/**
 * The list repeats one and the same change object, so these cases count records and do not depend
 * on distinct ids.
 */
const collection = (size: number) => ({
  complete: true,
  revision: 1,
  records: Array.from({ length: size }, () => change),
});
const summary = (collections: Record<string, unknown>, more: Record<string, unknown> = {}) => ({
  ...health,
  cacheChanges: {
    version: 1,
    accountId: ids.user,
    organizationId: ids.organization,
    fromGenerationId: 'a',
    generationId: 'b',
    collections,
    ...more,
  },
});
/**
 * Four collections of 256 records make 1024, the most that one summary may hold, with each
 * collection at its own limit too.
 */
const full = { a: collection(256), b: collection(256), c: collection(256), d: collection(256) };

test('the health of the runtime passes with and without its changes', () => {
  for (const value of [health, { ...health, cacheCollectionRevisions: { tasks: 3 } }, summary(full)]) {
    expect(parseRuntimeHealth(value)).toEqual(value);
  }
});

// The last two rows test the two limits apart: 257 records are too many for one collection, while
// the fifth collection holds a single record but finds no room left after 1024. The names Tasks
// and __proto__x fail because a collection name must start with a lowercase letter.
test.each<[Record<string, unknown>, string]>([
  [{ ...health, harness: 'stopping' }, 'harness is invalid'],
  [{ ...health, startupPhase: 'ready!' }, 'startupPhase is invalid'],
  [{ ...health, cacheCollectionRevisions: { Tasks: 3 } }, 'Invalid cache collection revisions'],
  [summary({}, { version: 2 }), 'Invalid cache summary version'],
  [summary({}, { origin: 'push' }), 'Invalid cache summary origin'],
  [summary({ ['__proto__x']: collection(1) }), 'Invalid cache summary collections'],
  [summary({ a: collection(257) }), 'Invalid cache summary records'],
  [summary({ ...full, e: collection(1) }), 'Invalid cache summary records'],
])('%# is no health of the runtime', (value, message) => {
  expect(() => parseRuntimeHealth(value)).toThrow(message);
});

// The feature values are checked as well, since a frozen outer object alone would leave nested
// ones open to change.
test('capabilities are frozen throughout', () => {
  const feature = { available: true, policyPermitted: false };
  const capabilities = parseProductUiCapabilities({
    autonomousAgentExecution: feature,
    taskCreate: true,
    workflowCreate: true,
    libraryCreate: { skill: true, task_template: false, workflow_template: true },
    libraryImportSkill: true,
    localVoiceInput: feature,
    settingsSave: true,
  });
  const { libraryCreate, localVoiceInput } = capabilities;
  expect([capabilities, libraryCreate, localVoiceInput].every(Object.isFrozen)).toBe(true);
});

test('an updater view tells of progress only in whole percent', () => {
  const view = {
    state: 'downloading',
    currentVersion: '1.0.0',
    availableVersion: null,
    progressPercent: null,
    message: null,
    canInstall: false,
  };
  // Null progress is valid even while downloading, and the optional fields may be left out.
  expect(parseUpdaterView(view)).toEqual(view);
  expect(() => parseUpdaterView({ ...view, progressPercent: 101 })).toThrow('progressPercent is invalid');
});
