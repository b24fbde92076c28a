/*
 * Turns a fault into text: the four in OWN_FAULTS have wording of their own for boards, others,
 * 'saved' included, get the common one.
 */
import type { Fault } from '../../data/outcome.ts';
import type { Translate } from '../../i18n/texts.ts';
import { commonFaultText } from '../../rules/faults.ts';

const OWN_FAULTS = ['conflict', 'forbidden', 'not_found', 'failed_precondition'] as const;

export function boardFaultText(t: Translate, fault: Fault | 'saved'): string {
  const own = OWN_FAULTS.find((candidate) => candidate === fault);
  return own ? t(`boards.faults.${own}`) : commonFaultText(t, fault);
}
