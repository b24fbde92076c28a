import type {
  AutomationApprovalState,
  AutomationCheckConnector,
} from '../../main/contracts/automations/approval.ts';
import type { Translate } from '../i18n/texts.ts';

interface RunnerApprovalRow {
  /** The row is the member's own. */
  readonly you: boolean;
  readonly state: AutomationApprovalState;
  /** The people in that state. */
  readonly names: readonly string[];
}

export function runnerApprovalRowText({ you, state, names }: RunnerApprovalRow, t: Translate): string {
  if (you) return t(`automations.runnerApproval.row.${state === 'waiting' ? 'waitingYou' : 'declinedYou'}`);
  const [name, ...others] = names;
  return name !== undefined && others.length === 0
    ? t(`automations.runnerApproval.row.${state}One`, { name })
    : t(`automations.runnerApproval.row.${state}Many`, { count: names.length });
}

/** What a check can reach, as labelled lines. Every check can read its project's folder and the web. */
export function checkReach(
  connectors: readonly AutomationCheckConnector[],
  t: Translate,
): [string, string][] {
  const nameOf = ({ label }: AutomationCheckConnector) => label ?? t('automations.review.unknownConnector');
  const changed = connectors.filter(({ changes }) => changes).map(nameOf);
  return [
    [
      t('automations.review.reads'),
      [...connectors.map(nameOf), t('automations.review.folderAndWeb')].join('\n'),
    ],
    [t('automations.review.changes'), changed.join('\n') || t('automations.review.noChanges')],
  ];
}
