/*
 * Finds files of the chat's folder for the word after "@" and puts the picked one into the draft.
 * The typed text up to the caret gives the query; after a short pause it is searched through the
 * relay, and the matches feed a suggestion list. Picking one rewrites the text and the draft's
 * references together through typing. The composer draws the returned picker, spreads the input
 * props on its textarea and must offer each key to onKeyDown before acting on it.
 */
import { FileText, Folder } from 'lucide-react';
import { useEffect, useEffectEvent, useState, type KeyboardEvent } from 'react';
import type { OpaqueWorkspaceHandleId } from '../../../../main/contracts/harness/identifiers.ts';
import type { HarnessWorkspaceReference } from '../../../../main/contracts/harness/references.ts';
import { foldCase } from '../../../../main/contracts/values/text.ts';
import { useTexts } from '../../../i18n/context.tsx';
import { useSuggestions } from '../../../parts/suggestions.tsx';
import { addWorkspaceFileMention } from '../../../rules/workspace-files.ts';
import { useChats } from '../state/context.tsx';
import type { ChatRecord, Prompt } from '../state/prompts.ts';
import css from './composer.module.css';
import type { Typing } from './typing.ts';

const SEARCH_DELAY_MS = 120;
/**
 * More are fetched than shown, so that a file whose own name matches can still move up into the
 * visible eight.
 */
const MAX_FOUND = 50;
const MAX_MATCHES = 8;
/** The word before the caret, if it begins with "@". */
const MENTION = /(?:^|\s)@(\S{0,200})$/;

interface Search {
  readonly query: string;
  /** Null when the search failed. */
  readonly matches: readonly HarnessWorkspaceReference[] | null;
}

interface MentionOptions {
  readonly record: ChatRecord;
  readonly typing: Typing;
  readonly resolveWorkspace: () => Promise<OpaqueWorkspaceHandleId | null>;
  readonly showError: (text: string) => void;
}

/** A folder's name matches for all its files, and would put them before the one whose own name is typed. */
function namedFirst(files: readonly HarnessWorkspaceReference[], query: string) {
  // Both sides are normalized, so an accented letter matches whether it is stored as one character
  // or as a letter with a separate accent.
  const isNamed = ({ displayName }: HarnessWorkspaceReference) =>
    foldCase(displayName.normalize('NFC')).includes(foldCase(query.normalize('NFC')));
  // The sort is stable, so within the named files and within the rest the order of the search is
  // kept.
  return files.toSorted((left, right) => Number(isNamed(right)) - Number(isNamed(left)));
}

/** The picker that "@" opens for the files of the chat's folder. The focus stays in the message box. */
export function useMentions({ record, typing, resolveWorkspace, showError }: MentionOptions) {
  const { t } = useTexts();
  const { relay, fileNames } = useChats();
  const [search, setSearch] = useState<Search | null>(null);
  const query = MENTION.exec(typing.typed.slice(-202))?.[1];

  const find = useEffectEvent(async (wanted: string): Promise<Search['matches']> => {
    const workspaceHandleId = await resolveWorkspace();
    // No folder is reported like a failed search, not like one without matches.
    if (!workspaceHandleId) return null;
    const { organizationId } = relay;
    const request = {
      schemaVersion: 1,
      organizationId,
      workspaceHandleId,
      query: wanted,
      limit: MAX_FOUND,
    } as const;
    const found = await relay.call('workspace-references.search', request);
    return found.ok ? namedFirst(found.value, wanted).slice(0, MAX_MATCHES) : null;
  });
  useEffect(() => {
    // A lone "@" searches nothing but still shows the picker with its remark.
    if (!query) {
      setSearch(null);
      return undefined;
    }
    // Clearing the timer stops a search that has not begun; this flag discards the answer of one
    // already under way, so a slow reply for "sr" cannot replace the matches for "src".
    let current = true;
    const timer = setTimeout(() => {
      void find(query).then((matches) => {
        if (current) setSearch({ query, matches });
      });
    }, SEARCH_DELAY_MS);
    return () => {
      current = false;
      clearTimeout(timer);
    };
  }, [query]);

  // While a new query is being searched the previous matches stay in the list, which spares it
  // from flickering.
  const matches = (query && search?.matches) || [];
  const pick = (file: HarnessWorkspaceReference) => {
    const { workspaceReferenceIds: mentionedFileIds } = record.get().draft;
    const draft = { text: typing.typed, fileReferences: [], mentionedFileIds };
    const { workspaceHandleId } = file;
    const next = addWorkspaceFileMention(draft, file, {
      workspaceHandleId,
      typingMention: true,
      t,
      showError,
    });
    // Getting the same object back means that nothing was added, so text and draft stay as they
    // are.
    if (next === draft) return;
    // Comes before the draft receives the id, because the composer looks up the names of its chips
    // in fileNames.
    fileNames.touch(file.id, file.displayLocation);
    const workspaceReferenceIds = [...next.mentionedFileIds] as Prompt['workspaceReferenceIds'];
    typing.complete(next.text, { workspaceReferenceIds });
  };

  const remark = !query ? 'type' : !search ? 'searching' : search.matches ? 'none' : 'failed';
  const suggestions = useSuggestions({
    className: css.mentions,
    label: t('chats.files'),
    remark: t(`chats.mention.${remark}`),
    suggestions: matches.map((file) => ({
      key: file.id,
      icon: file.kind === 'directory' ? Folder : FileText,
      text: file.displayLocation,
      pick: () => pick(file),
    })),
  });

  /** Returns whether the picker took the key. */
  const onKeyDown = (event: KeyboardEvent): boolean => {
    if (query === undefined) return false;
    // Until the matches belong to the present query, Enter is taken and does nothing, so it
    // neither picks an outdated file nor sends a half-typed mention. Shift+Enter is let through
    // for a line break.
    if (event.key === 'Enter' && search?.query !== query) return !event.shiftKey;
    if (event.key !== 'Escape') return suggestions.onKeyDown(event);
    typing.stop();
    return true;
  };

  return { picker: query !== undefined && suggestions.list, inputProps: suggestions.inputProps, onKeyDown };
}
