/*
 * Supplies fixed ids, a sample prompt and in-memory adapter options for tests. `memoryState`
 * builds the full set except the transport and takes its smaller stores from `memoryStores`.
 * Callers may pass in their own bindings and grants, which are used directly, so a test can seed
 * them and inspect what the adapter saved. Operations that a test is not expected to reach are
 * wired to `unused`.
 */
import type { PersistentApprovalGrant } from '../../contracts/agents/approval-requests.ts';
import type { HarnessSessionBinding } from '../../contracts/harness/bindings.ts';
import type { HarnessPromptSnapshot } from '../../contracts/harness/prompts.ts';
import type { PendingQuestionState } from '../../contracts/harness/questions.ts';
import { timestamp } from '../../support/clock.ts';
import { MemoryAccountingStore } from './memory-accounting.ts';
import type { OpenCodeHarnessAdapterOptions } from '../ports.ts';

export const ORGANIZATION = '11111111-1111-4111-8111-111111111111';
export const MODEL = '22222222-2222-4222-8222-222222222222';
export const CHAT = { schemaVersion: 1, sessionId: 'ses_1' } as const;
export const PROMPT = {
  ...CHAT,
  text: 'Hello',
  attachmentHandleIds: [],
  workspaceReferenceIds: [],
  selectedModelId: MODEL,
  selectedAgent: null,
  modelVariant: null,
  skillSelections: [],
  connectorServerIds: [],
};

/**
 * Rejects instead of returning an empty value, so a test that reaches an operation it did not
 * prepare fails with a clear message.
 */
export const unused = () => Promise.reject(new Error('Not scripted.'));

/** The adapter's stores of one organization. */
export function memoryStores(grants: PersistentApprovalGrant[] = []) {
  // `list` returns the very array that `save` pushes to, so a saved grant shows up at once in the
  // caller's array as well.
  return {
    toolDisplayHistory: { resolve: ({ descriptor }) => descriptor, deleteSession: () => undefined },
    accountingStore: new MemoryAccountingStore(),
    pendingQuestions: new Map<string, PendingQuestionState>(),
    persistentApprovals: { list: () => grants, save: (grant) => grants.push(grant) },
  } satisfies Partial<OpenCodeHarnessAdapterOptions>;
}

/** An adapter's options but its transport, with all local state in memory. */
export function memoryState(
  bindings = new Map<string, HarnessSessionBinding>(),
  grants: PersistentApprovalGrant[] = [],
): Omit<OpenCodeHarnessAdapterOptions, 'transport'> {
  // Created on each call, like the default bindings, so two adapters share nothing unless the
  // caller passes the same map.
  const snapshots = new Map<string, HarnessPromptSnapshot>();
  return {
    organizationId: ORGANIZATION,
    versions: { cli: '1.18.23', sdk: '1.18.23' },
    bindings: {
      get: async (id) => bindings.get(id) ?? null,
      // The lifecycle must always match, but the task narrows the list only when one is given.
      list: async ({ lifecycle, taskId }) =>
        [...bindings.values()].filter(
          (chat) => chat.lifecycle === lifecycle && (!taskId || chat.taskId === taskId),
        ),
      save: async (binding) => void bindings.set(binding.sessionId, binding),
      delete: async (id) => void bindings.delete(id),
    },
    promptSnapshots: {
      // Found by message id alone, so a second save for the same message replaces the first.
      // `deleteSession` leaves the snapshots in place.
      get: async ({ messageId }) => snapshots.get(messageId) ?? null,
      save: async (snapshot) => void snapshots.set(snapshot.messageId, snapshot),
      deleteSession: async () => undefined,
    },
    workspaceStore: {
      list: unused,
      save: unused,
      setLifecycle: unused,
      setPinned: unused,
      reorder: unused,
    },
    workspaceResolver: { resolve: async () => ({ directory: '/work' }) },
    workspaceReferences: { search: unused, resolve: unused },
    attachments: { resolveInput: unused, resolveMessageFile: unused },
    clock: { now: timestamp },
    promptPolicy: { authorize: async () => ({ providerId: 'gateway', modelId: MODEL }) },
    tools: { findByOpenCodeName: () => null },
    // No binding is ever recovered, so a chat exists only if it is in the `bindings` map.
    recoverBinding: async () => null,
    ...memoryStores(grants),
  };
}
