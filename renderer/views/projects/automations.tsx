/*
 * Lists what starts by itself in one project, with a status pill on each row. The entries come
 * from a single reading keyed by the project, and one row component joins an entry with the
 * signed-in user, the current time and the texts. The pill comes from a plain function without
 * hooks, which looks at runner approvals before it looks at whether the automation is on.
 */
import { Check, Hand, type LucideIcon } from 'lucide-react';
import { useAccount } from '../../app/account.tsx';
import { useReading } from '../../data/context.tsx';
import { useNow } from '../../data/now.ts';
import type { ValueOf } from '../../data/readings.ts';
import { useTexts } from '../../i18n/context.tsx';
import type { Translate } from '../../i18n/texts.ts';
import { Empty, Failure, SkeletonRows } from '../../parts/states.tsx';
import { Pill, type Tone } from '../../parts/status.tsx';
import { runnerApprovalRowText } from '../../rules/automations.ts';
import { momentText } from '../../rules/days.ts';
import { projectFaultText } from './commands.ts';
import css from './project.module.css';

type Automation = ValueOf<'projects.automations'>[number];

/** What starts by itself in one project. */
export function ProjectAutomations({ projectId }: { readonly projectId: string }) {
  const { t } = useTexts();
  const { value, fault, reload } = useReading('projects.automations', { projectId });
  // A value counts before a fault, so rows already read stay on screen when a later read fails.
  // The failure with its retry shows only when there is nothing to list.
  if (!value) {
    return fault ? (
      <Failure title={t('projects.automationsFailed')} text={projectFaultText(t, fault)} onRetry={reload} />
    ) : (
      <SkeletonRows count={4} />
    );
  }
  if (value.length === 0) return <Empty small title={t('projects.noAutomations')} />;
  return (
    <ul>
      {value.map((automation) => (
        <li key={automation.id}>
          <AutomationRow automation={automation} />
        </li>
      ))}
    </ul>
  );
}

function AutomationRow({ automation }: { readonly automation: Automation }) {
  const texts = useTexts();
  const { t } = texts;
  const { userId } = useAccount();
  const now = useNow();
  // The next start is shown only when the automation is active and has a time. One that is off
  // shows none, even if nextRunAt is set.
  const { title, ownerName, runMode, active, nextRunAt } = automation;
  const state = automationState(automation, userId, t);
  return (
    <div className={css.row}>
      <span className={css.name}>
        <span>{title}</span>
        <small>
          {runMode === 'each_member' ? t('projects.eachMember') : t('projects.runsFor', { name: ownerName })}
        </small>
      </span>
      {active && nextRunAt !== null && (
        <span className={css.fact}>
          {t('projects.nextRun', { time: momentText(new Date(nextRunAt), now, texts) })}
        </span>
      )}
      <Pill tone={state.tone} {...(state.icon && { icon: state.icon })}>
        {state.text}
      </Pill>
    </div>
  );
}

interface State {
  readonly tone: Tone;
  /**
   * Left out when the automation is off; the row then passes no icon prop at all.
   */
  readonly icon?: LucideIcon;
  readonly text: string;
}

/** An automation that somebody has yet to approve does not run, whether it is on or off. */
function automationState({ active, runnerApprovals }: Automation, userId: string, t: Translate): State {
  // The order decides: with Ann waiting and Ben declined, the first round returns a text that
  // names Ann alone, and Ben is not mentioned.
  for (const state of ['waiting', 'declined'] as const) {
    // Null approvals count as no runners, so both rounds pass and the on or off state decides.
    const runners = runnerApprovals?.runners.filter((runner) => runner.state === state) ?? [];
    if (runners.length === 0) continue;
    const you = runners.some((runner) => runner.userId === userId);
    const names = runners.map(({ name }) => name);
    return { tone: 'warning', icon: Hand, text: runnerApprovalRowText({ you, state, names }, t) };
  }
  return active
    ? { tone: 'success', icon: Check, text: t('projects.on') }
    : { tone: 'quiet', text: t('projects.off') };
}
