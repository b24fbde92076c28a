/*
 * Lays out the library: the shelf of items, the open item in its editor, and a side panel for one
 * step of a workflow template. What is open is held as a Chosen in kept state, and the shelf, the
 * actions, new items and copies all change it through open. A route that names an item sets it as
 * well. When the window is narrow, the shelf and the open item take turns in the same place.
 */
import { LibraryBig } from 'lucide-react';
import { lazy, Suspense, useEffect, useLayoutEffect, useState } from 'react';
import type { LibraryComponentType } from '../../../main/contracts/product-api/primitives/enumerations.ts';
import { OfflineNotice } from '../../app/offline.tsx';
import { useNavigation } from '../../app/route.tsx';
import { useKeptState } from '../../data/kept.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { catchFocus, focusSoon } from '../../parts/focus.ts';
import { ViewFrame } from '../../parts/frame.tsx';
import { useNarrow } from '../../parts/narrow.ts';
import { Empty, SkeletonRows } from '../../parts/states.tsx';
import { StepPanel } from '../templates/step-panel.tsx';
import { TaskTemplateEditor } from '../templates/task-template.tsx';
import { WorkflowTemplateEditor } from '../templates/workflow-template.tsx';
import { ItemActions, ItemName, type Chosen } from './item-bar.tsx';
import css from './library.module.css';
import { NewTemplate } from './new-item.tsx';
import { Shelf, type NewKind, type SkillSource } from './shelf.tsx';

/**
 * Both are fetched when first rendered, so each needs a Suspense around it. The editor shows
 * skeleton rows meanwhile, and the dialog shows nothing.
 */
const AddSkill = lazy(() => import('./skills/add-skill.tsx'));
const SkillEditor = lazy(() => import('./skills/skill-editor.tsx'));

/** In a smaller window the canvas takes the shelf's place. */
const SHELF_BESIDE_CANVAS = 1200;

export default function Library() {
  return <LibraryView type={null} />;
}

/** The shelf with the open item beside it; with a type it is the same view of that kind alone. */
export function LibraryView({ type }: { readonly type: LibraryComponentType | null }) {
  const { t } = useTexts();
  // Each kind remembers its own open item, under keys such as library:skill, apart from
  // library:all for the full shelf.
  const [chosen, setChosen] = useKeptState<Chosen | null>(`library:${type ?? 'all'}`, () => null);
  const [stepId, setStepId] = useState<string | null>(null);
  const [creating, setCreating] = useState<NewKind | null>(null);
  const [skillSource, setSkillSource] = useState<SkillSource | null>(null);
  // Keeps only the two fields of Chosen, so that no outdated copy of a whole item is held. The
  // step is cleared because its id belongs to the workflow template that was open before.
  const open = (item: Chosen | null) => {
    setChosen(item && { id: item.id, componentType: item.componentType });
    setStepId(null);
  };
  const { libraryItem } = useNavigation().route;
  // Runs before the browser paints, so the kept item does not flash up first. A route without an
  // item leaves the kept choice as it is.
  useLayoutEffect(() => {
    if (libraryItem) setChosen(libraryItem);
  }, [libraryItem, setChosen]);
  const isWorkflow = chosen?.componentType === 'workflow_template';
  const narrow = useNarrow(isWorkflow ? SHELF_BESIDE_CANVAS : undefined);
  // The shelf and the open item take each other's place, and the focused control with it.
  useEffect(catchFocus, [chosen, narrow]);
  // Goes back one level at a time: with a step open, the first call closes the step and the second
  // the item. This closure still holds the old chosen after open(null), so its id finds the row to
  // focus once the shelf is back.
  const goBack = () => {
    if (stepId !== null) return setStepId(null);
    open(null);
    focusSoon(() => document.querySelector<HTMLElement>(`[data-key="${chosen?.id}"] [data-row]`));
  };
  // In a narrow window exactly one of shelf and open item is rendered, in a wide one both. The
  // keys by id give another item fresh components, so a layer left open in the actions does not
  // carry over to it.
  return (
    <ViewFrame
      title={t(type === null ? 'library.title' : `library.kinds.${type}`)}
      {...(narrow && chosen && { onBack: goBack })}
      beside={chosen && <ItemName key={chosen.id} chosen={chosen} />}
      actions={chosen && <ItemActions key={chosen.id} chosen={chosen} onOpen={open} />}
      strip={<OfflineNotice />}
      slimDetail
      detail={
        isWorkflow &&
        stepId !== null && (
          <StepPanel key={chosen.id} branchId={chosen.id} stepId={stepId} onClose={() => setStepId(null)} />
        )
      }
    >
      <div className={css.columns}>
        {!(narrow && chosen) && (
          <Shelf
            type={type}
            openId={chosen?.id ?? null}
            onOpen={open}
            onNew={setCreating}
            onAddSkill={setSkillSource}
          />
        )}
        {(chosen || !narrow) && (
          <div className={css.open}>
            {chosen ? (
              <OpenItem
                key={chosen.id}
                chosen={chosen}
                stepId={stepId}
                onStep={setStepId}
                onCopied={(id) => open({ ...chosen, id })}
              />
            ) : (
              <Empty small icon={LibraryBig} title={t('library.nothingOpen')} />
            )}
          </div>
        )}
      </div>
      {creating && <NewTemplate kind={creating} onCreated={open} onClose={() => setCreating(null)} />}
      <Suspense>
        {skillSource && <AddSkill source={skillSource} onAdded={open} onClose={() => setSkillSource(null)} />}
      </Suspense>
    </ViewFrame>
  );
}

interface OpenItemProps {
  readonly chosen: Chosen;
  readonly stepId: string | null;
  readonly onStep: (stepId: string | null) => void;
  readonly onCopied: (branchId: string) => void;
}

/**
 * Only templates can report a copy. The view then opens the new id with the same componentType,
 * which keeps the same kind of editor.
 */
function OpenItem({ chosen: { id, componentType }, stepId, onStep, onCopied }: OpenItemProps) {
  if (componentType === 'skill') {
    return (
      <Suspense fallback={<SkeletonRows count={4} />}>
        <SkillEditor branchId={id} />
      </Suspense>
    );
  }
  if (componentType === 'task_template') return <TaskTemplateEditor branchId={id} onCopied={onCopied} />;
  return <WorkflowTemplateEditor branchId={id} stepId={stepId} onStep={onStep} onCopied={onCopied} />;
}
