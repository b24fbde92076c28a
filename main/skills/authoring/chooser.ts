/*
 * Lets the member pick one skill package through a dialog and decides from the disk whether it is
 * a zip archive or a folder. The dialog comes in from outside and supplies both the wording and
 * the picker. Its answer first passes the path check, which discovery also uses, and then a file
 * status check. Cancelling gives null, while an unusable choice throws.
 */
import { lstat } from 'node:fs/promises';
import path from 'node:path';
import type { OpenDialogOptions, OpenDialogResult } from '../../../platform/ports.ts';
import type { FileDialogTexts } from '../../contracts/desktop/file-dialog-texts.ts';
import { isCanonicalPath } from '../../support/link-free-path.ts';
import { BAD_SELECTION, fail } from './error.ts';

export interface SkillDialog {
  text(): FileDialogTexts;
  showOpenDialog(options: OpenDialogOptions): Promise<OpenDialogResult>;
}

export interface SkillSelection {
  readonly kind: 'zip' | 'directory';
  readonly absolutePath: string;
}

/** The one path of a dialog's answer, or undefined when it holds anything else. */
export function chosenPath({ filePaths: [first, ...more] }: OpenDialogResult): string | undefined {
  // No path, two paths or a path that is not canonical all give undefined, so the caller decides
  // which refusal to throw.
  return first !== undefined && more.length === 0 && isCanonicalPath(first) ? first : undefined;
}

export class NativeDesktopSkillPackageChooser {
  readonly #dialog: SkillDialog;

  constructor(dialog: SkillDialog) {
    this.#dialog = dialog;
  }

  /** Null when the member cancelled. */
  async chooseSkillPackage(signal?: AbortSignal): Promise<SkillSelection | null> {
    const text = this.#dialog.text();
    const answer = await this.#dialog.showOpenDialog({
      title: text.importSkillTitle,
      buttonLabel: text.importSkillButton,
      directoryLabel: text.skillFolder,
      properties: ['openFile', 'openDirectory', 'dontAddToRecent'],
      filters: [{ name: text.skillPackageFilter, extensions: ['zip'] }],
    });
    // The dialog is not given the signal, so an abort while it stood open shows up here.
    signal?.throwIfAborted();
    if (answer.canceled) return null;
    const absolutePath = chosenPath(answer) ?? fail('input_invalid', BAD_SELECTION);
    // lstat does not follow links, so a link counts as neither file nor folder and is refused, as
    // is a path whose status cannot be read.
    const status = await lstat(absolutePath).catch(() => null);
    signal?.throwIfAborted();
    if (status?.isDirectory()) return { kind: 'directory', absolutePath };
    const isZip = status?.isFile() && path.extname(absolutePath).toLowerCase() === '.zip';
    return isZip ? { kind: 'zip', absolutePath } : fail('input_invalid', BAD_SELECTION);
  }
}
