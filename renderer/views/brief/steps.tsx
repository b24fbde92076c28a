/*
 * Shows the briefs as one dialog that leads through their steps. `STEPS` gives the steps of each
 * brief; `Steps` joins them, adds the moved work or drops the plans as the readings demand, and
 * finds the current one by object identity. Each step supplies words, a scene and perhaps a
 * choice, and the choice gets `onClose` so that it can end the dialog itself. Since the list can
 * change while the dialog is open, the position is worked out anew on each render.
 */
import { DialogHeading } from '@ariakit/react/dialog';
import { lazy, Suspense, useRef, useState, type ComponentType } from 'react';
import type { WhatsNewReleaseId } from '../../../main/contracts/product-api/member/scope.ts';
import { useReading } from '../../data/context.tsx';
import { useTexts } from '../../i18n/context.tsx';
import type { PlainTextKey } from '../../i18n/texts.ts';
import { Button } from '../../parts/button.tsx';
import { DialogLayer } from '../../parts/dialog.tsx';
import { RecoveryStrip } from '../../parts/recovery.tsx';
import { NEXT_STEPS, planState } from '../plans/plan-state.ts';
import { usePlanView } from '../plans/plan-view.ts';
import { DailyBrief } from './daily-brief.tsx';
import { MovedWork } from './moved-work.tsx';
import { Preview } from './preview.tsx';
import {
  ChatScene,
  ConnectorScene,
  DayScene,
  MapScene,
  MonitorScene,
  PlanScene,
  RolesScene,
  RunnersScene,
  WelcomeScene,
  WindowScene,
} from './scenes.tsx';
import css from './steps.module.css';

/**
 * `lazy` expects a module with a default export, so the named export is wrapped as one. The same
 * goes for the two below; their code loads when their step is first shown.
 */
const LookAndSound = lazy(async () => ({ default: (await import('../settings/look.tsx')).LookAndSound }));
const PlanList = lazy<ComponentType>(async () => ({
  default: (await import('../plans/plans.tsx')).PlanList,
}));
const ConnectorGallery = lazy<ComponentType>(async () => ({
  default: (await import('../settings/connectors/gallery.tsx')).ConnectorGallery,
}));

interface Step {
  readonly title: PlainTextKey;
  readonly text: PlainTextKey;
  readonly scene: ComponentType;
  /** Names the scene among the tabs of the preview. Without it the scene stands alone. */
  readonly tab?: PlainTextKey;
  /** Something to choose; the scene shows at once what comes of it. */
  readonly choice?: ComponentType<{ readonly onClose: () => void }>;
}

export type Brief = 'welcome' | WhatsNewReleaseId;

/**
 * Kept as a constant of its own because `Steps` compares against this very object to leave the
 * step out. A copy with equal fields would not be recognized.
 */
const PLANS: Step = {
  title: 'plans.brief',
  text: 'plans.briefText',
  scene: PlanScene,
  tab: 'plans.title',
  choice: PlanList,
};

const STEPS: Readonly<Record<Brief, readonly Step[]>> = {
  welcome: [
    { title: 'brief.hello', text: 'brief.helloText', scene: WelcomeScene, tab: 'brief.welcome' },
    {
      title: 'brief.look',
      text: 'brief.lookText',
      scene: WindowScene,
      tab: 'shell.home',
      choice: LookAndSound,
    },
    PLANS,
    {
      title: 'connectors.brief',
      text: 'connectors.briefText',
      scene: ConnectorScene,
      tab: 'connectors.title',
      choice: ConnectorGallery,
    },
    { title: 'brief.day', text: 'brief.dayText', scene: DayScene, tab: 'home.day', choice: DailyBrief },
  ],
  'map-and-monitor': [
    { title: 'brief.map', text: 'brief.mapText', scene: MapScene },
    { title: 'brief.monitor', text: 'brief.monitorText', scene: MonitorScene },
    { title: 'brief.roles', text: 'brief.rolesText', scene: RolesScene },
    { title: 'brief.runners', text: 'brief.runnersText', scene: RunnersScene },
  ],
  'item-chat': [{ title: 'brief.itemChat', text: 'brief.itemChatText', scene: ChatScene }],
};

/**
 * Stands outside `STEPS` because it depends on the upgrade report and not on the brief alone.
 */
const MOVED_WORK: Step = {
  title: 'brief.moved',
  text: 'brief.movedText',
  scene: WindowScene,
  choice: MovedWork,
};

/** False once it is known that this computer can use no plan, or that the organization offers none. */
function useHasPlans(isAsked: boolean): boolean {
  const { view, load } = usePlanView(isAsked);
  // While the plans are loading, or if the load never gets to 'done', the answer stays true and
  // the step is kept. One plan with a next step is enough to keep it afterwards.
  const isKnown = load === 'done' && view !== null;
  return !isKnown || view.providers.some((plan) => NEXT_STEPS[planState(plan)] !== null);
}

interface StepsProps {
  readonly briefs: readonly Brief[];
  readonly onClose: () => void;
}

/** Left the words and the choice, right what they mean. */
export default function Steps({ briefs, onClose }: StepsProps) {
  const { t } = useTexts();
  // The step itself is stored and not its number, so the member stays on it when the list changes.
  // It is undefined until the first move, which counts as the first step.
  const [current, setCurrent] = useState<Step>();
  // Only the welcome contains the plan step, so the plan view is asked for with true only then.
  const hasPlans = useHasPlans(briefs.includes('welcome'));
  const report = useReading('projects.upgradeReport', {}).value;
  const hasMoved = briefs.includes('map-and-monitor') && Boolean(report?.projects.length);
  // The moved work goes last, so a report that arrives late adds a step at the end without
  // shifting the others. Both releases give 4 + 1 steps, and 6 with the moved work.
  const all = [...briefs.flatMap((brief) => STEPS[brief]), ...(hasMoved ? [MOVED_WORK] : [])];
  // One that the member is reading stays.
  const steps = all.filter((one) => hasPlans || one !== PLANS || one === current);
  // A step that is not found gives -1, which is raised to 0. If the plans turn out unusable while
  // the member reads them, the dialog says step 3 of 5; after a move forward the plan step is
  // gone, and the connectors are step 3 of 4.
  const at = Math.max(
    steps.findIndex((one) => one === current),
    0,
  );
  // This holds only for a list that is not empty. `Briefs` sees to that by rendering nothing when
  // there are no briefs.
  const step = steps[at]!;
  const { scene: Scene, choice: Choice } = step;
  const isLast = at === steps.length - 1;
  // This button is in every step, so it takes the focus when the dialog opens and again when the
  // back button goes.
  const next = useRef<HTMLButtonElement>(null);
  const goBack = () => {
    // The first step has no such button to keep the focus.
    if (at === 1) next.current?.focus();
    // `steps` is the list of this render, so the neighbour is the one that the member saw counted.
    // The back button exists only when `at` is above 0, so there is always a step before.
    setCurrent(steps[at - 1]);
  };
  // A step with a `tab` gets the preview, keyed by that tab: moving to another step mounts it
  // afresh, with the step's own scene selected. A step without one shows its scene alone, hidden
  // from screen readers, because the words beside it already say the same. A click outside does
  // not close the dialog.
  return (
    <DialogLayer
      width={880}
      initialFocus={next}
      hideOnInteractOutside={false}
      className={css.dialog}
      onClose={onClose}
    >
      <div className={css.words}>
        <div aria-live="polite" className={css.head}>
          <p className={css.count}>{t('brief.step', { step: at + 1, steps: steps.length })}</p>
          <DialogHeading render={<h2 />} className={css.title}>
            {t(step.title)}
          </DialogHeading>
          <p className={css.text}>{t(step.text)}</p>
        </div>
        <RecoveryStrip />
        {Choice && (
          <div className={css.choice}>
            <Suspense>
              <Choice onClose={onClose} />
            </Suspense>
          </div>
        )}
      </div>
      {step.tab ? (
        <Preview key={step.tab} tab={step.tab} text={step.text} scene={Scene} />
      ) : (
        <div className={css.scene} aria-hidden="true">
          <Scene />
        </div>
      )}
      <div className={css.foot} data-dialog-dismiss>
        <span className={css.dots} aria-hidden="true">
          {steps.map(({ title }, index) => (
            <span key={title} data-current={index === at || undefined} />
          ))}
        </span>
        {!isLast && (
          <Button look="quiet" onClick={onClose}>
            {t('brief.skip')}
          </Button>
        )}
        {at > 0 && (
          <Button look="quiet" onClick={goBack}>
            {t('common.back')}
          </Button>
        )}
        <Button ref={next} look="filled" onClick={() => (isLast ? onClose() : setCurrent(steps[at + 1]))}>
          {t(isLast ? 'brief.start' : 'brief.next')}
        </Button>
      </div>
    </DialogLayer>
  );
}
