/*
 * Renders the form in which the member picks what moves and where to. The choice itself lives with
 * the caller, so an edit builds a whole new MoveChoice and hands it to onChange. When the folder
 * or the chosen entries change, useDestination asks the desktop about that folder, and
 * DestinationNote shows the answer under the folder field. Submitting reaches onMove once
 * missingChoice finds nothing lacking.
 */
import { File, Folder, LayoutTemplate, Repeat2, type LucideIcon } from 'lucide-react';
import { useEffect, useId, useState } from 'react';
import type {
  ProjectMoveDestination,
  ProjectMovePreview,
} from '../../../../main/contracts/product-api/projects/moves.ts';
import type { ProjectView } from '../../../../main/contracts/product-api/projects/views.ts';
import { useAccount } from '../../../app/account.tsx';
import { useRuntime } from '../../../data/context.tsx';
import { useTexts } from '../../../i18n/context.tsx';
import { Button } from '../../../parts/button.tsx';
import { CheckBox } from '../../../parts/choices.tsx';
import { DialogActions, DialogForm, Refusal } from '../../../parts/dialog.tsx';
import { TextField } from '../../../parts/field.tsx';
import { CloudButton } from '../../tasks/cloud-button.tsx';
import { settleFolderCall, type FolderOutcome } from '../folder-calls.ts';
import { FolderField } from '../folder-field.tsx';
import css from '../forms.module.css';
import { movedOwners, type MoveChoice } from './choice.ts';

const MAX_NAMED_CLASHES = 5;

interface MoveFormProps {
  readonly project: ProjectView;
  readonly preview: ProjectMovePreview;
  /**
   * Comes already trimmed to the preview by the caller, so a chosen key has a checkbox here that
   * can untick it.
   */
  readonly choice: MoveChoice;
  /** Why the last try did not work. */
  readonly refusal: string | null;
  readonly onChange: (choice: MoveChoice) => void;
  readonly onMove: () => void;
  readonly onClose: () => void;
}

export function MoveForm({ project, preview, choice, refusal, onChange, onMove, onClose }: MoveFormProps) {
  const { t, locale } = useTexts();
  const { userId } = useAccount();
  // Holds back the message about a missing part until the first submit. It then stays true while
  // the form is mounted, so the message follows the edits: once the name is filled in, the next
  // gap is told.
  const [submitted, setSubmitted] = useState(false);
  const destination = useDestination(project.id, choice);
  // Spreads over the choice of this render. Two calls in one event would both start from it and
  // the second would undo the first, so put joint changes into one part.
  const change = (part: Partial<MoveChoice>) => onChange({ ...choice, ...part });
  const owners = movedOwners(choice, preview, userId).map(({ name }) => name);
  const missing = missingChoice(choice);
  // The note under the folder says why already.
  const isRefused = destination !== null && (!destination.ok || destination.value.clashCount > 0);
  // Takes the icon first, so that one mapping serves both templates and automations. The owner's
  // name goes beside the title, because items of other people can be picked too.
  const owned = (icon: LucideIcon) => (item: ProjectMovePreview['templates'][number]) => ({
    key: item.id,
    label: item.title,
    note: item.owner.name,
    icon,
  });
  return (
    <DialogForm
      onSubmit={() => {
        setSubmitted(true);
        if (missing === null) onMove();
      }}
    >
      <TextField
        autoFocus
        label={t('files.move.name')}
        value={choice.name}
        maxLength={120}
        onChange={(event) => change({ name: event.currentTarget.value })}
      />
      <Choices
        label={t('files.move.entries')}
        items={(preview.entries ?? []).map(({ name, kind }) => ({
          key: name,
          label: name,
          icon: kind === 'folder' ? Folder : File,
        }))}
        chosen={choice.entries}
        onChange={(entries) => change({ entries })}
      />
      <Choices
        label={t('library.kinds.workflow_template')}
        items={preview.templates.map(owned(LayoutTemplate))}
        chosen={choice.templates}
        onChange={(templates) => change({ templates })}
      />
      <Choices
        label={t('projects.part.automations')}
        items={preview.automations.map(owned(Repeat2))}
        chosen={choice.automations}
        onChange={(automations) => change({ automations })}
      />
      <FolderField folder={choice.folder} onChoose={(folder) => change({ folder })}>
        {destination && <DestinationNote destination={destination} />}
      </FolderField>
      {project.members.length > 1 && (
        <CheckBox
          checked={choice.withPeople}
          onChange={(event) => change({ withPeople: event.currentTarget.checked })}
        >
          {t('files.move.withPeople')}
        </CheckBox>
      )}
      {owners.length > 0 && (
        <p className={css.note}>
          {t('files.move.owners', { names: new Intl.ListFormat(locale).format(owners) })}
        </p>
      )}
      <Refusal text={submitted && missing ? t(missing) : isRefused ? null : refusal} />
      <DialogActions>
        <Button look="quiet" onClick={onClose}>
          {t('common.cancel')}
        </Button>
        <CloudButton type="submit" look="filled">
          {t('files.move.action')}
        </CloudButton>
      </DialogActions>
    </DialogForm>
  );
}

/**
 * Gives the text key of the first gap in the order name, selection, folder, or null when nothing
 * lacks. A name of spaces alone counts as missing, in line with the trimming before the command is
 * sent.
 */
function missingChoice({ name, folder, entries, templates, automations }: MoveChoice) {
  if (name.trim() === '') return 'projects.settings.nameMissing';
  if (entries.length + templates.length + automations.length === 0) return 'files.move.nothingChosen';
  return folder ? null : 'files.folderMissing';
}

/** What the chosen folder holds already; null until that is known of the present choice. */
function useDestination(projectId: string, { folder, entries }: MoveChoice) {
  const { t } = useTexts();
  const { desktop } = useRuntime();
  const [checked, setChecked] = useState<FolderOutcome<ProjectMoveDestination> | null>(null);
  // stillOffered builds a new entries array on each render, so the array itself as a dependency
  // would start the check again every time. Equal names give an equal string, and the effect reads
  // the names back from it.
  const names = JSON.stringify(entries);
  useEffect(() => {
    // Drops the answer about the earlier choice, so that no note stands under the folder until the
    // new answer is there.
    setChecked(null);
    if (!folder) return undefined;
    // Answers may arrive out of order. The cleanup turns this flag off for the older request, and
    // its late outcome is then ignored.
    let isCurrent = true;
    const request = {
      projectId,
      workspaceHandleId: folder.workspaceHandleId,
      entries: JSON.parse(names) as string[],
    };
    void settleFolderCall(t, desktop.product['projects.moveDestination'](request)).then((outcome) => {
      if (isCurrent) setChecked(outcome);
    });
    return () => void (isCurrent = false);
  }, [desktop, t, projectId, folder, names]);
  return checked;
}

function DestinationNote({ destination }: { readonly destination: FolderOutcome<ProjectMoveDestination> }) {
  const { t } = useTexts();
  if (!destination.ok) return <Refusal text={destination.refusal} />;
  const { existingItems, clashes, clashCount } = destination.value;
  if (clashCount > 0) {
    // With a clashCount of 7, at most five names are shown and an ellipsis follows; with 5 there
    // is no ellipsis. The count in the text remains the full number.
    const names = [...clashes.slice(0, MAX_NAMED_CLASHES), ...(clashCount > MAX_NAMED_CLASHES ? ['…'] : [])];
    return <Refusal text={t('files.move.clashes', { count: clashCount, names: names.join(', ') })} />;
  }
  // The status role lets a screen reader announce the note without moving the focus away from the
  // form.
  return (
    <p role="status" className={css.note}>
      {existingItems === 0 ? t('files.move.emptyFolder') : t('files.move.existing', { count: existingItems })}
    </p>
  );
}

interface ChoicesProps {
  readonly label: string;
  readonly items: readonly {
    /**
     * Must be unique within its group, as it is both the React key and the value stored in
     * `chosen`.
     */
    readonly key: string;
    readonly label: string;
    readonly note?: string;
    readonly icon: LucideIcon;
  }[];
  readonly chosen: readonly string[];
  readonly onChange: (chosen: readonly string[]) => void;
}

/**
 * Keeps no state of its own: a tick appends the key, and clearing it filters the key out. From a,
 * b, ticking c reports a, b, c, and clearing a reports b.
 */
function Choices({ label, items, chosen, onChange }: ChoicesProps) {
  // The form shows several of these groups at once, so each needs its own id to tie it to its
  // label.
  const id = useId();
  // A kind with nothing to offer vanishes together with its label.
  if (items.length === 0) return null;
  return (
    <div role="group" aria-labelledby={id} className={css.group}>
      <span id={id} className={css.label}>
        {label}
      </span>
      <ul className={css.choices}>
        {items.map(({ key, label: text, note, icon: Icon }) => (
          <li key={key}>
            <CheckBox
              checked={chosen.includes(key)}
              onChange={(event) =>
                onChange(
                  event.currentTarget.checked ? [...chosen, key] : chosen.filter((other) => other !== key),
                )
              }
            >
              <Icon size={16} strokeWidth={1.75} aria-hidden="true" />
              {text} {note && <small>{note}</small>}
            </CheckBox>
          </li>
        ))}
      </ul>
    </div>
  );
}
