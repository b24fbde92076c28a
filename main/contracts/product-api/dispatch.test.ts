/*
 * Follows requests from the request parser through dispatch to a stub application and checks what
 * comes back. The tests cover the refusal of bad requests, the wire form of answers, command
 * identities, the fixed answers given when a method is absent, and the table of operations itself.
 * A stub holds only the methods its test needs, which works because the server type is partial.
 */
import { expect, test, vi } from 'vitest';
import { productOk } from '../product/result.ts';
import { dispatchDesktopProductRequest, type ProductOperationServer } from './dispatch.ts';
import { productOperations } from './operations/index.ts';
import { parseDesktopProductRequest } from './requests.ts';
import { parseTaskView } from './tasks/views.ts';
import { ids, task } from './testing/samples.ts';

/**
 * The controller is not kept, so this signal is never aborted.
 */
const { signal } = new AbortController();
const load = { operation: 'tasks.load', payload: { taskId: ids.task } };

function request(fields: Readonly<Record<string, unknown>>) {
  return parseDesktopProductRequest({ schemaVersion: 1, ...fields });
}

function dispatch(application: ProductOperationServer, fields: Readonly<Record<string, unknown>>) {
  return dispatchDesktopProductRequest(application, request(fields), signal);
}

// The rows also fix an order: with both a payload lacking taskId and the bad identity '.', the
// payload is reported. The name 'toString' must not be found as an inherited property of the
// operation table, and 2 ** 21 characters in one id exceed the limit on the whole request.
test.each<[Readonly<Record<string, unknown>>, string]>([
  [{ ...load, extra: 1 }, 'Unexpected field: extra'],
  [{ operation: 'tasks.load' }, 'Missing field: payload'],
  [{ ...load, schemaVersion: '1' }, 'Unsupported product schema version'],
  [{ ...load, operation: 'Tasks.load' }, 'product operation is invalid'],
  [{ ...load, operation: 'toString' }, 'product operation is invalid'],
  [{ ...load, commandId: null }, 'commandId is invalid'],
  [{ ...load, commandId: '1234567' }, 'Invalid command identity'],
  [{ ...load, payload: {}, commandId: '.' }, 'Missing field: taskId'],
  [{ ...load, payload: { taskId: 'x'.repeat(2 ** 21) } }, 'Product request exceeds its aggregate limit'],
])('a bad request is refused by its first fault: %#', (fields, message) => {
  expect(() => request(fields)).toThrow(expect.objectContaining({ name: 'ProductContractError', message }));
});

test('an answer leaves in wire form, with nothing but the keys of the contract', async () => {
  // The extra trace key must be gone from the answer, which shows that a result is rebuilt and not
  // passed through.
  const loadTask = vi.fn(() => Promise.resolve({ ...productOk(parseTaskView(task())), trace: 'internal' }));
  const answer = await dispatch({ loadTask }, load);
  // The payload did not mention fresh, so false is what its absence becomes.
  expect(loadTask).toHaveBeenCalledWith(ids.task, { fresh: false });
  expect(answer).toEqual({
    ok: true,
    value: expect.objectContaining({ allowedActions: ['edit', 'comment', 'cancel'] }),
  });
  // structuredClone throws on functions, so this shows that the answer can be copied as plain
  // data.
  expect(structuredClone(answer)).toEqual(answer);
});

test('an answer that breaks the contract never leaves', async () => {
  const view = { ...parseTaskView(task()), title: '' };
  // The first breaks a field of the task, the second says 'saved' without a commit receipt, and
  // the third has an empty message.
  const answers = [
    productOk(view),
    { ok: false, issue: 'saved', message: 'Saved.', retryable: false },
    { ok: false, issue: 'conflict', message: '', retryable: false },
  ] as const;
  for (const answer of answers) {
    await expect(dispatch({ loadTask: () => Promise.resolve(answer) }, load)).rejects.toThrow(
      expect.objectContaining({ name: 'ProductContractError' }),
    );
  }
});

test('a command runs in the scope of its identity', async () => {
  const scopes: string[] = [];
  const application: ProductOperationServer = {
    withCommandId(commandId, operation) {
      scopes.push(commandId);
      return operation();
    },
    signOut: () => Promise.resolve(productOk(null)),
  };
  const signOut = { operation: 'auth.signOut', payload: {} };
  expect(await dispatch(application, { ...signOut, commandId: 'command-1' })).toEqual(productOk(null));
  // This request has no identity and goes straight to signOut, so scopes ends with the single
  // entry of the first.
  expect(await dispatch(application, signOut)).toEqual(productOk(null));
  expect(scopes).toEqual(['command-1']);
});

const range = { from: '2026-03-02T00:00:00Z', to: '2026-03-03T00:00:00Z' };
const versioned = { taskId: ids.task, expectedRevision: 1 };
const approval = { sessionId: 'chat', approvalId: 'a', locale: 'en-US' };
const scope = { userId: ids.user, organizationId: ids.organization };

test.each<[string, unknown, unknown]>([
  [
    'auth.loadState',
    {},
    { kind: 'unavailable', message: 'Product services are unavailable in this desktop build.' },
  ],
  ['auth.recoverPassword', { email: 'a@b.org' }, { ok: false, code: 'unavailable' }],
  ['auth.onboard', { action: 'choose' }, { ok: false, error: 'unavailable' }],
  ['people.cancel', { requestId: 'r' }, { ok: true, value: null }],
  ['home.calendar', range, { ok: true, value: { enabled: false, meetings: [] } }],
  ['chat.approvalText', approval, { ok: true, value: null }],
  ['tasks.launchAgent', versioned, expect.objectContaining({ issue: 'unavailable', retryable: true })],
  [
    'onboarding.complete',
    scope,
    expect.objectContaining({ message: 'Product services are unavailable in this desktop build.' }),
  ],
  [
    'preferences.load',
    scope,
    expect.objectContaining({ message: 'Projects are unavailable in this desktop build.' }),
  ],
])('without services %s has its fixed answer', async (operation, payload, answer) => {
  // The identity has no effect here, because an application without withCommandId runs the
  // operation directly.
  const fields = { operation, payload, commandId: 'command-1' };
  expect(await dispatch({}, fields)).toEqual(answer);
});

test('a method that answers nothing counts as lacking only where that is allowed', async () => {
  // The cast to never lets one stub stand for methods with different answer types.
  const nothing = () => Promise.resolve(null as never);
  const application = { describeApproval: nothing, launchTaskAgent: nothing };
  expect(await dispatch(application, { operation: 'chat.approvalText', payload: approval })).toEqual(
    productOk(null),
  );
  // Here null goes on to the envelope check, and reading ok from it throws the TypeError.
  await expect(dispatch(application, { operation: 'tasks.launchAgent', payload: versioned })).rejects.toThrow(
    TypeError,
  );
});

test('no two operations share a method, so that each row gives its method one type', () => {
  // An operation without a method has null there, which becomes an empty array and is flattened
  // away.
  const methods = Object.values(productOperations).flatMap(({ method }) => method ?? []);
  expect(new Set(methods).size).toBe(methods.length);
});
