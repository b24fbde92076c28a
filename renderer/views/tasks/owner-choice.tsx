import type { ComponentProps } from 'react';
import type { ProjectView } from '../../../main/contracts/product-api/projects/views.ts';
import { useMe } from '../../app/account.tsx';
import { useReading } from '../../data/context.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { PersonPicker } from '../../parts/person-picker.tsx';
import css from './new-task.module.css';

/** The chosen owner of a new task, unless the project that it is for has no place for them. */
export function ownerIn(project: ProjectView | undefined, chosen: string | null, memberId: string): string {
  if (chosen === null || project?.role === 'collaborator') return memberId;
  if (project?.kind !== 'shared' || project.memberCount !== undefined) return chosen;
  return ownersOf(project).some(({ id }) => id === chosen) ? chosen : memberId;
}

const ownersOf = ({ members }: Pick<ProjectView, 'members'>) =>
  members.filter(({ role }) => role !== 'viewer');

interface OwnerChoiceProps {
  readonly project: ProjectView | undefined;
  readonly ownerId: string;
  readonly onChoose: (ownerId: string) => void;
}

/** Somebody of the task's shared project, else anybody in the organization. */
export function OwnerChoice({ project, ownerId, onChoose }: OwnerChoiceProps) {
  const { t } = useTexts();
  const known = useMe();
  // Collaborators give no tasks to others.
  if (project?.role === 'collaborator') return null;
  const picker = {
    label: t('tasks.owner'),
    personId: ownerId,
    known,
    onChoose: (id: string | null) => onChoose(id ?? ownerId),
  };
  return (
    <div className={css.owner}>
      {project?.kind === 'shared' ? (
        <MemberPicker {...picker} project={project} />
      ) : (
        <PersonPicker {...picker} />
      )}
    </div>
  );
}

type MemberPickerProps = Omit<ComponentProps<typeof PersonPicker>, 'among'> & {
  readonly project: ProjectView;
};

function MemberPicker({ project, ...picker }: MemberPickerProps) {
  // The list of projects names only some of the people in a large one.
  const { value } = useReading('projects.load', { projectId: project.id });
  return <PersonPicker {...picker} among={{ people: ownersOf(value ?? project) }} />;
}
