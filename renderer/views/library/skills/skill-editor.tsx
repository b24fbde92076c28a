/*
 * Shows a skill with its files and lets the member edit and publish them one at a time. The outer
 * component reads the Library's entry, the next loads the package with the files, and below it one
 * file is open beside the list. Unpublished edits are held above the open file, so switching
 * between files doesn't lose them. A published skill travels back up through `onPublished` and
 * replaces the loaded package, from which the list and the text box are drawn again.
 */
import { File, FileCode, FileText, type LucideIcon } from 'lucide-react';
import { useId, useState } from 'react';
import {
  MAX_LIBRARY_FILE_CONTENT_CHARS,
  type LibraryFile,
} from '../../../../main/contracts/product-api/library/branches.ts';
import { useReading } from '../../../data/context.tsx';
import { useTexts } from '../../../i18n/context.tsx';
import { Button } from '../../../parts/button.tsx';
import { Confirmation } from '../../../parts/dialog.tsx';
import { FaultLine } from '../../../parts/fault-line.tsx';
import { Empty, Failure, SkeletonRows } from '../../../parts/states.tsx';
import { boardFaultText } from '../../boards/faults.ts';
import { CloudButton } from '../../tasks/cloud-button.tsx';
import type { LibraryItem } from '../items.ts';
import library from '../library.module.css';
import { useOrigins } from '../origins.ts';
import { findingText } from './refusals.ts';
import css from './skills.module.css';
import { shownText, useFileEdits, useSkillPackage } from './use-skill-editor.ts';

/**
 * The Record type demands an icon for each kind, so a kind added to LibraryFile fails to compile
 * until it has one here.
 */
const FILE_ICONS: Readonly<Record<LibraryFile['kind'], LucideIcon>> = {
  markdown: FileText,
  yaml: FileCode,
  script: FileCode,
  asset: File,
};

export default function SkillEditor({ branchId }: { readonly branchId: string }) {
  const { t, date } = useTexts();
  const originOf = useOrigins();
  const { value, fault, reload } = useReading('library.load', { branchId });
  // A fault takes over the view only when there is no value to show.
  if (!value) {
    if (!fault) return <SkeletonRows count={4} />;
    return <Failure title={t('skills.editor.loadFailed')} text={boardFaultText(t, fault)} onRetry={reload} />;
  }
  const changed = t('library.changedOn', { date: date(new Date(value.updatedAt), 'dayWithYear') });
  return (
    <article className={css.editor}>
      <header>
        <h2>{value.title}</h2>
        <p>{value.description}</p>
        <p className={library.about}>
          {originOf(value)} · {changed}
        </p>
      </header>
      <SkillPackage item={value} />
    </article>
  );
}

function SkillPackage({ item }: { readonly item: LibraryItem }) {
  const { t } = useTexts();
  // `setSkill` also takes the skill that a publish returns. If that has revision 4 and the
  // reloaded entry says 4 as well, the package isn't behind and needs no second load.
  const { skill, setSkill, fault, retry } = useSkillPackage(item);
  // Stands alone while no package is loaded. Later it goes above the files, which stay usable with
  // their edits.
  const failure = fault && (
    <Failure title={t('skills.editor.loadFailed')} text={boardFaultText(t, fault)} onRetry={retry} />
  );
  if (!skill) return failure || <SkeletonRows count={6} />;
  return (
    <>
      {failure}
      <SkillFiles skill={skill} onPublished={setSkill} />
    </>
  );
}

interface SkillFilesProps {
  readonly skill: LibraryItem;
  readonly onPublished: (skill: LibraryItem) => void;
}

function SkillFiles({ skill, onPublished }: SkillFilesProps) {
  const { t } = useTexts();
  const edits = useFileEdits(skill, onPublished);
  const [openPath, setOpenPath] = useState('SKILL.md');
  // Puts SKILL.md first. With it on the right the difference is 1 - 0 = 1, so it moves ahead; two
  // other files give 0 and keep their order, as the sort is stable. `toSorted` makes a copy,
  // because the array belongs to React state.
  const files = skill.files.toSorted(
    (left, right) => Number(right.path === 'SKILL.md') - Number(left.path === 'SKILL.md'),
  );
  // If a newer revision no longer has the open path, the first file is shown instead. A package
  // without files leaves this undefined, and no file is drawn.
  const open = files.find(({ path }) => path === openPath) ?? files[0];
  return (
    <div className={css.package}>
      <ul aria-label={t('skills.editor.files')} className={css.files}>
        {files.map((file) => {
          const Icon = FILE_ICONS[file.kind];
          return (
            <li key={file.path}>
              <button
                type="button"
                title={file.path}
                aria-current={file === open || undefined}
                onClick={() => setOpenPath(file.path)}
              >
                <Icon size={14} strokeWidth={1.75} aria-hidden="true" />
                <span>{file.path}</span>
                {edits.editOf(file) && <i role="img" aria-label={t('skills.editor.unpublished')} />}
              </button>
            </li>
          );
        })}
      </ul>
      {open && <OpenFile key={open.path} skill={skill} file={open} edits={edits} />}
    </div>
  );
}

interface OpenFileProps {
  readonly skill: LibraryItem;
  readonly file: LibraryFile;
  readonly edits: ReturnType<typeof useFileEdits>;
}

/**
 * Mounted with the path as its key, so opening another file resets `published` and closes the
 * question about discarding.
 */
function OpenFile({ skill, file, edits }: OpenFileProps) {
  const { t } = useTexts();
  const findingsId = useId();
  const [discarding, setDiscarding] = useState(false);
  const [published, setPublished] = useState(false);
  // Content of null means there is no text to edit. The return has to stay below the hooks, which
  // React needs to run in the same order on each render.
  if (file.content === null)
    return <Empty small icon={File} title={file.path} text={t('skills.editor.notText')} />;

  // Undefined when the typed text equals the published one. `base` remembers what the edit was
  // begun from: if that was "A", the member typed "B" and the Library now has "C", then "A"
  // differs from "C", and the newer text is shown below the member's own.
  const edit = edits.editOf(file);
  // There is one refusal for the whole skill, that of the last publish, so it is shown just at the
  // file it concerns.
  const refusal = edits.refusal?.path === file.path ? edits.refusal : undefined;
  // A refusal with a fault but no findings falls back to what the loaded skill reports about
  // itself.
  const findings = refusal?.findings ?? skill.diagnostics;
  // Different messages can translate to the same sentence. The set shows it once, and the
  // sentences serve as keys in the list, so they must not repeat.
  const sentences = new Set(findings.map(({ message, path }) => findingText(t, message, path)));
  // The file and the skill must both allow it.
  const mayEdit = file.editable && skill.allowedActions.includes('edit');
  // The first that applies wins: typing after a publish shows 'unpublished' again, although
  // `published` is still true. If none applies this is false and the status line stays empty.
  const standing = !mayEdit ? 'readOnly' : edit ? 'unpublished' : published && 'published';
  const publish = async () => {
    // True only if the Library took the text without findings. After a failure the edit remains,
    // so the member can correct it and publish again.
    if (edit) setPublished(await edits.publish(file, edit.text));
  };
  return (
    <div className={css.file}>
      <div className={css.bar}>
        <p role="status" className={library.about}>
          {standing && t(`skills.editor.${standing}`)}
        </p>
        {mayEdit && (
          <>
            <Button small look="quiet" off={!edit || edits.working} onClick={() => setDiscarding(true)}>
              {t('skills.editor.discard')}
            </Button>
            <CloudButton
              small
              look="filled"
              off={!edit}
              working={edits.working}
              onClick={() => void publish()}
            >
              {t('skills.editor.publish')}
            </CloudButton>
          </>
        )}
      </div>
      <textarea
        aria-label={file.path}
        aria-describedby={sentences.size > 0 ? findingsId : undefined}
        spellCheck={false}
        readOnly={!mayEdit || edits.working}
        maxLength={MAX_LIBRARY_FILE_CONTENT_CHARS}
        value={edit?.text ?? shownText(file.content)}
        onChange={({ currentTarget }) => edits.change(file, currentTarget.value)}
      />
      {sentences.size > 0 && (
        <div id={findingsId} role="alert" className={css.findings}>
          <h3>{t('skills.editor.findings')}</h3>
          <ul>
            {[...sentences].map((sentence) => (
              <li key={sentence}>{sentence}</li>
            ))}
          </ul>
        </div>
      )}
      {refusal?.fault && <FaultLine>{refusal.fault}</FaultLine>}
      {edit && edit.base !== shownText(file.content) && (
        <>
          <FaultLine>{t('skills.editor.overtaken')}</FaultLine>
          <textarea readOnly aria-label={t('skills.editor.newer')} value={shownText(file.content)} />
        </>
      )}
      {edits.draftWarning}
      {discarding && (
        <Confirmation
          critical
          title={t('skills.editor.discardTitle', { path: file.path })}
          text={t('skills.editor.discardText')}
          action={t('skills.editor.discard')}
          onConfirm={async () => {
            // Drops the refusal along with the edit, so the text box falls back to the published
            // text and the old complaint goes.
            edits.discard(file.path);
            return null;
          }}
          onClose={() => setDiscarding(false)}
        />
      )}
    </div>
  );
}
