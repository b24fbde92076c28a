/*
 * Shows the folder of the current project and lets the member walk through it or search it. The
 * path held in ProjectFiles drives everything: it selects the listing that is read, the trail
 * beside the title and the row that gets the focus. Trail, Listing and Matches never change the
 * path themselves but call onEnter, which sets the path, notes the wanted row and ends a search. A
 * typed query swaps the listing for matches, and a folder that is not available takes the place of
 * both.
 */
import { ChevronRight, Cloud, Folder, FolderOpen, Search } from 'lucide-react';
import { Fragment, useEffect, useRef, useState, type KeyboardEvent } from 'react';
import type { ProjectFilesView } from '../../../main/contracts/product-api/projects/files.ts';
import { MAX_PROJECT_FILE_QUERY } from '../../../main/contracts/product-api/projects/values.ts';
import type { ProjectView } from '../../../main/contracts/product-api/projects/views.ts';
import { useCurrentProject } from '../../app/current-project.ts';
import { OfflineNotice } from '../../app/offline.tsx';
import { useReading } from '../../data/context.tsx';
import { useDelayed } from '../../data/delayed.ts';
import { useFreshness } from '../../data/freshness.ts';
import { useKeptState } from '../../data/kept.tsx';
import { useNow } from '../../data/now.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Button, IconButton } from '../../parts/button.tsx';
import { SearchField } from '../../parts/field.tsx';
import { focusSoon } from '../../parts/focus.ts';
import { ViewFrame } from '../../parts/frame.tsx';
import { Empty, Failure, SkeletonRows } from '../../parts/states.tsx';
import { momentText } from '../../rules/days.ts';
import { LinkFolderButton } from '../folders/link-button.tsx';
import { NewChatButton } from '../projects/new-chat-button.tsx';
import { ProjectPlace } from '../projects/place.tsx';
import { UnreadProject } from '../projects/unread.tsx';
import { useFileActions, type FileActions, type FilePath } from './actions.ts';
import css from './files.module.css';
import { FolderNotHere } from './not-here.tsx';
import { originText } from './origin.ts';
import { FileTable } from './table.tsx';

const SEARCH_DELAY_MS = 200;
/** Agents and other programs change the folder without telling the window. */
const RELOAD_INTERVAL_MS = 10_000;

/** The current project's folder on this computer, one level at a time. */
export default function Files() {
  const { t } = useTexts();
  const { project } = useCurrentProject();
  // The key remounts the view when the project changes, so typed text and a pending focus request
  // don't carry over to another project.
  if (project) return <ProjectFiles key={project.id} project={project} />;
  return (
    <ViewFrame title={t('files.title')} strip={<OfflineNotice />}>
      <UnreadProject rows={6} />
    </ViewFrame>
  );
}

function ProjectFiles({ project }: { readonly project: ProjectView }) {
  const { t } = useTexts();
  const projectId = project.id;
  const actions = useFileActions(projectId);
  // The project id is part of the key, so one project's path is not used in the folder of another.
  const [path, setPath] = useKeptState<FilePath>(`files:${projectId}`, () => []);
  const [typed, setTyped] = useState('');
  const delayed = useDelayed(typed.trim(), SEARCH_DELAY_MS);
  // Clearing the field ends the search at once. With the delayed text alone, the old matches would
  // stay until the delay had passed.
  const query = typed.trim() === '' ? '' : delayed;
  const { value: listing, fault, reload } = useReading('projects.files', { projectId, path });
  useFreshness(reload, RELOAD_INTERVAL_MS);
  const view = useRef<HTMLDivElement>(null);
  /** The row that gets the focus once the next folder is listed. */
  const [wanted, setWanted] = useState<{ readonly name: string | undefined } | null>(null);
  useEffect(() => {
    // Waits until there is a listing or a fault. The request is then cleared, so that the periodic
    // reloads do not pull the focus back to this row.
    if (!wanted || (!listing && !fault)) return;
    setWanted(null);
    const rows = Array.from(view.current?.querySelectorAll<HTMLElement>('[data-row]') ?? []);
    // On the way down the wanted name is undefined and matches no row, so the first row is taken.
    // The same happens when the named row is no longer listed. An empty folder or a fault has no
    // rows, and the focus goes to the view itself, which tabIndex -1 makes focusable.
    const row = rows.find(({ dataset }) => dataset['row'] === wanted.name) ?? rows[0];
    focusSoon(() => row ?? view.current);
    row?.scrollIntoView({ block: 'nearest' });
  }, [wanted, listing, fault]);

  // The trail, the rows, the back button and the Backspace key all change folders through here.
  // From ['Docs', '2024'] up to ['Docs'], path[1] gives '2024', the row to focus. From ['Docs']
  // down to ['Docs', '2024'], path[2] is undefined.
  const enter = (folder: FilePath) => {
    // On the way up, the folder that was left.
    setWanted({ name: path[folder.length] });
    setPath(folder);
    // Without this a folder opened from the search results would stay hidden behind the matches.
    setTyped('');
  };
  const goUp = (event: KeyboardEvent) => {
    // Does nothing at the top level, where there is no parent, or during a search, where the rows
    // don't belong to the current path.
    if (event.key === 'Backspace' && path.length > 0 && query === '') enter(path.slice(0, -1));
  };
  // Only a listing that says the folder is unavailable counts against it. While nothing is read
  // yet, the search field and the new chat button stay in place.
  const isHere = listing?.available !== false;
  // The order of the cases matters. An unavailable folder comes before a search, and a search
  // comes before the listing, so it also works where the current level could not be read. A fault
  // shows only while there is no listing. In a subfolder it offers the way up, because the folder
  // may be gone, and at the top, where there is no way up, it offers another try. After a missing
  // folder is found, a view deeper down returns to the top, while one already there just reloads.
  return (
    <ViewFrame
      title={t('files.title')}
      beside={<Trail project={project} path={path} onEnter={enter} />}
      actions={
        isHere && (
          <>
            <SearchField
              label={t('files.search')}
              value={typed}
              maxLength={MAX_PROJECT_FILE_QUERY}
              onChange={setTyped}
            />
            <NewChatButton project={project} />
          </>
        )
      }
      strip={<OfflineNotice />}
    >
      <div ref={view} tabIndex={-1} className={css.view} onKeyDown={goUp}>
        {listing && !listing.available ? (
          <FolderNotHere
            project={project}
            listing={listing}
            onChanged={path.length > 0 ? () => enter([]) : reload}
          />
        ) : query !== '' ? (
          <Matches projectId={projectId} query={query} actions={actions} onEnter={enter} />
        ) : listing ? (
          <Listing project={project} listing={listing} actions={actions} onEnter={enter} />
        ) : fault && path.length > 0 ? (
          <Empty
            small
            title={t('files.failed')}
            text={t(
              `files.refusals.${fault === 'not_found' ? 'gone' : fault === 'forbidden' ? 'outside' : 'unreadable'}`,
            )}
            action={<Button onClick={() => enter(path.slice(0, -1))}>{t('common.back')}</Button>}
          />
        ) : fault ? (
          <Failure title={t('files.failed')} text={t('files.refusals.unreadable')} onRetry={reload} />
        ) : (
          <SkeletonRows count={8} />
        )}
      </div>
    </ViewFrame>
  );
}

/**
 * What both lists of files need, so that a row acts the same in a folder and among search results.
 */
interface Browsing {
  readonly actions: FileActions;
  readonly onEnter: (folder: FilePath) => void;
}

function Trail(
  props: { readonly project: ProjectView; readonly path: FilePath } & Pick<Browsing, 'onEnter'>,
) {
  const { project, path, onEnter } = props;
  const { t } = useTexts();
  const crumb = (name: string, depth: number) => (depth === 0 ? <ProjectPlace project={project} /> : name);
  // The project's name stands at depth 0, so a crumb's depth is also the length of the path it
  // leads to. For ['Docs', '2024'], 'Docs' has depth 1 and enters path.slice(0, 1), which is
  // ['Docs']. The last crumb, at depth 2, is where the member is and therefore no button.
  return (
    <nav aria-label={t('files.trail')} className={css.trail}>
      {[project.name, ...path].map((name, depth) => (
        <Fragment key={depth}>
          {depth > 0 && <ChevronRight size={14} strokeWidth={1.75} aria-hidden="true" />}
          {depth === path.length ? (
            <span aria-current="location" title={name}>
              {crumb(name, depth)}
            </span>
          ) : (
            <button type="button" title={name} onClick={() => onEnter(path.slice(0, depth))}>
              {crumb(name, depth)}
            </button>
          )}
        </Fragment>
      ))}
    </nav>
  );
}

function Listing(props: { readonly project: ProjectView; readonly listing: ProjectFilesView } & Browsing) {
  const { project, listing, actions, onEnter } = props;
  // A project without a workspace ends up with a null sharedId and gets no offer to link a folder.
  const { label = '', sharedId = null } = project.workspace ?? {};
  const texts = useTexts();
  const { t } = texts;
  const now = useNow();
  // The path is taken from the listing itself, so that the row paths built below belong to the
  // entries they are joined with.
  const { path, entries, copy, truncated } = listing;
  const Icon = copy ? Cloud : Folder;
  // Entries carry only a name, so each gets its full path here: 'plan.pdf' in ['Docs'] becomes
  // ['Docs', 'plan.pdf']. The link button appears only for a copy of a shared folder. Closing its
  // dialog leads back to the top, as the project may then work in another folder. The truncation
  // note counts the entries that did arrive.
  return (
    <>
      <div className={css.origin}>
        <Icon size={16} strokeWidth={1.75} aria-hidden="true" />
        <p>
          {originText(t, listing)}{' '}
          {copy?.checkedAt && (
            <small>{t('files.checked', { time: momentText(new Date(copy.checkedAt), now, texts) })}</small>
          )}
        </p>
        {copy && sharedId !== null && (
          <LinkFolderButton isCopied folder={{ label, sharedId }} onChanged={() => onEnter([])} />
        )}
        <IconButton
          small
          icon={FolderOpen}
          label={t('files.openFolder')}
          onClick={() => actions.reveal(path)}
        />
      </div>
      {entries.length === 0 ? (
        <Empty title={t('files.empty')} text={t('files.emptyText')} />
      ) : (
        <FileTable
          rows={entries.map((entry) => ({ ...entry, path: [...path, entry.name] }))}
          actions={actions}
          onEnter={onEnter}
        />
      )}
      {truncated && <p className={css.foot}>{t('files.truncated', { count: entries.length })}</p>}
      {entries.some(({ cloudOnly }) => cloudOnly) && (
        <p className={css.foot}>
          <Cloud size={14} strokeWidth={1.75} aria-hidden="true" />
          {t('files.cloudOnly')}
        </p>
      )}
    </>
  );
}

function Matches({
  projectId,
  query,
  ...browsing
}: { readonly projectId: string; readonly query: string } & Browsing) {
  const { t } = useTexts();
  const { value, fault, reload } = useReading('projects.searchFiles', { projectId, query });
  // Matches that were already read stay on screen through a later fault. The failure appears only
  // when there is nothing to show.
  if (!value)
    return fault ? <Failure title={t('files.searchFailed')} onRetry={reload} /> : <SkeletonRows count={4} />;
  const { matches, truncated } = value;
  // Matches bring their own full paths and go to the table as they are. withPlace adds the parent
  // folders, since equal names can come from different places.
  return (
    <>
      {matches.length === 0 ? (
        <Empty small icon={Search} title={t('files.noMatches', { query })} />
      ) : (
        <FileTable rows={matches} withPlace {...browsing} />
      )}
      {truncated && <p className={css.foot}>{t('files.searchTruncated')}</p>}
    </>
  );
}
