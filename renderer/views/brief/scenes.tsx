/*
 * Draws the miniature windows that the brief steps show beside their words. Most scenes place a
 * picture, lines or cards inside `Frame`, which adds a side list and hides the whole drawing from
 * screen readers. The plan and connector scenes read live data, so a choice made in the step can
 * show in the drawing; the others use the fixed tables `STAGES`, `TASKS` and `FACES`. Those tables
 * are read only while rendering, which is why some can stand below the scenes that use them.
 */
import type { ReactNode } from 'react';
import { useReading } from '../../data/context.tsx';
import { useTexts } from '../../i18n/context.tsx';
import type { PlainTextKey } from '../../i18n/texts.ts';
import { classes } from '../../parts/classes.ts';
import { AgentMark, PersonMark } from '../../parts/marks.tsx';
import { useNarrow } from '../../parts/narrow.ts';
import { StatusIcon, type StatusGroup } from '../../parts/status.tsx';
import { useAppearance } from '../../theme/appearance.tsx';
import { Landscape } from '../../theme/landscape.tsx';
import { isUsable, usePlanView } from '../plans/plan-view.ts';
import { LIST } from '../settings/connectors/connection.ts';
import css from './scenes.module.css';

/** Small drawings of the window in the colours that it has now, with a few words of what it will show. */

export function WelcomeScene() {
  const { palette } = useAppearance();
  // A narrow window shows a low strip, which would cut the sun off the tall picture.
  return <Landscape palette={palette} crop={useNarrow() ? 'strip' : 'panel'} className={css.whole} />;
}

export function WindowScene() {
  return (
    <Frame>
      <Picture />
      <Tasks />
    </Frame>
  );
}

/** One line for each plan; it lights up when that one can be used. */
export function PlanScene() {
  const { t } = useTexts();
  // While the view is null, only the picture is drawn, with no plan lines.
  const { view } = usePlanView();
  return (
    <Frame>
      <Picture />
      {view?.providers.map((plan) => (
        <Line key={plan.id} status={isUsable(plan) ? 'done' : 'not_started'}>
          {t(`plans.names.${plan.id}`)}
        </Line>
      ))}
    </Frame>
  );
}

/** One line for each connector; it lights up when that one is connected. */
export function ConnectorScene() {
  // Until the list has a value, the empty default leaves the picture alone in the frame.
  const { value: connectors = [] } = useReading('integrations.list', LIST);
  return (
    <Frame>
      <Picture />
      {connectors.map(({ id, name, status }) => (
        <Line key={id} status={status === 'connected' ? 'done' : 'not_started'}>
          {name}
        </Line>
      ))}
    </Frame>
  );
}

/**
 * The three bars are fixed and do not come from a calendar. Each is placed by its left edge and
 * width in percent, so they run from 18 to 32, from 44 to 53 and from 68 to 88, without
 * overlapping.
 */
export function DayScene() {
  return (
    <Frame>
      <Picture />
      <span className={css.hours}>
        <i style={{ left: '18%', width: '14%' }} />
        <i style={{ left: '44%', width: '9%' }} />
        <i style={{ left: '68%', width: '20%' }} />
      </span>
      <Tasks />
    </Frame>
  );
}

/**
 * The order counts: `MapScene` cuts this list from the front, and `MonitorScene` uses the position
 * as its column number.
 */
const STAGES = [
  ['brief.scene.draft', 'not_started'],
  ['brief.scene.review', 'in_progress'],
  ['brief.scene.ready', 'done'],
] as const satisfies readonly (readonly [PlainTextKey, StatusGroup])[];

/**
 * Draws two rows of stages from the same list. The first has all three; the second, with a count
 * of 2, stops after the stage in progress. The count is also the React key, so two rows may not
 * share one number.
 */
export function MapScene() {
  const { t } = useTexts();
  return (
    <Frame>
      {[3, 2].map((count) => (
        <span key={count} className={css.stages}>
          {STAGES.slice(0, count).map(([name, status]) => (
            <span key={name} className={css.stage}>
              <StatusIcon status={status} label="" size={14} />
              <b>{t(name)}</b>
            </span>
          ))}
        </span>
      ))}
    </Frame>
  );
}

/**
 * Draws one column for each stage and fills it with `TASKS.slice(column)`, so the columns hold
 * three, two and one cards. The same task can therefore stand in several columns, which is fine
 * for its key because keys need to be unique only within one column. The status stored with a task
 * is skipped here, since the column head shows the stage. Only the first card of the first column
 * is marked as waiting.
 */
export function MonitorScene() {
  const { t } = useTexts();
  return (
    <Frame>
      <span className={css.columns}>
        {STAGES.map(([name, status], column) => (
          <span key={name}>
            <span className={css.head}>
              <StatusIcon status={status} label="" size={14} />
              <b>{t(name)}</b>
            </span>
            {TASKS.slice(column).map(([task, , face], index) => (
              <span key={task} className={css.card} data-waiting={(column === 0 && index === 0) || undefined}>
                {t(task)}
                <Face name={face} />
              </span>
            ))}
          </span>
        ))}
      </span>
    </Frame>
  );
}

/**
 * Roles and `FACES` are matched by position: 'manager' gets 'AB' and 'viewer' gets 'TK'. A role
 * added here needs a further entry there, or its line has no face.
 */
export function RolesScene() {
  const { t } = useTexts();
  return (
    <Frame>
      <Picture />
      {(['manager', 'editor', 'collaborator', 'viewer'] as const).map((role, index) => (
        <Line key={role} face={FACES[index]}>
          {t(`people.roles.${role}`)}
        </Line>
      ))}
    </Frame>
  );
}

/**
 * With `done` set, the first task keeps 'needs_someone' and the two after it turn to 'done'.
 */
export function RunnersScene() {
  return (
    <Frame>
      <Tasks done />
    </Frame>
  );
}

export function ChatScene() {
  const { t } = useTexts();
  return (
    <Frame>
      <Line status="in_progress">{t('brief.scene.invitation')}</Line>
      <span className={css.chat}>
        <span className={css.card}>{t('brief.scene.request')}</span>
        <span className={classes(css.card, css.answer)}>
          <AgentMark size={18} />
          {t('brief.scene.question')}
        </span>
      </span>
    </Frame>
  );
}

const FACES = ['AB', 'JM', 'LS', 'TK'];
/**
 * Each entry holds the text key, the status and the initials. `as const` keeps the keys literal
 * for `t`, while `satisfies` still checks them against the known texts and statuses.
 */
const TASKS = [
  ['brief.scene.offer', 'needs_someone', 'AB'],
  ['brief.scene.invitation', 'in_progress', 'JM'],
  ['brief.scene.room', 'not_started', 'LS'],
] as const satisfies readonly (readonly [PlainTextKey, StatusGroup, string])[];

/** The first waits for the member. */
function Tasks({ done }: { readonly done?: boolean }) {
  const { t } = useTexts();
  return TASKS.map(([task, status, face], index) => (
    <Line key={task} status={done && index > 0 ? 'done' : status} face={face} waiting={index === 0}>
      {t(task)}
    </Line>
  ));
}

const VIEWS = ['shell.home', 'shell.pending', 'shell.tasks', 'chats.title', 'navigation.map'] as const;

/**
 * `aria-hidden` covers everything inside, so the status icons and faces can go with empty labels
 * and names. A scene that must be announced needs a label outside the frame, as `Preview` gives
 * it.
 */
function Frame({ children }: { readonly children: ReactNode }) {
  const { t } = useTexts();
  return (
    <span className={css.frame} aria-hidden="true">
      <span className={css.side}>
        {VIEWS.map((view) => (
          <span key={view}>{t(view)}</span>
        ))}
      </span>
      <span className={css.sheet}>{children}</span>
    </span>
  );
}

function Picture() {
  const { palette } = useAppearance();
  return <Landscape palette={palette} crop="strip" className={css.picture} />;
}

interface LineProps {
  readonly status?: StatusGroup;
  /**
   * The explicit undefined lets `RolesScene` pass the result of an index lookup, which may find
   * nothing.
   */
  readonly face?: string | undefined;
  readonly waiting?: boolean;
  readonly children: ReactNode;
}

/**
 * Icon and face are left out when not given. For `waiting`, false becomes undefined so that React
 * drops the attribute; a plain false would be written out as "false" and still match a selector
 * for its presence.
 */
function Line({ status, face, waiting, children }: LineProps) {
  return (
    <span className={css.line} data-waiting={waiting || undefined}>
      {status && <StatusIcon status={status} label="" />}
      {face && <Face name={face} />}
      <b>{children}</b>
    </span>
  );
}

/**
 * The initials serve as the id too, so equal initials stand for the same person throughout the
 * drawings.
 */
function Face({ name }: { readonly name: string }) {
  return <PersonMark person={{ id: name, name: '', initials: name }} size={20} />;
}
