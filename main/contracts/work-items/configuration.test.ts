/*
 * Pins how the stored settings of tasks, workflows and templates are read. Absent values turn into
 * null or a default, and unknown extras are either dropped or refused, depending on the reader.
 * Malformed values must throw with a known message.
 */
import { expect, test } from 'vitest';
import { taskTemplateDeadline } from './deadline.ts';
import {
  taskExecutionPreferences,
  taskRetryLimit,
  workflowUnifiedWorkspace,
} from './execution-preferences.ts';

const workspace = { id: 'folder:1', label: ' Reports ', owner_id: 'me', device_id: 'laptop' };
const delay = { days: 2, time: '09:30', time_zone: 'Europe/Lisbon' };

test('reads what is set and leaves the rest null', () => {
  expect(taskExecutionPreferences(null)).toEqual({
    workspace: null,
    model_id: null,
    model_role: null,
    template_delay: null,
  });
  // An explicit null for retry_limit survives, whereas the case above has no such key at all. The
  // extra path, the unknown field and use_time: true vanish, and an unknown role reads as null.
  expect(
    taskExecutionPreferences({
      retry_limit: null,
      workspace: { ...workspace, path: '/secret' },
      template_delay: { ...delay, use_time: true },
      model_role: 'a-newer-role',
      other: 1,
    }),
  ).toEqual({ retry_limit: null, workspace, model_id: null, model_role: null, template_delay: delay });
  expect(workflowUnifiedWorkspace({ unified_workspace: workspace })).toEqual(workspace);
  expect(taskRetryLimit({ retry_limit: 50 })).toBe(50);
});

const SETTINGS = 'Invalid task execution settings';
const DELAY = 'Invalid task template delay';
const IDENTIFIER = 'Invalid task execution identifier';
// The object rows each spoil one setting. A null shared_id or use_time is refused because only
// undefined counts as absent.
test.each([
  [[], SETTINGS],
  ['text', SETTINGS],
  [{ retry_limit: 51 }, 'Wake-ups must be a whole number from 1 to 50'],
  [{ retry_limit: 2.5 }, 'Wake-ups must be a whole number from 1 to 50'],
  [{ workspace: [] }, SETTINGS],
  [{ workspace: { ...workspace, label: 'x'.repeat(241) } }, 'Invalid workspace label'],
  [{ workspace: { ...workspace, shared_id: null } }, IDENTIFIER],
  [{ workspace: { ...workspace, id: '../x' } }, IDENTIFIER],
  [{ model_id: 'a b' }, IDENTIFIER],
  [{ template_delay: { ...delay, time: '24:00' } }, DELAY],
  [{ template_delay: { ...delay, use_time: null } }, DELAY],
  [{ template_delay: { ...delay, time_zone: 'Mars/Base' } }, 'Invalid time zone specified: Mars/Base'],
])('refuses %j', (configuration, message) => {
  expect(() => taskExecutionPreferences(configuration)).toThrow(message);
});

const DEADLINE = 'Invalid task template deadline';
test('without a deadline a template is due the same day; a stored one needs a known zone and no other fields', () => {
  const read = (stored: unknown, zone?: string) => taskTemplateDeadline({ template_deadline: stored }, zone);
  const deadline = { days: 3, day_kind: 'calendar' };
  // The odd zone passes since nothing is stored: the default is returned before any zone check.
  // With a stored deadline, a bad fallback throws a RangeError below.
  expect(taskTemplateDeadline(null, 'not/checked')).toEqual({
    days: 0,
    day_kind: 'business',
    time_zone: 'not/checked',
  });
  expect(read(deadline, 'Europe/Paris')).toEqual({ ...deadline, time_zone: 'Europe/Paris' });
  expect(() => read(deadline, 'not/known')).toThrow(RangeError);
  // 3651 is one day past the highest allowed count.
  for (const fault of [{}, [], 'x', { days: 3 }, { ...deadline, extra: 1 }, { ...deadline, days: 3651 }]) {
    expect(() => read(fault)).toThrow(DEADLINE);
  }
});
