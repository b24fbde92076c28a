/*
 * Renders one automation as a table row, with its runner, schedule, next run, state and actions.
 * The state comes from a single function that weighs all signs and also tells whether the
 * automation runs at all; the row works out a next run only if it does. Edits, switches and
 * deletions are not carried out here but reported by name through one callback. Only the link to a
 * failed task navigates directly.
 */
import {
  Check,
  CircleAlert,
  Eye,
  Hand,
  Pause,
  Pencil,
  Play,
  Trash2,
  Users,
  type LucideIcon,
} from 'lucide-react';
import { AUTOMATION_CHECK_ALERT_FAILURES } from '../../../main/contracts/automations/check.ts';
import type { TaskRecurrence } from '../../../main/contracts/automations/recurrence.ts';
import type { ProjectView } from '../../../main/contracts/product-api/projects/views.ts';
import { useAccount } from '../../app/account.tsx';
import { useNavigation } from '../../app/route.tsx';
import { useNow } from '../../data/now.ts';
import { useTexts } from '../../i18n/context.tsx';
import type { Translate } from '../../i18n/texts.ts';
import { IconButton, LinkButton } from '../../parts/button.tsx';
import { PersonMark } from '../../parts/marks.tsx';
import { MenuItem, MenuLine } from '../../parts/menu.tsx';
import { MoreMenu } from '../../parts/more-menu.tsx';
import { Pill, type Tone } from '../../parts/status.tsx';
import { runnerApprovalRowText } from '../../rules/automations.ts';
import { momentText } from '../../rules/days.ts';
import css from './automations.module.css';
import type { Task } from '../tasks/task.ts';
import type { Automation } from './commands.ts';
import { nextRuns, scheduleText } from './schedule.ts';

/**
 * What the row can ask of its parent. Where the automation is not editable, only 'look' is ever
 * sent, since the menu is absent and the icon button changes its meaning.
 */
export type RowAction = 'look' | 'edit' | 'switch' | 'runner' | 'delete';

interface RowProps {
  readonly project: ProjectView;
  readonly automation: Automation;
  /** What the member's own computer runs of it. */
  readonly own: TaskRecurrence | undefined;
  readonly hasFailed: boolean;
  /** Of its template, begun by it or by hand, and an agent could not finish it. */
  readonly failedTask: Task | undefined;
  readonly onAction: (action: RowAction) => void;
}

export function AutomationRow(props: RowProps) {
  const { project, automation, own, hasFailed, failedTask, onAction } = props;
  const texts = useTexts();
  const { t } = texts;
  const { userId } = useAccount();
  const now = useNow();
  const { id, title, ownerId, ownerName, runMode, editable, active, check, schedule } = automation;
  // Undefined when the owner is not among the project's members; the cell then shows the name from
  // the automation without a mark.
  const owner = project.members.find((member) => member.id === ownerId);
  const { go } = useNavigation();
  const state = stateOf({ automation, own, hasFailed, hasFailedTask: failedTask !== undefined, userId }, t);
  // Stays undefined both when the automation does not run and when its schedule has no further
  // time. The cell then falls back to the words for meetings or to a dash.
  const [next] = state.runs ? nextRuns(automation, now, 1) : [];
  const isAfterMeeting = state.runs && schedule.kind === 'after_meeting';
  // Used only for an automation without a check; otherwise the mode of the check is what stands
  // below the title.
  const kind = automation.templateKind === 'workflow_template' ? 'workflow' : 'task';
  const Open = editable ? Pencil : Eye;
  return (
    <tr data-automation={id}>
      <th scope="row" className={css.title}>
        {title}
        <small>{t(`automations.modes.${check?.mode ?? kind}`)}</small>
      </th>
      <td className={css.runner}>
        {runMode === 'each_member' ? (
          <span>
            <Users size={16} strokeWidth={1.75} aria-hidden="true" />
            {t('chats.approval.eachMember')}
          </span>
        ) : (
          <span>
            {owner && <PersonMark person={owner} />}
            {ownerName}
          </span>
        )}
      </td>
      <td className={css.schedule}>{scheduleText(automation, texts)}</td>
      <td className={css.next}>
        {next ? momentText(next, now, texts) : isAfterMeeting ? t('automations.afterNextMeeting') : '–'}
      </td>
      <td className={css.state}>
        <Pill tone={state.tone} {...(state.icon && { icon: state.icon })}>
          {state.text}
        </Pill>
        {failedTask && (
          <LinkButton
            className={css.open}
            title={failedTask.title}
            onClick={() => go({ view: 'tasks', taskId: failedTask.id })}
          >
            {t('taskAgent.openTask')}
          </LinkButton>
        )}
      </td>
      <td className={css.actions}>
        <div>
          <IconButton
            small
            icon={Open}
            label={t('common.pair', {
              label: t(editable ? 'automations.edit' : 'automations.look'),
              value: title,
            })}
            onClick={() => onAction(editable ? 'edit' : 'look')}
          />
          {editable && (
            <MoreMenu>
              <MenuItem icon={Eye} onSelect={() => onAction('look')}>
                {t('automations.look')}
              </MenuItem>
              <MenuItem icon={active ? Pause : Play} onSelect={() => onAction('switch')}>
                {t(active ? 'automations.switchOff' : 'automations.switchOn')}
              </MenuItem>
              {project.kind === 'shared' && (
                <MenuItem icon={Users} onSelect={() => onAction('runner')}>
                  {t('automations.runner.title')}
                </MenuItem>
              )}
              <MenuLine />
              <MenuItem icon={Trash2} critical onSelect={() => onAction('delete')}>
                {t('common.delete')}
              </MenuItem>
            </MoreMenu>
          )}
        </div>
      </td>
    </tr>
  );
}

/**
 * The tone and the next run are independent: an automation whose last run failed is critical and
 * can still have a next run.
 */
interface State {
  readonly tone: Tone;
  readonly icon?: LucideIcon;
  readonly text: string;
  /** Whether it has a next run. */
  readonly runs: boolean;
}

interface Signs extends Pick<RowProps, 'automation' | 'own' | 'hasFailed'> {
  readonly hasFailedTask: boolean;
  readonly userId: string;
}

/**
 * The first sign that holds decides, so the order of the tests is the order of importance: off, no
 * template, failed run, repeatedly failing check, undecided or declined runner, failed task, a few
 * failed checks, on. An automation that is switched off therefore shows as off even if its last
 * run failed.
 */
function stateOf({ automation, own, hasFailed, hasFailedTask, userId }: Signs, t: Translate): State {
  const { active, runnerApprovals, templateSnapshot, check } = automation;
  // Without `as const` the tone would widen to a plain string and no longer fit the State type.
  const critical = (text: string, runs: boolean) =>
    ({ tone: 'critical', icon: CircleAlert, text, runs }) as const;
  if (!active) return { tone: 'quiet', text: t('projects.off'), runs: false };
  if (!templateSnapshot) return critical(t('automations.states.noTemplate'), false);
  // The device's own list, which serves offline, knows only the member's approval.
  const runners = runnerApprovals?.runners ?? (own?.approval ? [{ ...own.approval, userId, name: '' }] : []);
  // No runner on record means that nobody's approval holds it back; otherwise one approved runner
  // is enough. With one approved and one waiting this is true, although the state below still
  // tells of the waiting one.
  const runs = runners.length === 0 || runners.some(({ state }) => state === 'approved');
  if (hasFailed) return critical(t('automations.states.failed'), runs);
  // The count from the member's own computer goes before the one on the automation. Where neither
  // has a check the count is 0, which passes both tests below.
  const failedChecks = (own?.check ?? check)?.consecutiveFailures ?? 0;
  if (failedChecks >= AUTOMATION_CHECK_ALERT_FAILURES) {
    return critical(t('automations.states.checkFails'), runs);
  }
  // Waiting goes before declined: with one runner waiting and two declined, the text is about the
  // waiting one and names nobody else.
  for (const state of ['waiting', 'declined'] as const) {
    const undecided = runners.filter((runner) => runner.state === state);
    if (undecided.length === 0) continue;
    // Tells the text whether the member looking at the row is among these runners, so that it can
    // address them.
    const you = undecided.some((runner) => runner.userId === userId);
    const names = undecided.map(({ name }) => name);
    return { tone: 'warning', icon: Hand, text: runnerApprovalRowText({ you, state, names }, t), runs };
  }
  if (hasFailedTask) return critical(t('automations.states.taskFailed'), runs);
  // Reached only with fewer failures than the alert limit. If the limit were 3, one or two
  // failures would give this warning, and the third the critical state above.
  if (failedChecks > 0) {
    return { tone: 'warning', icon: CircleAlert, text: t('automations.states.checkFailed'), runs };
  }
  return { tone: 'success', icon: Check, text: t('projects.on'), runs };
}
