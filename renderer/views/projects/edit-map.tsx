/*
 * Lets a member tick the workflows that belong on a project's map and saves the list. The offered
 * titles join the map's own workflows with templates from all library pages. Ticks are kept as
 * differences from the saved list, and the list to send is worked out anew on each render, so a
 * map that changes while the dialog is open is merged in. Saving sends that list with the map's
 * revision, then has the map read again.
 */
import { useState } from 'react';
import { BUILD_LIST_MAX, type BuildOverview } from '../../../main/contracts/boards/build-overview.ts';
import { useRuntime } from '../../data/context.tsx';
import { useIntent } from '../../data/intent.ts';
import { settle } from '../../data/outcome.ts';
import { useAllPages } from '../../data/pages.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Button, LinkButton } from '../../parts/button.tsx';
import { CheckBox } from '../../parts/choices.tsx';
import { Dialog, DialogActions, DialogText, Refusal, useDialogAction } from '../../parts/dialog.tsx';
import { FaultLine } from '../../parts/fault-line.tsx';
import { SkeletonRows } from '../../parts/states.tsx';
import { LIBRARY } from '../library/items.ts';
import { projectFaultText } from './commands.ts';
import css from './map.module.css';

interface EditMapProps {
  readonly map: BuildOverview;
  readonly onClose: () => void;
}

/** Chooses the workflows on the map. What this member cannot see stays as it is. */
export function EditMap({ map, onClose }: EditMapProps) {
  const { t } = useTexts();
  const { desktop, readings } = useRuntime();
  const intent = useIntent();
  // Taken from the map as last rendered, so the revision sent belongs to the same saved list that
  // the choices are merged into.
  const { projectId, projectRevision: expectedRevision } = map;
  const { items, more, first, loading, fault, reload } = useAllPages(LIBRARY, {
    componentType: 'workflow_template',
  });
  /** What the member chose or took away here: a colleague's choice of other workflows stays. */
  const [choices, setChoices] = useState<ReadonlyMap<string, boolean>>(new Map());
  const added = [...choices].flatMap(([id, chosen]) => (chosen ? id : []));
  // Saved ids come first, then the added ones, without duplicates; whatever was cleared here drops
  // out. With A and B saved, C ticked and A cleared, the result is B, C. Saved ids that have no
  // title stay in, so they are sent back and count towards the limit.
  const families = [...new Set([...map.savedFamilyIds, ...added])].filter((id) => choices.get(id) !== false);
  const { run, working, refusal } = useDialogAction(onClose);
  // The map's own workflows come first and keep their titles; a library template is added only if
  // its id is not there yet.
  const titles = new Map(map.workflows.map(({ familyId, title }) => [familyId, title]));
  for (const { lineageRootId, title, entityIcon } of items) {
    // Only a workflow with stages has a place on the map.
    if (entityIcon && !titles.has(lineageRootId)) titles.set(lineageRootId, title);
  }
  const save = async () => {
    const list = { projectId, expectedRevision, workflowFamilies: families };
    const outcome = await intent.carryOut(list, (id) =>
      settle(desktop.product['projects.buildList.set'](list, id)),
    );
    // Runs after a refusal too, so that the dialog can get the current revision and saved list.
    // The choices are kept apart from the map and apply to the new one as well.
    await readings.reloadAll('projects.build');
    return outcome.ok || outcome.fault === 'saved' ? null : projectFaultText(t, outcome.fault);
  };
  return (
    <Dialog title={t('projects.map.choose')} width={480} onClose={onClose}>
      <DialogText>{t('projects.map.chooseText', { count: BUILD_LIST_MAX })}</DialogText>
      {fault && (first || more) ? (
        <FaultLine>
          {t('tasks.templatesFailed')} <LinkButton onClick={reload}>{t('common.retry')}</LinkButton>
        </FaultLine>
      ) : titles.size > 0 ? null : loading || more ? (
        <SkeletonRows count={3} />
      ) : (
        <p>{t('projects.map.noTemplates')}</p>
      )}
      <ul className={css.choices}>
        {[...titles].map(([familyId, title]) => {
          const chosen = families.includes(familyId);
          // At the limit the boxes that are not ticked are disabled, while a ticked one can still
          // be cleared to make room.
          return (
            <li key={familyId}>
              <CheckBox
                checked={chosen}
                disabled={!chosen && families.length >= BUILD_LIST_MAX}
                onChange={() => setChoices(new Map(choices).set(familyId, !chosen))}
              >
                {title}
              </CheckBox>
            </li>
          );
        })}
      </ul>
      <Refusal text={refusal} />
      <DialogActions>
        <Button look="quiet" onClick={onClose}>
          {t('common.cancel')}
        </Button>
        <Button look="filled" working={working} onClick={() => void run(save)}>
          {t('common.save')}
        </Button>
      </DialogActions>
    </Dialog>
  );
}
