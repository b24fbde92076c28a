/*
 * Lists the members of the current project with their roles, and lets a manager who is online
 * change or remove them. The outer component chooses between the table, an empty state for a
 * project that is not shared, and a placeholder as long as there is no project; it also holds the
 * name search and passes the typed text down. In the table, the role menu and the remove button
 * both end in `change`, which either sends the command itself or opens the handover dialog. Rows
 * are drawn from `project` alone, so a new role shows only when a newer project comes in.
 */
import { Plus, X } from 'lucide-react';
import { useEffect, useState } from 'react';
import { PROJECT_ROLES, type ProjectRole } from '../../../main/contracts/product-api/projects/values.ts';
import type { ProjectMember, ProjectView } from '../../../main/contracts/product-api/projects/views.ts';
import { useAccount } from '../../app/account.tsx';
import { useCurrentProject } from '../../app/current-project.ts';
import { OfflineNotice } from '../../app/offline.tsx';
import { useIsOffline, useReading } from '../../data/context.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { IconButton } from '../../parts/button.tsx';
import { catchFocus } from '../../parts/focus.ts';
import { ViewFrame } from '../../parts/frame.tsx';
import { PersonMark } from '../../parts/marks.tsx';
import { Select } from '../../parts/menu.tsx';
import { useFoundPeople, useNameSearch } from '../../parts/name-search.tsx';
import { Empty } from '../../parts/states.tsx';
import { useToast } from '../../parts/toasts.tsx';
import { useProjectCommand } from '../projects/commands.ts';
import { ProjectPlace } from '../projects/place.tsx';
import { UnreadProject } from '../projects/unread.tsx';
import { CloudButton } from '../tasks/cloud-button.tsx';
import { AddPeople } from './add-people.tsx';
import css from './collaborators.module.css';
import { HandOver, type Leaving } from './handover.tsx';
import { handsOver } from './successors.ts';

/** Who works in the current project, and as what. */
export default function Collaborators() {
  const { t } = useTexts();
  const { project } = useCurrentProject();
  const [adding, setAdding] = useState(false);
  // As a constant it also narrows `project`: behind this check TypeScript knows that it is not
  // null.
  const isShared = project?.kind === 'shared';
  // Hooks must run on every render, so a project that is absent or not shared counts as 0 members
  // instead of skipping the call.
  const search = useNameSearch(isShared ? project.members.length : 0, t('people.search'));
  return (
    <ViewFrame
      title={t('people.title')}
      beside={project && <ProjectPlace project={project} />}
      actions={
        <>
          {search.field}
          {isShared && project.role === 'manager' && (
            <CloudButton small onClick={() => setAdding(true)}>
              <Plus size={14} strokeWidth={2} aria-hidden="true" />
              {t('people.add')}
            </CloudButton>
          )}
        </>
      }
      strip={<OfflineNotice />}
    >
      {isShared ? (
        <Members key={project.id} project={project} typed={search.typed} />
      ) : project ? (
        <Empty title={t('people.private')} text={t('people.privateText')} />
      ) : (
        <UnreadProject rows={6} />
      )}
      {adding && project && <AddPeople project={project} onClose={() => setAdding(false)} />}
    </ViewFrame>
  );
}

interface MembersProps {
  readonly project: ProjectView;
  /** Letters of the names to show. */
  readonly typed: string;
}

/**
 * Mounted with the project's id as its key, so a switch to another project drops the open handover
 * and the busy mark.
 */
function Members({ project, typed }: MembersProps) {
  const texts = useTexts();
  const { t } = texts;
  const { userId } = useAccount();
  const offline = useIsOffline();
  const toast = useToast();
  const run = useProjectCommand();
  // Id of the member whose command is under way, or null. It marks that row as busy, and turns off
  // the menus of the other rows and all remove buttons.
  const [changing, setChanging] = useState<string | null>(null);
  // Set while the handover dialog is open.
  const [leaving, setLeaving] = useState<Leaving | null>(null);
  const { id: projectId, revision: expectedRevision, members } = project;
  // Feeds only the folder column, whose cells stay empty until the reading has a value.
  const links = useReading('projects.workspaceLinks', { projectId });
  const hasFolder = typeof project.workspace?.sharedId === 'string';
  // Offline, a manager sees what everybody else sees: roles as plain text and no remove column.
  const editable = project.role === 'manager' && !offline;
  // `hiddenCount` tells of matches beyond the rows in `shown`; people without an entry in
  // `addresses` get no second line.
  const { shown, hiddenCount, addresses } = useFoundPeople(members, typed);
  // A row takes its button along.
  useEffect(catchFocus, [members.length, leaving]);

  // Takes null as the role for a removal. The new role alone decides the way: an editor who
  // becomes a manager is sent at once, while 'viewer' or null opens the dialog, even for somebody
  // who is a viewer already and is now removed.
  const change = async (member: ProjectMember, role: ProjectRole | null) => {
    // One command at a time for the whole table, and none when the chosen role is the present one.
    if (changing !== null || role === member.role) return;
    if (handsOver(role)) {
      // Nothing is sent yet: the dialog sends its own command, together with the recipients.
      setLeaving({ member, role });
      return;
    }
    setChanging(member.id);
    const command = { kind: 'set_member', projectId, expectedRevision, userId: member.id } as const;
    // No handover goes along, since every role that gets this far keeps its work.
    const refusal = await run({ ...command, role, handover: null });
    // Runs for success and refusal alike, or the table would stay locked after a refusal.
    setChanging(null);
    if (refusal !== null) toast({ tone: 'critical', text: refusal });
  };
  // Called only once the links are read. A member who is not among them and one whose entry has no
  // date both read as not linked.
  const linkedText = (id: string): string => {
    const linkedAt = links.value?.find(({ member }) => member.id === id)?.linkedAt;
    return linkedAt
      ? t('people.linked', { day: texts.date(new Date(linkedAt), 'day') })
      : t('people.notLinked');
  };
  // Has to stay below the hooks, because React needs the same ones in the same order on every
  // render, also when the search matches nobody.
  if (shown.length === 0) return <Empty small title={t('tasks.nothingMatches')} />;
  return (
    <>
      <table className={css.members}>
        <thead>
          <tr>
            <th scope="col">{t('people.name')}</th>
            <th scope="col">{t('people.role')}</th>
            {hasFolder && <th scope="col">{t('people.folder')}</th>}
            {editable && (
              <th scope="col">
                <span className="visually-hidden">{t('people.remove')}</span>
              </th>
            )}
          </tr>
        </thead>
        <tbody>
          {shown.map((member) => (
            <tr key={member.id} aria-busy={changing === member.id}>
              <td>
                <span className={css.person}>
                  <PersonMark person={member} size={28} />
                  <span>
                    {member.name}
                    {member.id === userId && <small>{t('people.you')}</small>}
                    {addresses.has(member.id) && <small>{addresses.get(member.id)}</small>}
                  </span>
                </span>
              </td>
              <td>
                {editable && member.id !== userId ? (
                  <Select
                    look="quiet"
                    label={t('people.roleOf', { name: member.name })}
                    value={member.role}
                    off={changing !== null && changing !== member.id}
                    options={PROJECT_ROLES.map((role) => ({ value: role, label: t(`people.roles.${role}`) }))}
                    onChange={(role) => void change(member, role)}
                  />
                ) : (
                  <span className={css.role}>{t(`people.roles.${member.role}`)}</span>
                )}
              </td>
              {hasFolder && <td className={css.folder}>{links.value && linkedText(member.id)}</td>}
              {editable && (
                <td className={css.remove}>
                  {member.id !== userId && (
                    <IconButton
                      small
                      off={changing !== null}
                      label={t('people.removeOne', { name: member.name })}
                      onClick={() => void change(member, null)}
                    >
                      <X size={14} strokeWidth={1.75} aria-hidden="true" />
                    </IconButton>
                  )}
                </td>
              )}
            </tr>
          ))}
        </tbody>
      </table>
      {hiddenCount > 0 && <p className={css.more}>{t('people.moreFound', { count: hiddenCount })}</p>}
      {leaving && <HandOver project={project} leaving={leaving} onClose={() => setLeaving(null)} />}
    </>
  );
}
