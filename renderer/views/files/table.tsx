/*
 * Draws files and folders as a table, for one folder's listing as well as for search results.
 * FileTable handles the arrow keys for the whole body, and Row decides what a click does: a folder
 * is entered through onEnter, a file is opened through the actions. The data-row attribute on a
 * row's main button ties this together, as the arrow keys here and the focus handling of the
 * surrounding view both look for it.
 */
import {
  Cloud,
  Copy,
  ExternalLink,
  File,
  FileSpreadsheet,
  FileText,
  Folder,
  FolderOpen,
  Image,
  Presentation,
  type LucideIcon,
} from 'lucide-react';
import type { KeyboardEvent } from 'react';
import type { ProjectFileEntry } from '../../../main/contracts/product-api/projects/files.ts';
import { useNow } from '../../data/now.ts';
import { useTexts } from '../../i18n/context.tsx';
import { classes } from '../../parts/classes.ts';
import { MenuItem } from '../../parts/menu.tsx';
import { MoreMenu } from '../../parts/more-menu.tsx';
import shared from '../../parts/row.module.css';
import { Spinner } from '../../parts/spinner.tsx';
import { dayText, localDay, momentText } from '../../rules/days.ts';
import { fileSizeText } from '../../rules/files.ts';
import { moveWithArrows } from '../home/row-keys.ts';
import type { FileActions, FilePath } from './actions.ts';
import css from './files.module.css';

/**
 * Tried from top to bottom against the end of the name, in upper or lower case, so 'Plan.XLSX'
 * gets the spreadsheet icon. A name that fits no entry, such as 'backup.zip', gets the plain file
 * icon.
 */
const ICONS: readonly (readonly [RegExp, LucideIcon])[] = [
  [/\.(?:xlsx?|xlsm|ods|csv|tsv)$/i, FileSpreadsheet],
  [/\.(?:pptx?|odp|key)$/i, Presentation],
  [/\.(?:png|jpe?g|gif|webp|svg|heic|avif)$/i, Image],
  [/\.(?:docx?|odt|rtf|pdf|md|txt)$/i, FileText],
];

/**
 * The path replaces the name, which is its last part. Search results need the whole path because
 * they come from different folders.
 */
type FileRow = Omit<ProjectFileEntry, 'name'> & { readonly path: FilePath };

interface FileTableProps {
  readonly rows: readonly FileRow[];
  /** For search results, which lie in different folders. */
  readonly withPlace?: boolean;
  readonly actions: FileActions;
  readonly onEnter: (folder: FilePath) => void;
}

export function FileTable({ rows, withPlace = false, actions, onEnter }: FileTableProps) {
  const { t } = useTexts();
  const moveFocus = (event: KeyboardEvent<HTMLElement>) => {
    // On the button of a menu the arrow keys open it.
    if ((event.target as HTMLElement).matches('[data-row]')) moveWithArrows(event);
  };
  // Rows are keyed by the joined path and not by name, because search results can hold the same
  // name twice.
  return (
    <table className={css.table}>
      <thead>
        <tr>
          <th scope="col">{t('files.name')}</th>
          <th scope="col" className={css.changed}>
            {t('files.changed')}
          </th>
          <th scope="col" className={css.size}>
            {t('files.size')}
          </th>
          <th scope="col" className={css.end}>
            <span className="visually-hidden">{t('common.more')}</span>
          </th>
        </tr>
      </thead>
      <tbody onKeyDown={moveFocus}>
        {rows.map((row) => (
          <Row key={row.path.join('/')} row={row} withPlace={withPlace} actions={actions} onEnter={onEnter} />
        ))}
      </tbody>
    </table>
  );
}

function Row({ row, withPlace, actions, onEnter }: Omit<FileTableProps, 'rows'> & { readonly row: FileRow }) {
  const { t, region } = useTexts();
  const { path, kind, size, modifiedAt, cloudOnly } = row;
  // The fallback only satisfies the type for an empty path; a listed entry's path ends in its
  // name.
  const name = path.at(-1) ?? '';
  const isFolder = kind === 'folder';
  const isPending = actions.isPending(path);
  // The kind is checked first, so a folder called 'old.pdf' still looks like a folder.
  const Icon = isFolder ? Folder : (ICONS.find(([ending]) => ending.test(name))?.[1] ?? File);
  const open = () => (isFolder ? onEnter(path) : actions.open(path));
  // While an operation on this path is pending, the button shows a spinner and ignores clicks, but
  // it is not disabled and so can keep the focus. The place is the path without its last part:
  // ['Docs', '2024', 'plan.pdf'] shows 'Docs › 2024', and a match at the top shows none. Size is
  // compared with null, so that an empty file still shows its 0. Folders have no reveal item;
  // opening them outside is offered instead.
  return (
    <tr aria-busy={isPending}>
      <td>
        <button
          type="button"
          data-row={name}
          aria-current={actions.isOpen(path) || undefined}
          className={classes(shared.opener, css.name)}
          onClick={() => isPending || open()}
        >
          {isPending ? (
            <Spinner />
          ) : (
            <Icon
              size={18}
              strokeWidth={1.75}
              aria-hidden="true"
              className={classes(isFolder && css.folder)}
            />
          )}
          <span title={name}>{name}</span>
          {withPlace && path.length > 1 && <small>{path.slice(0, -1).join(' › ')}</small>}
        </button>
      </td>
      <td className={css.changed}>{modifiedAt && <Changed moment={new Date(modifiedAt)} />}</td>
      <td className={css.size}>{size !== null && fileSizeText(size, region)}</td>
      <td className={css.end}>
        <div>
          {cloudOnly && <Cloud size={14} strokeWidth={1.75} role="img" aria-label={t('files.cloudOnly')} />}
          <MoreMenu portal label={t('projects.menu', { name })} className={css.menu}>
            <MenuItem icon={ExternalLink} onSelect={() => actions.openOutside(path)}>
              {t('files.openOutside')}
            </MenuItem>
            {!isFolder && (
              <MenuItem icon={FolderOpen} onSelect={() => actions.reveal(path)}>
                {t('files.reveal')}
              </MenuItem>
            )}
            <MenuItem icon={Copy} onSelect={() => actions.copyPath(path)}>
              {t('files.copyPath')}
            </MenuItem>
          </MoreMenu>
        </div>
      </td>
    </tr>
  );
}

function Changed({ moment }: { readonly moment: Date }) {
  const texts = useTexts();
  const now = useNow();
  const day = localDay(moment);
  // Compares calendar days in local time, not hours passed. A file changed at 23:50 and looked at
  // 00:10 already gets the day text, although only twenty minutes lie between.
  return day === localDay(now) ? momentText(moment, now, texts) : dayText(day, now, texts);
}
