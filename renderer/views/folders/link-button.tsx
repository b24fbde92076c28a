import { useState } from 'react';
import { useTexts } from '../../i18n/context.tsx';
import { focusView } from '../../parts/focus.ts';
import { CloudButton } from '../tasks/cloud-button.tsx';
import { LinkFolderDialog, type SharedFolder } from './link-dialog.tsx';

interface LinkFolderButtonProps {
  readonly folder: SharedFolder;
  /** Beside Ostrel's own copy, linking is an offer and not the way on. */
  readonly isCopied?: boolean;
  readonly onChanged: () => void;
}

export function LinkFolderButton({ folder, isCopied = false, onChanged }: LinkFolderButtonProps) {
  const { t } = useTexts();
  const [isOpen, setOpen] = useState(false);
  const close = () => {
    setOpen(false);
    // The search links a folder by itself when this computer already knew it.
    onChanged();
  };
  return (
    <>
      <CloudButton look={isCopied ? 'quiet' : 'filled'} small={isCopied} onClick={() => setOpen(true)}>
        {t(isCopied ? 'folders.useSynced' : 'folders.link')}
      </CloudButton>
      {isOpen && (
        <LinkFolderDialog folder={folder} isCopied={isCopied} onLinked={focusView} onClose={close} />
      )}
    </>
  );
}
