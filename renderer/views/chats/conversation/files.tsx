/*
 * Draws the rows of chips that go with a message: its stored attachments, the names of files still
 * being sent, and the web sources of an answer. Each row vanishes for an empty list, so callers
 * need no check. Stored attachments open a preview through their handle, sources are links, and
 * files on their way are bare names.
 */
import { FileText, Globe } from 'lucide-react';
import type { HarnessAttachmentPart, HarnessWebSource } from '../../../../main/contracts/harness/messages.ts';
import { useTexts } from '../../../i18n/context.tsx';
import { Link } from '../../../parts/markdown/links.tsx';
import { fileSizeText } from '../../../rules/files.ts';
import { useOpenPreview } from '../../previews/open.tsx';
import { Thumbnail } from '../thumbnail.tsx';
import css from './conversation.module.css';

/**
 * Decides both the order of the chips and whether a thumbnail or a plain icon is drawn.
 */
const isImage = ({ mimeType }: HarnessAttachmentPart) => mimeType.startsWith('image/');

/** Pictures first, then the other files. */
export function FileChips({ files }: { readonly files: readonly HarnessAttachmentPart[] }) {
  const { t, region } = useTexts();
  const preview = useOpenPreview();
  if (files.length === 0) return null;
  // The sort is stable and works on a copy, so the message's own list stays as it is: a.pdf,
  // b.png, c.txt, d.png become b.png, d.png, a.pdf, c.txt.
  return (
    <ul className={css.chips} aria-label={t('chats.files')}>
      {files
        .toSorted((a, b) => Number(isImage(b)) - Number(isImage(a)))
        .map((file) => {
          // A size of 0 is left out rather than shown.
          return (
            <li key={file.id}>
              <button
                type="button"
                className={css.chip}
                onClick={() =>
                  preview({ kind: 'attachment', handle: file.attachmentHandleId, name: file.displayName })
                }
              >
                {isImage(file) ? (
                  <Thumbnail handle={file.attachmentHandleId} />
                ) : (
                  <FileText size={14} strokeWidth={1.75} aria-hidden="true" />
                )}
                <span title={file.displayName}>{file.displayName}</span>
                {file.byteSize > 0 && <small>{fileSizeText(file.byteSize, region)}</small>}
              </button>
            </li>
          );
        })}
    </ul>
  );
}

/** The same place for the files of a message that is still on its way. */
export function NamedFiles({ names }: { readonly names: readonly string[] }) {
  const { t } = useTexts();
  if (names.length === 0) return null;
  // Keyed by position, since two files may bear the same name.
  return (
    <ul className={css.chips} aria-label={t('chats.files')}>
      {names.map((name, index) => (
        <li key={index} className={css.chip}>
          <FileText size={14} strokeWidth={1.75} aria-hidden="true" />
          <span title={name}>{name}</span>
        </li>
      ))}
    </ul>
  );
}

export function Sources({ sources }: { readonly sources: readonly HarnessWebSource[] }) {
  const { t } = useTexts();
  // The map keeps the place of a URL's first mention but the source of its last: A without a
  // title, B, then A titled "News" give A "News", then B.
  const distinct = [...new Map(sources.map((source) => [source.url, source])).values()];
  if (distinct.length === 0) return null;
  // Each URL must be absolute, because `new URL` throws on one that it cannot parse.
  return (
    <ul className={css.chips} aria-label={t('chats.sources')}>
      {distinct.map(({ url, title }) => (
        <li key={url} className={css.source}>
          <Link href={url}>
            <Globe size={14} strokeWidth={1.75} aria-hidden="true" />
            {title && <span>{title}</span>}
            <small>{new URL(url).hostname}</small>
          </Link>
        </li>
      ))}
    </ul>
  );
}
