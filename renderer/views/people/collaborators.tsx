import { Plus, X } from 'lucide-react';
import { useMemo, useState } from 'react';
import { PROJECT_ROLES, type ProjectRole } from '../../../main/contracts/product-api/projects/values.ts';
import type { ProjectMember, ProjectView } from '../../../main/contracts/product-api/projects/views.ts';
import { useAccount } from '../../app/account.tsx';
import { useCurrentProject } from '../../app/current-project.ts';
import { OfflineNotice } from '../../app/offline.tsx';
import { useIsOffline, useReading } from '../../data/context.tsx';
import { useNamesakes } from '../../data/people.ts';
import { useTexts } from '../../i18n/context.tsx';
import { IconButton } from '../../parts/button.tsx';
import { SearchField } from '../../parts/field.tsx';
import { ViewFrame } from '../../parts/frame.tsx';
import { PersonMark } from '../../parts/marks.tsx';
import { matching, MAX_ROWS } from '../../parts/matching.tsx';
import { MAX_UNSEARCHED, Select } from '../../parts/menu.tsx';
import { Empty, Failure, SkeletonRows } from '../../parts/states.tsx';
import { useToast } from '../../parts/toasts.tsx';
import { useProjectCommand } from '../projects/commands.ts';
import { ProjectPlace } from '../projects/place.tsx';
import { CloudButton } from '../tasks/cloud-button.tsx';
import { AddPeople } from './add-people.tsx';
import css from './collaborators.module.css';
import { HandOver, type Leaving } from './handover.tsx';
import { handsOver } from './successors.ts';

/** Who works in the current project, and as what. */
export default function Collaborators() {
  const { t } = useTexts();
  const { project, loading, reload } = useCurrentProject();
  const [adding, setAdding] = useState(false);
  const [typed, setTyped] = useState('');
  const isShared = project?.kind === 'shared';
  const isSearched = isShared && project.members.length > MAX_UNSEARCHED;
  return (
    <ViewFrame
      title={t('people.title')}
      beside={project && <ProjectPlace project={project} />}
      actions={
        <>
          {isSearched && (
            <SearchField
              label={t('people.search')}
              className={css.search}
              maxLength={120}
              value={typed}
              onChange={(event) => setTyped(event.currentTarget.value)}
            />
          )}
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
        <Members key={project.id} project={project} typed={isSearched ? typed : ''} />
      ) : project ? (
        <Empty title={t('people.private')} text={t('people.privateText')} />
      ) : loading ? (
        <SkeletonRows count={6} />
      ) : (
        <Failure title={t('projects.listFailed')} onRetry={reload} />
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

function Members({ project, typed }: MembersProps) {
  const texts = useTexts();
  const { t, region } = texts;
  const { userId } = useAccount();
  const offline = useIsOffline();
  const toast = useToast();
  const run = useProjectCommand();
  const [changing, setChanging] = useState<string | null>(null);
  const [leaving, setLeaving] = useState<Leaving | null>(null);
  const { id: projectId, revision: expectedRevision, members } = project;
  const links = useReading('projects.workspaceLinks', { projectId });
  const hasFolder = typeof project.workspace?.sharedId === 'string';
  const editable = project.role === 'manager' && !offline;
  const ordered = useMemo(
    () => members.toSorted((left, right) => left.name.localeCompare(right.name, region)),
    [members, region],
  );
  const found = matching(ordered, ({ name }) => name, typed, region);
  const shown = found.slice(0, MAX_ROWS);
  const addresses = useNamesakes(shown);

  const change = async (member: ProjectMember, role: ProjectRole | null) => {
    if (changing !== null || role === member.role) return;
    if (handsOver(role)) {
      setLeaving({ member, role });
      return;
    }
    setChanging(member.id);
    const command = { kind: 'set_member', projectId, expectedRevision, userId: member.id } as const;
    const refusal = await run({ ...command, role, handover: null });
    setChanging(null);
    if (refusal !== null) toast({ tone: 'critical', text: refusal });
  };
  const linkedText = (id: string): string => {
    const linkedAt = links.value?.find(({ member }) => member.id === id)?.linkedAt;
    return linkedAt
      ? t('people.linked', { day: texts.date(new Date(linkedAt), 'day') })
      : t('people.notLinked');
  };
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
      {found.length > MAX_ROWS && (
        <p className={css.more}>{t('people.moreFound', { count: found.length - MAX_ROWS })}</p>
      )}
      {leaving && <HandOver project={project} leaving={leaving} onClose={() => setLeaving(null)} />}
    </>
  );
}
