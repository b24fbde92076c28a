/*
 * Lets the member pick a folder of this computer through the system's dialog and shows the choice.
 * The hook runs the dialog and keeps whether it is open and whether the last attempt failed. The
 * field draws the folder, the button and the refusal. The chosen folder itself is held by the
 * caller, which gets it through onChoose and passes it back in.
 */
import { Folder } from 'lucide-react';
import { useId, useState, type ReactNode } from 'react';
import type { NativeWorkspaceSelection } from '../../../main/contracts/ipc/workspace-selection.ts';
import { useRuntime } from '../../data/context.tsx';
import { useLatest } from '../../data/latest.ts';
import { settlePlain } from '../../data/outcome.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { Refusal } from '../../parts/dialog.tsx';
import css from './forms.module.css';

/** Opens the system's folder dialog. */
export function useFolderPicker(onChoose: (folder: NativeWorkspaceSelection) => void) {
  const { desktop } = useRuntime();
  const { t } = useTexts();
  const [picking, setPicking] = useState(false);
  const [failed, setFailed] = useState(false);
  // The system dialog can stay open across renders, so the callback is looked up after the answer
  // and not when picking began.
  const latest = useLatest(onChoose);
  const pick = async () => {
    setPicking(true);
    const outcome = await settlePlain(desktop.files.selectWorkspace());
    setPicking(false);
    // Set on each attempt, so a success clears the refusal of an earlier failure.
    setFailed(!outcome.ok);
    // An answer may be ok and still carry no folder. Then nothing is reported and the earlier
    // choice stands.
    if (outcome.ok && outcome.value) latest.current(outcome.value);
  };
  return { picking, pick: () => void pick(), refusal: failed ? t('files.refusals.unusable') : null };
}

interface FolderFieldProps {
  readonly folder: NativeWorkspaceSelection | null;
  readonly onChoose: (folder: NativeWorkspaceSelection) => void;
  /** What there is to say about the chosen folder. */
  readonly children?: ReactNode;
}

/** The folder of this computer that becomes a new project's. */
export function FolderField({ folder, onChoose, children }: FolderFieldProps) {
  const { t } = useTexts();
  const label = useId();
  const { picking, pick, refusal } = useFolderPicker(onChoose);
  // The standard note gives way as soon as the caller passes children; null or undefined brings it
  // back.
  return (
    <div role="group" aria-labelledby={label} className={css.group}>
      <span id={label} className={css.label}>
        {t('files.folder')}
      </span>
      <div className={css.folder}>
        {folder && (
          <p title={folder.displayName}>
            <Folder size={16} strokeWidth={1.75} aria-hidden="true" />
            <span>{folder.displayName}</span>
          </p>
        )}
        <Button working={picking} onClick={pick}>
          {t(folder ? 'files.chooseOther' : 'files.choose')}
        </Button>
      </div>
      <Refusal text={refusal} />
      {children ?? <p className={css.note}>{t('files.create.folderNote')}</p>}
    </div>
  );
}
