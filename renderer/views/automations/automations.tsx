/*
 * Draws the automations view of the current project: a header whose actions depend on the
 * project's kind and the member's role, and the list below it. The project can be absent, so each
 * part that needs it tests for it first, and four placeholder rows stand in for the list. The view
 * holds the filter and whether the creation form is open; the list and the form do their own
 * reading and saving.
 */
import { Plus } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useCurrentProject } from '../../app/current-project.ts';
import { OfflineNotice } from '../../app/offline.tsx';
import { useNavigation } from '../../app/route.tsx';
import { useKeptState } from '../../data/kept.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { focusSoon } from '../../parts/focus.ts';
import { ViewFrame } from '../../parts/frame.tsx';
import { WhoseSwitcher } from '../boards/whose.tsx';
import { ProjectPlace } from '../projects/place.tsx';
import { UnreadProject } from '../projects/unread.tsx';
import { CloudButton } from '../tasks/cloud-button.tsx';
import css from './automations.module.css';
import { AutomationForm } from './form.tsx';
import { AutomationList } from './list.tsx';

/** What starts by itself in the current project. */
export default function Automations() {
  const { t } = useTexts();
  const { project } = useCurrentProject();
  const { automationId } = useNavigation().route;
  // The filter can still be on from a shared project when one of another kind is opened, where no
  // switcher is shown to turn it off. The list therefore gets it only together with the kind
  // 'shared'.
  const [mine, setMine] = useKeptState('automations-mine', () => false);
  const [creating, setCreating] = useState(false);
  useEffect(() => {
    // The button is looked up by a function, as the rows may not be rendered yet when the effect
    // runs.
    if (automationId) focusSoon(() => document.querySelector(`[data-automation="${automationId}"] button`));
  }, [automationId]);
  return (
    <ViewFrame
      title={t('projects.part.automations')}
      beside={project && <ProjectPlace project={project} />}
      actions={
        <>
          {project?.kind === 'shared' && <WhoseSwitcher mine={mine} onChange={setMine} />}
          {project?.role === 'manager' && (
            <CloudButton small aria-label={t('automations.new')} onClick={() => setCreating(true)}>
              <Plus size={14} strokeWidth={2} aria-hidden="true" />
              <span className={css.words}>{t('automations.new')}</span>
            </CloudButton>
          )}
        </>
      }
      strip={<OfflineNotice />}
    >
      {project ? (
        <AutomationList key={project.id} project={project} mine={mine && project.kind === 'shared'} />
      ) : (
        <UnreadProject rows={4} />
      )}
      {creating && project && <AutomationForm projectId={project.id} onClose={() => setCreating(false)} />}
    </ViewFrame>
  );
}
