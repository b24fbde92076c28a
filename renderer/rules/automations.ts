import type { AutomationApprovalState } from '../../main/contracts/automations/approval.ts';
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
