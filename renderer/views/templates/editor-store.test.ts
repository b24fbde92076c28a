/*
 * Drives the workflow editor's store with fake timers against a small in-memory cloud and
 * computer, and checks when an edit is kept, sent, sent again or held back. A test types through
 * edited, moves the clock and then compares the store with what both sides have. Opening a second
 * store on the same world stands for the next window. The times in the tests follow from the
 * store's pause of 800 ms before a save and of 10 seconds before a retry.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ProductMethods } from '../../../bridge/desktop-api.ts';
import type { LocalTemplateChanges } from '../../../main/contracts/product-api/templates/local-draft.ts';
import { Readings } from '../../data/readings.ts';
import type { WorkflowTemplate } from './content.ts';
import type { KeptEdit } from './editor-store.ts';
import { createWorkflowEditor } from './use-editor.ts';

const VIEW = {
  templateId: 't',
  branchId: 'b',
  title: 'Onboarding',
  description: '',
  settings: {},
  nodes: [],
  connections: [],
  revision: 1,
  contentHash: 'hash-1',
  editable: true,
} as WorkflowTemplate;

/**
 * Two layers: the outer ok says that the call came through, the inner one says what became of the
 * request.
 */
const answer = (value: unknown) => ({ schemaVersion: 1, ok: true, value: { ok: true, value } });
const refusal = (issue: string, retryable = false) => ({
  schemaVersion: 1,
  ok: true,
  value: { ok: false, issue, message: '', retryable },
});

/** A cloud that keeps versions, and a computer that keeps drafts. Both outlive the window. */
function world() {
  // The tests change these fields directly: cloud to play another member, online to cut the
  // connection, keepMs to make a local write slow.
  const state = { cloud: VIEW, kept: null as KeptEdit<WorkflowTemplate> | null, online: true, keepMs: 5 };
  const save = vi.fn(({ draft }: { readonly draft: WorkflowTemplate }) => {
    if (!state.online) return Promise.resolve<unknown>(refusal('offline', true));
    // Only a draft that carries the cloud's current revision is accepted, and each accepted save
    // raises it by one. A late draft of revision 1 against a cloud at 2 is therefore a conflict.
    if (draft.revision !== state.cloud.revision) return Promise.resolve<unknown>(refusal('conflict', true));
    const revision = draft.revision + 1;
    state.cloud = { ...draft, title: draft.title.trim(), revision, contentHash: `hash-${revision}` };
    if (state.kept) {
      // Another text than the one that was sent counts as written while it was on its way.
      const isSent = state.kept.draft.title === draft.title;
      // The later text stays but moves to the committed version, so that it counts as an edit of
      // what was just saved.
      const later = { ...state.kept.draft, revision, contentHash: state.cloud.contentHash };
      state.kept = { ...state.kept, base: state.cloud, draft: isSent ? state.cloud : later };
    }
    return Promise.resolve<unknown>(answer(state.cloud));
  });
  const methods = {
    'library.workflowTemplate.load': () => Promise.resolve(answer(state.cloud)),
    'library.workflowTemplate.save': save,
    'library.workflowTemplate.localLoad': () => Promise.resolve(answer(state.kept)),
    'library.workflowTemplate.localSave': ({
      state: edit,
    }: {
      readonly state: KeptEdit<WorkflowTemplate> | LocalTemplateChanges;
    }) => {
      // Handed-over changes are answered but not recorded, so state.kept shows only complete
      // writes.
      if ('changes' in edit) return Promise.resolve(answer(null));
      const recoveryRevision = state.kept?.recoveryRevision ?? 0;
      // A write has to repeat the current count. After this refusal the store reads the count
      // again and tries once more, up to three attempts in all.
      if (edit.recoveryRevision !== recoveryRevision) return Promise.resolve(refusal('conflict'));
      state.kept = { ...edit, recoveryRevision: recoveryRevision + 1 };
      // The edit is recorded at once and only the answer waits, as when a window closes before it
      // hears that its write arrived.
      return new Promise((resolve) => {
        setTimeout(() => resolve(answer(null)), state.keepMs);
      });
    },
  } as never as ProductMethods;
  // Each call makes a new store and new readings on the same state. Moving the clock by 0 lets the
  // lookup of the kept edit finish before the test types.
  const open = async () => {
    const readings = new Readings(methods);
    const store = createWorkflowEditor({ branchId: 'b', methods, readings, scope: 'me:acme' });
    store.received(state.cloud);
    await vi.advanceTimersByTimeAsync(0);
    return store;
  };
  return { state, save, open };
}

/**
 * Gives a new object even for the same title, and the store recognises an edit by that.
 */
const called = (title: string) => (template: WorkflowTemplate) => ({ ...template, title });

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

test('a run of edits is saved once, 800 ms after the last of them, and each is kept at once', async () => {
  const { state, save, open } = world();
  const store = await open();
  for (let edit = 1; edit <= 10; edit += 1) {
    store.edited(called(`Title ${edit} `));
    await vi.advanceTimersByTimeAsync(100);
    expect(state.kept?.draft.title).toBe(`Title ${edit} `);
  }
  // The loop has already let 100 ms pass since the last edit, so this ends at 799 ms, one short of
  // the save.
  await vi.advanceTimersByTimeAsync(699);
  expect(save).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(save).toHaveBeenCalledTimes(1);
  // The cloud has trimmed the title; under the member's cursor it stays as it was typed.
  expect(store.get()).toMatchObject({
    changed: false,
    phase: 'ready',
    draft: { title: 'Title 10 ', revision: 2 },
  });
});

test('what is typed while a long template is being kept is saved with it', async () => {
  const { state, save, open } = world();
  const store = await open();
  // The save due at 800 ms waits for the first write, which ends at about 2,000. "Second" comes at
  // 1,000, is written next, and the single save then takes the newest draft.
  state.keepMs = 2_000;
  store.edited(called('First'));
  await vi.advanceTimersByTimeAsync(1_000);
  store.edited(called('Second'));
  await vi.advanceTimersByTimeAsync(10_000);
  expect(store.get()).toMatchObject({ changed: false, base: { title: 'Second' } });
  expect(save).toHaveBeenCalledOnce();
});

test('what is typed while a long template is being kept goes ahead, and counts for the next write', async () => {
  // The instructions are 14 characters times 80,000, more than a million in all. Sending them with
  // each keystroke is what the expected list below rules out: the step appears there by its id
  // alone.
  const step = { id: 's', title: 'Roast', description: '', instructions: 'Roast slowly. '.repeat(80_000) };
  const long = { ...VIEW, nodes: [step] } as unknown as WorkflowTemplate;
  const ahead: unknown[] = [];
  const methods = {
    'library.workflowTemplate.localLoad': () => Promise.resolve(answer(null)),
    'library.workflowTemplate.localSave': ({ state }: { readonly state: LocalTemplateChanges }) => {
      if (state.isAhead) ahead.push([state.recoveryRevision, state.changes.title, state.changes.nodes]);
      return new Promise((resolve) => setTimeout(() => resolve(answer(null)), state.isAhead ? 5 : 2_000));
    },
  } as never as ProductMethods;
  const store = createWorkflowEditor({
    branchId: 'b',
    methods,
    readings: new Readings(methods),
    scope: 'me:acme',
  });
  store.received(long);
  for (const title of ['A', 'AB', 'ABC']) {
    await vi.advanceTimersByTimeAsync(100);
    // False keeps the edit from scheduling a save, for which this test has no method.
    store.edited(called(title), false);
  }
  await vi.advanceTimersByTimeAsync(100);
  const unchanged = [{ id: 's' }];
  // The first edit meets no write under way and carries count 0. The other two arrive during the
  // write of 2 seconds and carry 1, the count that will hold once it is done.
  expect(ahead).toEqual([
    [0, 'A', unchanged],
    [1, 'AB', unchanged],
    [1, 'ABC', unchanged],
  ]);
});

test('what is taken back during a save does not return with the next window', async () => {
  const { state, save, open } = world();
  const store = await open();
  // This save leaves at 800 ms and is answered at 1,800, so both edits at 1,000 fall in between.
  save.mockImplementationOnce(async ({ draft }) => {
    await new Promise((resolve) => setTimeout(resolve, 1_000));
    state.cloud = { ...draft, revision: 2, contentHash: 'hash-2' };
    // The computer has refused the last copy, and still has the one before.
    state.kept = { base: state.cloud, draft: called('Typed')(state.cloud), recoveryRevision: 2 };
    return answer(state.cloud);
  });
  store.edited(called('Sent'));
  await vi.advanceTimersByTimeAsync(1_000);
  store.edited(called('Typed'));
  // The text is that of the save again, but the draft is a new object. The store therefore still
  // sees a change when the answer comes, and writes it over the "Typed" that the computer has.
  store.edited(called('Sent'));
  await vi.advanceTimersByTimeAsync(10_000);
  expect(state.kept?.draft.title).toBe('Sent');
});

test('a template that two people change keeps both versions until one of them chooses', async () => {
  const { state, save, open } = world();
  const store = await open();
  // The store is not told of this version. It learns of it when its save, still based on revision
  // 1, is refused.
  state.cloud = { ...VIEW, title: 'Theirs', revision: 2, contentHash: 'hash-2' };
  store.edited(called('Mine'));
  await vi.advanceTimersByTimeAsync(800);
  expect(store.get()).toMatchObject({
    phase: 'conflict',
    draft: { title: 'Mine' },
    theirs: { title: 'Theirs' },
  });

  store.edited(called('Mine, longer'));
  // Longer than both the pause and the retry, to show that nothing is sent while the conflict
  // lasts; edits are only kept.
  await vi.advanceTimersByTimeAsync(20_000);
  expect(save).toHaveBeenCalledTimes(1);
  expect(state).toMatchObject({ cloud: { title: 'Theirs' }, kept: { draft: { title: 'Mine, longer' } } });

  // Also a new window asks first.
  const next = await open();
  expect(next.get()).toMatchObject({ phase: 'conflict', draft: { title: 'Mine, longer' } });
  await next.takeTheirs();
  await vi.advanceTimersByTimeAsync(1_000);
  expect(next.get()).toMatchObject({ phase: 'ready', changed: false, draft: { title: 'Theirs' } });
  // Taking the other version is written down too; otherwise the next window would find "Mine,
  // longer" and ask again.
  expect(state.kept?.draft.title).toBe('Theirs');
});

test('what was written offline is saved once the cloud is there again, by the next window if need be', async () => {
  const { state, open } = world();
  const store = await open();
  state.online = false;
  store.edited(called('On the train'));
  await vi.advanceTimersByTimeAsync(900);
  // The first text went out without success and blocks newer ones until its retry, so this edit is
  // only kept on the computer.
  store.edited(called('On the train, still'));
  await vi.advanceTimersByTimeAsync(900);
  expect(store.get()).toMatchObject({ fault: 'offline', changed: true });

  // The window is gone before the connection is back.
  vi.clearAllTimers();
  state.online = true;
  const next = await open();
  await vi.advanceTimersByTimeAsync(1_000);
  expect(state.cloud.title).toBe('On the train, still');
  expect(next.get()).toMatchObject({ changed: false, fault: null });
});

test('a save whose answer was lost is no conflict with oneself', async () => {
  const { state, save, open } = world();
  const store = await open();
  // Taken before the override, so that the cloud really stores the draft and only the answer is
  // replaced.
  const arrive = save.getMockImplementation()!;
  save.mockImplementationOnce(async (payload) => {
    await arrive(payload);
    return refusal('unavailable', true);
  });
  store.edited(called('Arrived'));
  await vi.advanceTimersByTimeAsync(800);
  store.edited(called('Arrived, and more'));
  // The retry 10 seconds later sends "Arrived" with revision 1 again and meets a conflict, but the
  // loaded version has the same content and counts as the answer. The longer text follows after
  // another 800 ms, about 10.8 seconds in, and makes revision 3.
  await vi.advanceTimersByTimeAsync(12_000);
  expect(store.get()).toMatchObject({ phase: 'ready', changed: false });
  expect(state.cloud).toMatchObject({ title: 'Arrived, and more', revision: 3 });
});

test('a template without a name stays here until it has one', async () => {
  const { state, save, open } = world();
  const store = await open();
  store.edited(called(''));
  await vi.advanceTimersByTimeAsync(1_000);
  expect(save).not.toHaveBeenCalled();
  expect(store.get().fault).toBe('incomplete');
  // An empty title holds back only the save to the cloud, not the write on this computer.
  expect(state.kept?.draft.title).toBe('');
  store.edited(called('Named'));
  await vi.advanceTimersByTimeAsync(1_000);
  expect(state.cloud.title).toBe('Named');
});

test('a window that ends right after a save leaves no older text to go on from', async () => {
  const { state, open } = world();
  const store = await open();
  store.edited(called('First'));
  store.edited(called('Second'));
  let saved = false;
  // Not awaited, because the flush depends on fake timers that move only in the loop below. Steps
  // of 1 ms end the window as soon as it is done.
  void store.flush().then(() => (saved = true));
  while (!saved) await vi.advanceTimersByTimeAsync(1);
  vi.clearAllTimers();
  const next = await open();
  await vi.advanceTimersByTimeAsync(1_000);
  expect(state.cloud.title).toBe('Second');
  expect(next.get().draft?.title).toBe('Second');
});

test('once its member has left, an edit is not sent in the name of the next one', async () => {
  const { state, save, open } = world();
  state.online = false;
  const store = await open();
  store.edited(called('Welcome'));
  await vi.advanceTimersByTimeAsync(1_000);
  // The failed save has left a retry that is due 10 seconds later. Its timer still fires, but a
  // closed store sends nothing.
  store[Symbol.dispose]();
  state.online = true;
  await vi.advanceTimersByTimeAsync(60_000);
  expect(save).toHaveBeenCalledOnce();
  expect(state.kept?.draft.title).toBe('Welcome');
});
