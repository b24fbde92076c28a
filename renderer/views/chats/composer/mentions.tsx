import { FileText, Folder } from 'lucide-react';
import { useEffect, useEffectEvent, useId, useState, type KeyboardEvent } from 'react';
import type { OpaqueWorkspaceHandleId } from '../../../../main/contracts/harness/identifiers.ts';
import type { HarnessWorkspaceReference } from '../../../../main/contracts/harness/references.ts';
import { useTexts } from '../../../i18n/context.tsx';
import { classes } from '../../../parts/classes.ts';
import menu from '../../../parts/menu.module.css';
import { addWorkspaceFileMention } from '../../../rules/workspace-files.ts';
import { useChats } from '../state/context.tsx';
import { editDraft, type ChatRecord, type Prompt } from '../state/prompts.ts';
import css from './composer.module.css';

const SEARCH_DELAY_MS = 120;
const MAX_MATCHES = 8;
/** The word at the end of the text, if it begins with "@". */
const MENTION = /(?:^|\s)@(\S{0,200})$/;

interface Search {
  readonly query: string;
  /** Null when the search failed. */
  readonly matches: readonly HarnessWorkspaceReference[] | null;
}

interface MentionOptions {
  readonly record: ChatRecord;
  readonly text: string;
  readonly resolveWorkspace: () => Promise<OpaqueWorkspaceHandleId | null>;
  readonly showError: (text: string) => void;
}

/** The picker that "@" opens for the files of the chat's folder. The focus stays in the message box. */
export function useMentions({ record, text, resolveWorkspace, showError }: MentionOptions) {
  const { t } = useTexts();
  const { relay, fileNames } = useChats();
  const id = useId();
  const [dismissed, setDismissed] = useState<string | null>(null);
  const [search, setSearch] = useState<Search | null>(null);
  const [active, setActive] = useState(0);
  const query = text === dismissed ? undefined : MENTION.exec(text.slice(-202))?.[1];

  const find = useEffectEvent(async (wanted: string): Promise<Search['matches']> => {
    const workspaceHandleId = await resolveWorkspace();
    if (!workspaceHandleId) return null;
    const { organizationId } = relay;
    const request = {
      schemaVersion: 1,
      organizationId,
      workspaceHandleId,
      query: wanted,
      limit: MAX_MATCHES,
    } as const;
    const found = await relay.call('workspace-references.search', request);
    return found.ok ? found.value : null;
  });
  useEffect(() => {
    if (!query) {
      setSearch(null);
      return undefined;
    }
    let current = true;
    const timer = setTimeout(() => {
      void find(query).then((matches) => {
        if (!current) return;
        setSearch({ query, matches });
        setActive(0);
      });
    }, SEARCH_DELAY_MS);
    return () => {
      current = false;
      clearTimeout(timer);
    };
  }, [query]);

  const matches = (query && search?.matches) || [];
  const pick = (file: HarnessWorkspaceReference) => {
    const { draft } = record.get();
    const next = addWorkspaceFileMention(
      { text: draft.text, fileReferences: [], mentionedFileIds: draft.workspaceReferenceIds },
      file,
      { workspaceHandleId: file.workspaceHandleId, typingMention: true, t, showError },
    );
    fileNames.touch(file.id, file.displayLocation);
    const workspaceReferenceIds = [...next.mentionedFileIds] as Prompt['workspaceReferenceIds'];
    editDraft(record, (current) => ({ ...current, text: next.text, workspaceReferenceIds }));
  };

  /** Returns whether the picker took the key. */
  const onKeyDown = ({ key, shiftKey }: KeyboardEvent): boolean => {
    if (query === undefined) return false;
    const chosen = matches[active];
    if (key === 'Escape') setDismissed(text);
    else if (key === 'Enter' && search?.query !== query) return !shiftKey;
    else if (!chosen || shiftKey) return false;
    else if (key === 'ArrowDown') setActive((active + 1) % matches.length);
    else if (key === 'ArrowUp') setActive((active + matches.length - 1) % matches.length);
    else if (key === 'Enter' || key === 'Tab') pick(chosen);
    else return false;
    return true;
  };

  const remark = !query ? 'type' : !search ? 'searching' : search.matches ? 'none' : 'failed';
  const picker = query !== undefined && (
    <div className={classes(menu.menu, css.mentions)}>
      {matches.length === 0 ? (
        <p role="status" className={menu.group}>
          {t(`chats.mention.${remark}`)}
        </p>
      ) : (
        <div id={id} role="listbox" aria-label={t('chats.files')}>
          {matches.map((file, index) => {
            const Icon = file.kind === 'directory' ? Folder : FileText;
            return (
              <div
                key={file.id}
                id={`${id}-${index}`}
                role="option"
                aria-selected={index === active}
                data-active-item={index === active || undefined}
                className={menu.item}
                onPointerMove={() => setActive(index)}
                onMouseDown={(event) => event.preventDefault()}
                onClick={() => pick(file)}
              >
                <Icon size={16} strokeWidth={1.75} aria-hidden="true" />
                <span>{file.displayLocation}</span>
              </div>
            );
          })}
        </div>
      )}
    </div>
  );
  const inputProps = matches.length > 0 && {
    'aria-controls': id,
    'aria-activedescendant': `${id}-${active}`,
  };
  return { picker, inputProps, onKeyDown };
}
