import { useEffect, useState } from 'react';
import { z } from 'zod';
import type { LibraryFile } from '../../../../main/contracts/product-api/library/branches.ts';
import { useDraft } from '../../../app/drafts.tsx';
import { useIsOffline, useRuntime } from '../../../data/context.tsx';
import { settle, type Fault } from '../../../data/outcome.ts';
import type { LibraryItem } from '../items.ts';
import { useSkillCommands } from './commands.ts';

/** For each edited file its text, and the published text that it was begun from. */
const EditsSchema = z.array(z.object({ path: z.string(), text: z.string(), base: z.string() }));
type FileEdit = z.infer<typeof EditsSchema>[number];

/** The skill's files, read again whenever the Library has a newer revision or the connection comes back. */
export function useSkillPackage({ id: branchId, revision }: LibraryItem) {
  const { desktop } = useRuntime();
  const offline = useIsOffline();
  const [skill, setSkill] = useState<LibraryItem | null>(null);
  const [fault, setFault] = useState<Fault | 'saved' | null>(null);
  const [attempt, setAttempt] = useState(0);
  const isBehind = (skill?.revision ?? 0) < revision;
  useEffect(() => {
    if (!isBehind) return undefined;
    let isCurrent = true;
    const command = { kind: 'load_skill_package', branchId } as const;
    void settle(desktop.product['library.execute']({ command })).then((outcome) => {
      if (!isCurrent) return;
      setFault(outcome.ok ? null : outcome.fault);
      if (outcome.ok && 'componentType' in outcome.value) setSkill(outcome.value);
    });
    return () => {
      isCurrent = false;
    };
  }, [desktop, branchId, revision, isBehind, offline, attempt]);
  const retry = () => {
    setFault(null);
    setAttempt(attempt + 1);
  };
  return { skill, setSkill, fault, retry };
}

/** What the member has typed and not yet published. It outlives the editor and a restart. */
export function useFileEdits(skill: LibraryItem, onPublished: (skill: LibraryItem) => void) {
  const { execute } = useSkillCommands();
  const { draft, changeDraft, draftWarning } = useDraft(`skill:${skill.id}`, EditsSchema, () => []);
  const [working, setWorking] = useState(false);
  const [refusal, setRefusal] = useState<{
    path: string;
    fault?: string;
    findings?: LibraryItem['diagnostics'];
  }>();
  const replace = (path: string, edits: FileEdit[]) =>
    changeDraft((current) => [...current.filter((edit) => edit.path !== path), ...edits]);

  function editOf({ path, content }: LibraryFile): FileEdit | undefined {
    return draft.find((edit) => edit.path === path && edit.text !== shownText(content));
  }

  function change(file: LibraryFile, text: string): void {
    const edit = { path: file.path, text, base: editOf(file)?.base ?? shownText(file.content) };
    replace(file.path, text === shownText(file.content) ? [] : [edit]);
  }

  function discard(path: string): void {
    replace(path, []);
    setRefusal(undefined);
  }

  /** True when the Library has it. */
  async function publish({ path, content: before }: LibraryFile, text: string): Promise<boolean> {
    setWorking(true);
    setRefusal(undefined);
    const result = await execute({
      kind: 'update_skill_file',
      branchId: skill.id,
      expectedBranchRevision: skill.revision,
      expectedBranchContentHash: skill.contentHash,
      path,
      // A text box knows only one kind of line end.
      content: before?.includes('\r\n') ? text.replaceAll('\n', '\r\n') : text,
    });
    setWorking(false);
    if (result.kind === 'failed') setRefusal({ path, fault: result.text });
    if (result.kind !== 'done') return false;
    const { skill: next } = result;
    if (!next) return true;
    if (next.diagnostics.length > 0) {
      setRefusal({ path, findings: next.diagnostics });
      return false;
    }
    // In an editor that was opened meanwhile the member may have gone on writing.
    changeDraft((current) => current.filter((edit) => edit.path !== path || edit.text !== text));
    onPublished(next);
    return true;
  }

  return { editOf, change, discard, publish, working, refusal, draftWarning };
}

export function shownText(content: string | null): string {
  return content?.replaceAll(/\r\n?/g, '\n') ?? '';
}
