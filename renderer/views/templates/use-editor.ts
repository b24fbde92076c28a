/*
 * Builds the stores behind the template editors and ties them to React. A hook gets its store from
 * `useKept` under a key with the branch, and `useFollowing` hands it what the reading brings. A
 * successful save puts its result back into the readings. Workflow templates are also kept by the
 * runtime between saves, with long ones sent as changes against their base; task templates are
 * not.
 */
import { useEffect, useSyncExternalStore } from 'react';
import type { ProductMethods } from '../../../bridge/desktop-api.ts';
import {
  changesSince,
  isLongTemplate,
  withChanges,
} from '../../../main/contracts/product-api/templates/changes.ts';
import type { WorkflowTemplateChanges } from '../../../main/contracts/product-api/templates/editors.ts';
import { isSameVersion } from '../../../main/contracts/templates/version.ts';
import { useAccount } from '../../app/account.tsx';
import { useReading, useRuntime } from '../../data/context.tsx';
import { useKept } from '../../data/kept.tsx';
import { settle, type Outcome } from '../../data/outcome.ts';
import type { Reading, Readings } from '../../data/readings.ts';
import {
  isCompleteTask,
  isCompleteWorkflow,
  isSameTask,
  isSameWorkflow,
  rebaseTask,
  rebaseWorkflow,
  type TaskTemplate,
  type WorkflowTemplate,
} from './content.ts';
import { TemplateEditorStore, type TemplateVersion } from './editor-store.ts';

export type WorkflowTemplateEditorStore = TemplateEditorStore<WorkflowTemplate>;
type TaskTemplateEditorStore = TemplateEditorStore<TaskTemplate>;

interface Place {
  readonly branchId: string;
  readonly methods: ProductMethods;
  readonly readings: Readings;
}

export function createWorkflowEditor({
  branchId,
  methods,
  readings,
  scope: expectedScope,
}: Place & { readonly scope: string }): WorkflowTemplateEditorStore {
  return new TemplateEditorStore<WorkflowTemplate>({
    load: () => settle(methods['library.workflowTemplate.load']({ branchId })),
    save: async (draft, base) => {
      const outcome = await sendChanges(base, draft, (changes) =>
        settle(methods['library.workflowTemplate.save']({ draft: changes ?? draft })),
      );
      if (!outcome.ok) return outcome;
      // The answer is applied to the draft that was sent, which gives the full template again.
      const value = withChanges(draft, outcome.value);
      // The save itself has succeeded here and only its answer does not fit the draft, hence a
      // fault of its own.
      if (!value) return { ok: false, fault: 'saved' };
      // Has the same name and branch as the reading in `useWorkflowEditor`, so both mean the same
      // entry.
      readings.put('library.workflowTemplate.load', { branchId }, value);
      return { ok: true, value };
    },
    loadKept: (selection) =>
      settle(
        methods['library.workflowTemplate.localLoad']({
          branchId,
          expectedScope,
          ...(selection && { selection }),
        }),
      ),
    keep: ({ base, draft, ...standing }) =>
      sendChanges(base, draft, (changes) => {
        // The state has one of two shapes: the changes alone, or base and draft in full. The first
        // works only while the runtime knows the base.
        const state = changes ? { changes, ...standing } : { base, draft, ...standing };
        return settle(methods['library.workflowTemplate.localSave']({ state, expectedScope }));
      }),
    // Nobody waits for this write and its outcome is dropped. Unlike `keep`, it sends changes
    // whatever the length of the template and has no second attempt with the full text.
    journal: ({ base, draft, ...standing }) => {
      // Changes are taken only against a base of the same version; with any other base nothing is
      // written.
      if (!isSameVersion(base, draft)) return;
      const state = { changes: changesSince(base, draft), ...standing, isAhead: true as const };
      void settle(methods['library.workflowTemplate.localSave']({ state, expectedScope }));
    },
    isSame: isSameWorkflow,
    isComplete: isCompleteWorkflow,
    rebase: rebaseWorkflow,
  });
}

/** A long template would hold up the window: only its changes are sent, unless the runtime no longer knows the rest. */
async function sendChanges<Value>(
  base: WorkflowTemplate,
  draft: WorkflowTemplate,
  send: (changes: WorkflowTemplateChanges | null) => Promise<Outcome<Value>>,
): Promise<Outcome<Value>> {
  // `null` asks `send` for the whole draft. That is the way for short templates, and for a draft
  // whose base has another version.
  if (!isLongTemplate(draft) || !isSameVersion(base, draft)) return send(null);
  const outcome = await send(changesSince(base, draft));
  // `send` can therefore run twice, first with the changes and then with `null`. Only `stale`
  // leads to the second run; any other fault goes straight back to the caller.
  return !outcome.ok && outcome.fault === 'stale' ? send(null) : outcome;
}

/**
 * Counts as a success, so that having no kept copy is not taken for a failure.
 */
const NOTHING_KEPT: Outcome<null> = { ok: true, value: null };

/** The runtime keeps no copy of an unsaved task template: it lives as long as the window. */
function createTaskEditor({ branchId, methods, readings }: Place): TaskTemplateEditorStore {
  return new TemplateEditorStore<TaskTemplate>({
    load: () => settle(methods['library.taskTemplate.load']({ branchId })),
    save: async (draft) => {
      const outcome = await settle(methods['library.taskTemplate.save']({ draft }));
      // Only a successful save touches the readings; the outcome is returned unaltered either way.
      if (outcome.ok) readings.put('library.taskTemplate.load', { branchId }, outcome.value);
      return outcome;
    },
    loadKept: () => Promise.resolve(NOTHING_KEPT),
    keep: () => Promise.resolve(NOTHING_KEPT),
    journal: () => undefined,
    isSame: isSameTask,
    isComplete: isCompleteTask,
    rebase: rebaseTask,
  });
}

/** The editor of a workflow template; it goes on where the member left it, in this window or in the last. */
export function useWorkflowEditor(branchId: string) {
  const { desktop, readings } = useRuntime();
  // Both ids together make the scope that goes along with every local load and save of the store.
  const { userId, organizationId } = useAccount();
  const reading = useReading('library.workflowTemplate.load', { branchId });
  // The prefix keeps this store apart from that of a task template with the same branch id.
  const store = useKept(`workflow-template:${branchId}`, () =>
    createWorkflowEditor({
      branchId,
      methods: desktop.product,
      readings,
      scope: `${userId}:${organizationId}`,
    }),
  );
  return useFollowing(store, reading);
}

/** Items stand in the stages of a template. Its board shows those of its first item, and would lose the others. */
export function useStagesInUse(branchId: string): boolean {
  const { value } = useReading('workflowBoards.request', { action: 'template.status', branchId });
  // As long as there is no status, the answer is `false`.
  return value?.definitionLocked === true;
}

export function useTaskEditor(branchId: string) {
  const { desktop, readings } = useRuntime();
  const reading = useReading('library.taskTemplate.load', { branchId });
  const store = useKept(`task-template:${branchId}`, () =>
    createTaskEditor({ branchId, methods: desktop.product, readings }),
  );
  return useFollowing(store, reading);
}

function useFollowing<View extends TemplateVersion>(
  store: TemplateEditorStore<View>,
  { value, fault, reload }: Reading<View> & { readonly reload: () => void },
) {
  useEffect(() => {
    // A value goes before a fault: if a reading has both, the store gets the value and is not told
    // of the fault.
    if (value) store.received(value);
    else if (fault) store.unreadable(fault);
  }, [store, value, fault]);
  // `subscribe` and `get` are handed over without their store, so they must work detached from it.
  // `get` also has to return the same object until something changes, or React would keep drawing.
  return { store, reload, state: useSyncExternalStore(store.subscribe, store.get) };
}
