import type { HarnessMessageId, HarnessSessionId } from '../../../../main/contracts/harness/identifiers.ts';
import {
  EMPTY_UI_VALUE,
  type HarnessPersistedPrompt,
  type HarnessSessionUiEntry,
} from '../../../../main/contracts/harness/ui-state.ts';
import { containsCredentialLikeValue } from '../../../../main/contracts/safety/credentials.ts';
import type { ModelId } from '../../../../main/contracts/values/identifiers.ts';
import type { RecentMap } from '../../../../main/contracts/values/recent-map.ts';
import type { Relay } from './relay.ts';
import { SavedRecord } from './saved-record.ts';

export type Prompt = HarnessPersistedPrompt;
export type ReadyPrompt = Prompt & { readonly selectedModelId: ModelId };
export type ChatRecord = SavedRecord<HarnessSessionUiEntry>;

export const MAX_ATTACHMENTS = 20;
const MAX_REFERENCES = 64;
const MAX_SKILLS = 64;
const MAX_CONNECTORS = 64;
export const DRAFT_SAVE_DELAY_MS = 400;

export const EMPTY_PROMPT: Prompt = {
  text: '',
  attachmentHandleIds: [],
  workspaceReferenceIds: [],
  selectedModelId: null,
  selectedAgent: null,
  modelVariant: null,
  skillSelections: [],
  connectorServerIds: [],
};

export const newMessageId = () => `msg_${crypto.randomUUID().replaceAll('-', '')}` as HarnessMessageId;

/** What stays in the message box after a send: the choice of model. */
export function cleared({ selectedModelId, modelVariant }: Prompt): Prompt {
  return { ...EMPTY_PROMPT, selectedModelId, modelVariant };
}

export function hasFiles({ attachmentHandleIds, workspaceReferenceIds }: Prompt): boolean {
  return attachmentHandleIds.length + workspaceReferenceIds.length > 0;
}

export function isBlank(prompt: Prompt): boolean {
  return prompt.text.trim() === '' && !hasFiles(prompt);
}

export function withSkills(draft: Prompt, skills: Prompt['skillSelections']): Prompt {
  const byBranch = new Map(
    [...draft.skillSelections, ...skills].map((skill) => [skill.libraryBranchId, skill]),
  );
  return { ...draft, skillSelections: [...byBranch.values()].slice(0, MAX_SKILLS) };
}

/** Puts a prompt back into the message box, in front of whatever was typed there since. */
export function withPromptRestored(draft: Prompt, prompt: Prompt): Prompt {
  const union = <Id>(first: readonly Id[], second: readonly Id[], max: number) =>
    [...new Set([...first, ...second])].slice(0, max);
  const restored = {
    text: [prompt.text, draft.text].filter((text) => text.trim() !== '').join('\n\n'),
    attachmentHandleIds: union(prompt.attachmentHandleIds, draft.attachmentHandleIds, MAX_ATTACHMENTS),
    workspaceReferenceIds: union(prompt.workspaceReferenceIds, draft.workspaceReferenceIds, MAX_REFERENCES),
    selectedModelId: draft.selectedModelId ?? prompt.selectedModelId,
    modelVariant: draft.selectedModelId === null ? prompt.modelVariant : draft.modelVariant,
    selectedAgent: draft.selectedAgent ?? prompt.selectedAgent,
    skillSelections: withSkills(draft, prompt.skillSelections).skillSelections,
    connectorServerIds: union(prompt.connectorServerIds, draft.connectorServerIds, MAX_CONNECTORS),
    // The note tells what the member looked at when they wrote, so it is taken anew.
  } satisfies Record<Exclude<keyof Prompt, 'note'>, unknown>;
  return { ...draft, ...restored };
}

/** Takes a restored prompt out of the message box again, unless the member has changed it. */
export function withPromptWithdrawn(draft: Prompt, prompt: Prompt): Prompt {
  if (!`${draft.text}\n\n`.startsWith(`${prompt.text}\n\n`)) return draft;
  return {
    ...draft,
    text: draft.text.slice(prompt.text.length).trimStart(),
    skillSelections: draft.skillSelections.filter(
      ({ libraryBranchId: id }) =>
        !prompt.skillSelections.some(({ libraryBranchId }) => libraryBranchId === id),
    ),
    attachmentHandleIds: draft.attachmentHandleIds.filter((id) => !prompt.attachmentHandleIds.includes(id)),
    workspaceReferenceIds: draft.workspaceReferenceIds.filter(
      (id) => !prompt.workspaceReferenceIds.includes(id),
    ),
  };
}

/**
 * The runtime forgets the handles of unsent files when it ends, and would refuse the whole message for them. Returns the
 * same draft when it has none of those.
 */
export function withoutLostFiles(draft: Prompt, fileNames: RecentMap<string>): Prompt {
  const isKnown = (handle: string) => fileNames.get(handle) !== undefined;
  const { attachmentHandleIds, workspaceReferenceIds } = draft;
  if ([...attachmentHandleIds, ...workspaceReferenceIds].every(isKnown)) return draft;
  return {
    ...draft,
    attachmentHandleIds: attachmentHandleIds.filter(isKnown),
    workspaceReferenceIds: workspaceReferenceIds.filter(isKnown),
  };
}

export function editDraft(record: ChatRecord, edit: (draft: Prompt) => Prompt): void {
  record.change((entry) => ({ ...entry, draft: edit(entry.draft) }), DRAFT_SAVE_DELAY_MS);
}

export function createChatRecord(relay: Relay, sessionId: HarnessSessionId): ChatRecord {
  const blank = {
    sessionId,
    unread: false,
    draft: EMPTY_PROMPT,
    history: [],
    followUps: [],
    todoExpanded: false,
  };
  return new SavedRecord<HarnessSessionUiEntry>(relay, sessionId, {
    read: ({ sessions }) => sessions[0] ?? blank,
    write: (entry) => {
      // The store refuses a record that holds a secret, and with it the chat's queue.
      const draft = containsCredentialLikeValue(entry.draft.text)
        ? { ...entry.draft, text: '' }
        : entry.draft;
      return { ...EMPTY_UI_VALUE, sessions: [{ ...entry, draft }] };
    },
  });
}
