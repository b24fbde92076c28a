/*
 * Turns an attachment's name into a safe one, writes the bytes under the first free variant of it,
 * and shows such a file later. `saveDownload` returns a path that `reveal` of the same object
 * accepts, as it lies directly in the folder.
 */
import { mkdir } from 'node:fs/promises';
import path from 'node:path';
import { cutWhole, truncateUtf8, utf8Size } from '../contracts/values/text.ts';
import { isDeviceName, MAX_NAME_BYTES, withoutUnsafeCharacters } from './file-names.ts';
import { ignoreTaken, ORDINARY_FILE_MODE, writeNewFile } from './new-file.ts';

const MAX_NAME_CHARS = 180;
const MAX_ATTEMPTS = 1000;

/** Saves attachments in the member's downloads folder, never over another file, and shows them there. */
export function downloadsFolderFiles(folder: string, showInFolder: (file: string) => Promise<void>) {
  return {
    async saveDownload({ name, bytes }: { readonly name: string; readonly bytes: Uint8Array }) {
      await mkdir(folder, { recursive: true });
      const { name: stem, ext } = path.parse(safeAttachmentName(name));
      for (let attempt = 1; attempt <= MAX_ATTEMPTS; attempt += 1) {
        // `a.txt` is followed by `a (2).txt`, not `a (1).txt`.
        const file = path.join(folder, attempt === 1 ? stem + ext : `${stem} (${attempt})${ext}`);
        try {
          await writeNewFile(file, bytes, undefined, ORDINARY_FILE_MODE);
          return file;
        } catch (error) {
          ignoreTaken(error);
        }
      }
      throw new Error('Could not find a free file name in Downloads.');
    },
    async reveal(file: string): Promise<void> {
      // Resolved before the check, so that `..` cannot make a place outside look like a child.
      const place = path.resolve(file);
      if (path.dirname(place) !== path.resolve(folder)) {
        throw new Error('Only downloaded attachments can be shown.');
      }
      await showInFolder(place);
    },
  };
}

/** A long name loses the end of its stem and keeps its type. */
function safeAttachmentName(name: string): string {
  // The lookbehind lets a match start only at the head of a run, or a long inner run would be
  // tried again from each of its characters.
  const trim = (text: string) => text.replace(/^[.\s]+|(?<![.\s])[.\s]+$/g, '');
  const clean = trim(withoutUnsafeCharacters(name.split(/[\\/]/).at(-1) ?? ''));
  const [ending = ''] = /\.[^. ]{1,16}$/u.exec(clean) ?? [];
  const stem = cutWhole(clean.slice(0, clean.length - ending.length), MAX_NAME_CHARS - ending.length);
  // The cut can leave a dot or space at the end of the stem, hence the second trim.
  const safe = trim(truncateUtf8(stem, MAX_NAME_BYTES - utf8Size(ending))) + ending;
  return isDeviceName(safe) ? `_${safe}` : safe || 'attachment';
}
