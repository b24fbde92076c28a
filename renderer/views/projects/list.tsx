/*
 * Shows the member's projects in their own order, with search, pinning, moving and a way to create
 * one. Projects and ordering preferences are read apart, joined into one ordered array, narrowed
 * by the typed name and then cut to the rows shown. Pinning and moving change no project: they
 * write a new preference, and the order follows from it on a later render. Rows know nothing of
 * the ordering; they get ready-made callbacks, or null where a move is not possible.
 */
import { ArrowDown, ArrowUp, Pin, PinOff, Plus } from 'lucide-react';
import { useState } from 'react';
import type { ProjectView } from '../../../main/contracts/product-api/projects/views.ts';
import { useProjects } from '../../app/current-project.ts';
import { OfflineNotice } from '../../app/offline.tsx';
import { usePreferences } from '../../app/preferences.ts';
import { useTexts } from '../../i18n/context.tsx';
import { classes } from '../../parts/classes.ts';
import { ViewFrame } from '../../parts/frame.tsx';
import { Attention, People } from '../../parts/marks.tsx';
import { matching } from '../../parts/matching.tsx';
import { MenuItem } from '../../parts/menu.tsx';
import { MoreMenu } from '../../parts/more-menu.tsx';
import { cutRows, useNameSearch } from '../../parts/name-search.tsx';
import { ProjectIcon } from '../../parts/project-icon.tsx';
import shared from '../../parts/row.module.css';
import { Empty, Failure, SkeletonRows } from '../../parts/states.tsx';
import { moveWithArrows } from '../home/row-keys.ts';
import { CloudButton } from '../tasks/cloud-button.tsx';
import { projectFaultText } from './commands.ts';
import css from './list.module.css';
import { NewProject } from './new-project.tsx';
import { moveProject, orderProjects, type Ordering } from './order.ts';

/**
 * Stands in until the preferences are there, so projects can be listed before the member's order
 * is known.
 */
const UNORDERED: Ordering = { pinnedProjects: [], projectOrder: [] };

export function ProjectList({ onOpen }: { readonly onOpen: (projectId: string) => void }) {
  const { t, region } = useTexts();
  const { value, fault, reload } = useProjects();
  const { preferences: ordering = UNORDERED, prefer } = usePreferences();
  const [creating, setCreating] = useState(false);
  // Falls back to an empty array so that the hooks below run on each render, loaded or not.
  // Whether anything was read is therefore asked of value further down, not of this array.
  const projects = orderProjects(value ?? [], ordering);
  const search = useNameSearch(projects.length, t('common.search'));
  // The move check below compares this with projects by identity, so moves are on offer only when
  // matching hands back the very array it was given. A copy with the same entries would switch
  // them all off.
  const found = matching(projects, ({ name }) => name, search.typed, region);
  const { shown, hiddenCount } = cutRows(found);
  // Toggles one id and sends the whole new list. With a and b pinned, pinning c gives a, b, c, and
  // choosing a again gives b, c. A new pin goes to the end.
  const pin = (id: string) => {
    const { pinnedProjects } = ordering;
    const pinned = pinnedProjects.includes(id)
      ? pinnedProjects.filter((other) => other !== id)
      : [...pinnedProjects, id];
    prefer({ key: 'pinnedProjects', value: pinned });
  };
  // The order of the cases in the body matters. Rows come first, then projects of which none match
  // the search, then an answer without projects, then a fault, and last the placeholder. A failed
  // reload thus does not hide projects that were read before.
  return (
    <ViewFrame
      title={t('projects.title')}
      actions={
        <>
          {search.field}
          <CloudButton small onClick={() => setCreating(true)}>
            <Plus size={14} strokeWidth={2} aria-hidden="true" />
            {t('files.create.title')}
          </CloudButton>
        </>
      }
      strip={<OfflineNotice />}
    >
      {shown.length > 0 ? (
        <ul
          className={css.list}
          onKeyDown={(event) => {
            // On the button of a menu the arrow keys open it.
            if ((event.target as HTMLElement).matches('[data-row]')) moveWithArrows(event);
          }}
        >
          {shown.map((project) => {
            // Runs while rendering, for both directions of each shown row. It moves nothing itself
            // but returns the function that would, or null, which turns the menu entry off.
            const move = (by: 1 | -1) => {
              // Among matches, the neighbour in the whole list does not show.
              if (found !== projects) return null;
              // Worked out from the full ordered list, not from the rows shown, so the last
              // visible row can still move down past the cut.
              const order = moveProject(projects, ordering, project.id, by);
              // A null order is passed on as null. Otherwise the order computed at render time is
              // saved when the entry is chosen.
              return order && (() => prefer({ key: 'projectOrder', value: order }));
            };
            return (
              <li key={project.id} data-project={project.id}>
                <ProjectRow
                  project={project}
                  pinned={ordering.pinnedProjects.includes(project.id)}
                  onOpen={() => onOpen(project.id)}
                  onPin={() => pin(project.id)}
                  onUp={move(-1)}
                  onDown={move(1)}
                />
              </li>
            );
          })}
          {hiddenCount > 0 && <li className={css.more}>{t('people.moreFound', { count: hiddenCount })}</li>}
        </ul>
      ) : projects.length > 0 ? (
        <Empty small title={t('tasks.nothingMatches')} />
      ) : value ? (
        <Empty title={t('projects.empty')} text={t('projects.emptyText')} />
      ) : fault ? (
        <Failure title={t('projects.listFailed')} text={projectFaultText(t, fault)} onRetry={reload} />
      ) : (
        <SkeletonRows count={6} />
      )}
      {creating && <NewProject onCreated={onOpen} onClose={() => setCreating(false)} />}
    </ViewFrame>
  );
}

interface ProjectRowProps {
  readonly project: ProjectView;
  readonly pinned: boolean;
  readonly onOpen: () => void;
  readonly onPin: () => void;
  /** Null where there is no way. */
  readonly onUp: (() => void) | null;
  /**
   * Null for the same reasons as onUp, and decided separately: a row may be able to go one way
   * only.
   */
  readonly onDown: (() => void) | null;
}

function ProjectRow({ project, pinned, onOpen, onPin, onUp, onDown }: ProjectRowProps) {
  const { t } = useTexts();
  const { name, brief, members, memberCount, counts } = project;
  // The data-row mark on the main button is what the list's key handler looks for; without it the
  // arrow keys would no longer move between rows. The menu entries for moving stay in place when
  // there is no way and are just switched off, and the attention mark is left out at a count of
  // zero.
  return (
    <div className={css.row}>
      <ProjectIcon project={project} />
      <button type="button" data-row className={classes(shared.opener, css.main)} onClick={onOpen}>
        <span title={name}>{name}</span>
        {brief && <small title={brief}>{brief}</small>}
      </button>
      {pinned && <Pin size={14} strokeWidth={1.75} role="img" aria-label={t('projects.pinned')} />}
      {counts.needsMe > 0 && (
        <Attention count={counts.needsMe} label={t('shell.waiting', { count: counts.needsMe })} />
      )}
      <span className={css.tasks}>{t('projects.openTasks', { count: counts.openTasks })}</span>
      <span className={css.people}>
        <People people={members} count={memberCount} />
      </span>
      <MoreMenu portal label={t('projects.menu', { name })} className={css.menu}>
        <MenuItem icon={pinned ? PinOff : Pin} onSelect={onPin}>
          {t(pinned ? 'projects.unpin' : 'projects.pin')}
        </MenuItem>
        <MenuItem icon={ArrowUp} off={!onUp} onSelect={() => onUp?.()}>
          {t('projects.moveUp')}
        </MenuItem>
        <MenuItem icon={ArrowDown} off={!onDown} onSelect={() => onDown?.()}>
          {t('projects.moveDown')}
        </MenuItem>
      </MoreMenu>
    </div>
  );
}
