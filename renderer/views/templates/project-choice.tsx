/*
 * Settles which writable project something new goes into and offers a select to change it. The
 * hook holds the choice, and its result is passed to the component as props.
 */
import { useState } from 'react';
import { useCurrentProject } from '../../app/current-project.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Select } from '../../parts/menu.tsx';
import css from './templates.module.css';

/** Where something new begins: the current project, unless the member may only read it or chooses another. */
export function useProjectChoice() {
  const { projects, project: current } = useCurrentProject();
  const [chosenId, choose] = useState<string | null>(null);
  const writable = projects.filter(({ role }) => role !== 'viewer');
  const find = (wanted: string | null | undefined) => writable.find(({ id }) => id === wanted);
  // Each lookup searches writable projects only, so a chosen project that turns read-only falls
  // through to the current one, then to the first. With no writable project the result is
  // undefined.
  return { writable, project: find(chosenId) ?? find(current?.id) ?? writable[0], choose };
}

export function ProjectChoice({ writable, project, choose }: ReturnType<typeof useProjectChoice>) {
  const { t } = useTexts();
  // A single writable project leaves nothing to choose.
  if (writable.length < 2 || !project) return null;
  return (
    <div className={css.field}>
      <span>{t('templates.project')}</span>
      <Select
        label={t('templates.project')}
        value={project.id}
        options={writable.map(({ id, name }) => ({ value: id, label: name }))}
        onChange={choose}
      />
    </div>
  );
}
