/*
 * Shows the model and the folder of a task's agent as two properties. The folder is only
 * displayed; the model can be changed by whoever may edit the task while online. Both are read
 * from the preferences in the task's agent configuration, and a choice of model is written back as
 * a whole set of preferences.
 */
import { Folder } from 'lucide-react';
import { fieldsOf } from '../../../../main/contracts/values/records.ts';
import { taskExecutionPreferences } from '../../../../main/contracts/work-items/execution-preferences.ts';
import { useIsOffline, useReading } from '../../../data/context.tsx';
import { useTexts } from '../../../i18n/context.tsx';
import { ProviderMark } from '../../../parts/marks.tsx';
import { Select } from '../../../parts/menu.tsx';
import { configureAgent } from '../agent-resources.tsx';
import { useTaskSteps } from '../commands.ts';
import css from '../panel.module.css';
import { may, type Task } from '../task.ts';
import { useTaskProject } from '../use-project.ts';

/** The model that a task's agent runs on, and the folder that it works in. */
export function AgentProperties({ task }: { readonly task: Task }) {
  const { t } = useTexts();
  const project = useTaskProject(task);
  const { workspace } = taskExecutionPreferences(task.agentConfiguration);
  // A shared project's name goes before any workspace saved with the task, because such a task
  // runs in the project's folder.
  const folder =
    project?.kind === 'shared' ? project.name : (workspace?.label ?? t('chats.composer.privateFolder'));
  return (
    <>
      <div className={css.property}>
        <dt>{t('taskAgent.model')}</dt>
        <dd>
          <ModelChoice task={task} />
        </dd>
      </div>
      <div className={css.property}>
        <dt>{t('chats.composer.folder')}</dt>
        <dd>
          <span className={css.value}>
            <Folder size={14} strokeWidth={1.75} aria-hidden="true" />
            <span className={css.name} title={folder}>
              {folder}
            </span>
          </span>
        </dd>
      </div>
    </>
  );
}

function ModelChoice({ task }: { readonly task: Task }) {
  const { t } = useTexts();
  const offline = useIsOffline();
  const steps = useTaskSteps();
  const models = useReading('tasks.agentResources', {}).value?.models ?? [];
  const preferences = taskExecutionPreferences(task.agentConfiguration);
  const { model_id: modelId, model_role: role } = preferences;
  const offered = [
    { value: 'default', label: t('taskAgent.roles.default') },
    ...models.map(({ id, label, providerKey }) => ({
      value: id,
      label,
      icon: <ProviderMark provider={providerKey} />,
    })),
  ];
  // A definite model goes before a role, and with neither the value is "default", which matches
  // the first option.
  const value = modelId ?? role ?? 'default';
  // A template may name a role, and a colleague a model that this member does not have.
  const { label: savedLabel } = fieldsOf(task.agentConfiguration?.['model_display']);
  // A value that is not on offer still needs a name. A role without a model gets the role's text,
  // otherwise the label saved with the configuration is used, and a general text if that is not a
  // string.
  const current = offered.find((option) => option.value === value) ?? {
    value,
    label:
      modelId === null && role
        ? t(`taskAgent.roles.${role}`)
        : typeof savedLabel === 'string'
          ? savedLabel
          : t('taskAgent.otherModel'),
  };
  if (offline || !may(task, 'edit')) return current.label;
  // Both model fields are replaced together. If a role stayed while model_id became null, the
  // value above would fall back to that role and "default" could not be chosen. The other
  // preferences, such as the workspace, are carried over.
  const choose = (chosen: string) => {
    if (chosen === value) return;
    const model = { model_id: chosen === 'default' ? null : chosen, model_role: null };
    void steps.runAndTell({
      ...configureAgent(task, task.agentConfiguration),
      preferences: { ...preferences, ...model },
    });
  };
  // The current entry is added when it was made up above, so that the value has an option to
  // match. The check is by identity, which holds because find returns the very object in the list.
  return (
    <Select
      look="property"
      label={t('taskAgent.model')}
      value={value}
      options={offered.includes(current) ? offered : [...offered, current]}
      onChange={choose}
    />
  );
}
