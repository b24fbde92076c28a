/*
 * Searches this computer for a project's shared folder and links the one that is found. A search
 * without a folder picker starts on opening; after that the member can search again, choose a
 * folder by hand or link the result. All commands go through one useFolderCommand, whose working
 * and refusal values decide which button is busy and which text shows. The found entry turns the
 * main button from choosing into linking.
 */
import { useEffect, useEffectEvent, useState } from 'react';
import type { SharedWorkspaceEntry } from '../../../main/contracts/workspaces/shared-workspace-results.ts';
import { useIsShown } from '../../data/shown.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { Dialog, DialogActions, DialogText, Refusal } from '../../parts/dialog.tsx';
import { useToast } from '../../parts/toasts.tsx';
import { CloudButton } from '../tasks/cloud-button.tsx';
import { useFolderCommand } from './use-folder-command.ts';

/**
 * The sharedId identifies the folder. The label is for display and goes along with a search.
 */
export interface SharedFolder {
  readonly label: string;
  readonly sharedId: string;
}

interface LinkFolderDialogProps {
  readonly folder: SharedFolder;
  /** The project works in Ostrel's own copy so far. */
  readonly isCopied: boolean;
  readonly onLinked: () => void;
  readonly onClose: () => void;
}

/** Looks for a project's shared folder on this computer, and links it. */
export function LinkFolderDialog({ folder, isCopied, onLinked, onClose }: LinkFolderDialogProps) {
  const { t } = useTexts();
  const toast = useToast();
  const { send, working, refusal } = useFolderCommand();
  const [found, setFound] = useState<SharedWorkspaceEntry>();
  const [hasChosen, setHasChosen] = useState(false);
  const isShown = useIsShown();
  const { label: name, sharedId } = folder;

  const search = async (chooseFolder: boolean) => {
    // Control characters in the name become spaces, so a name with a line break in it is sent as a
    // single line.
    const result = await send({ kind: 'search', chooseFolder, folder: name.replace(/\p{Cc}/gu, ' ') });
    // Without a result the last found entry stays as it was.
    if (!result) return;
    // Matched by id alone, so a folder that was renamed on this computer is still found, and
    // another one with the same name is not taken for it.
    setFound(result.workspaces.find(({ id }) => id === sharedId));
    // Only decides the wording when nothing is found: not in the chosen folder, or not on this
    // computer.
    setHasChosen(chooseFolder);
  };
  const link = async ({ workspaceHandleId }: SharedWorkspaceEntry) => {
    // A folder that is linked already and still not usable has lost its marker, which "create" writes again.
    const command = workspaceHandleId
      ? ({ kind: 'create', workspaceId: workspaceHandleId } as const)
      : ({ kind: 'add', workspaceId: sharedId } as const);
    // After a failed link the entry is dropped, and the main button goes back to choosing a
    // folder.
    if (!(await send(command))) return setFound(undefined);
    toast({ tone: 'success', text: t('folders.linking.done', { name }) });
    // The toast above appears even if the member has left meanwhile. Closing and moving the focus
    // are only for a dialog that is still on screen.
    if (!isShown()) return;
    onClose();
    // Comes after onClose, so that the caller can move the focus once the dialog has been told to
    // go.
    onLinked();
  };
  const searchFirst = useEffectEvent(() => void search(false));
  useEffect(() => searchFirst(), []);

  // Only a search without the picker counts here. It keeps the "search again" button busy and the
  // main one off; choosing a folder or linking does the reverse.
  const isSearching = working?.kind === 'search' && !working.chooseFolder;
  // A running search hides the earlier result. The text below is left out altogether while a
  // refusal is shown.
  const outcome = isSearching
    ? t('folders.linking.searching')
    : found
      ? t('folders.linking.found', { folder: found.label })
      : t(hasChosen ? 'folders.linking.notInChosen' : 'folders.linking.notFound');
  return (
    <Dialog title={t('folders.linking.title', { name })} width={480} short persistent onClose={onClose}>
      <div role="status">
        {!refusal && <DialogText>{outcome}</DialogText>}
        {!refusal && found?.directory && <DialogText>{found.directory}</DialogText>}
      </div>
      {found && <DialogText>{t('folders.linking.stepsRun')}</DialogText>}
      {!found && !isSearching && !isCopied && <DialogText>{t('folders.linking.cloudCopy')}</DialogText>}
      <Refusal text={refusal} />
      <DialogActions>
        <Button look="quiet" onClick={onClose}>
          {t('common.cancel')}
        </Button>
        <CloudButton
          working={isSearching}
          off={working !== null && !isSearching}
          onClick={() => void search(false)}
        >
          {t('folders.searchAgain')}
        </CloudButton>
        <CloudButton
          look="filled"
          data-autofocus
          off={isSearching}
          working={working !== null && !isSearching}
          onClick={() => void (found ? link(found) : search(true))}
        >
          {t(found ? 'folders.linking.use' : 'folders.linking.choose')}
        </CloudButton>
      </DialogActions>
    </Dialog>
  );
}
