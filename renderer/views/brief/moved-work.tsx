import { useReading } from '../../data/context.tsx';
import { useTexts } from '../../i18n/context.tsx';
import css from './steps.module.css';

/** For a member who was here before projects: where their work went, and who lost access to it. */
export function MovedWork() {
  const { t, locale } = useTexts();
  const report = useReading('projects.upgradeReport', {}).value;
  const names = new Intl.ListFormat(locale);
  return (
    <ul className={css.moved}>
      {report?.projects.map(({ projectId, name, openTasks, folderLabels }) => (
        <li key={projectId}>
          <strong>{name}</strong>
          <small>{[t('projects.openTasks', { count: openTasks }), ...folderLabels].join(' · ')}</small>
        </li>
      ))}
      {report?.attention.map(({ workflowId, workflowName, removed }) => (
        <li key={workflowId}>
          {t('brief.unshared', { name: workflowName, people: names.format(removed.map(({ name }) => name)) })}
        </li>
      ))}
    </ul>
  );
}
