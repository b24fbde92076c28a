/*
 * Puts a fault into words for tasks: the kinds listed here have texts of their own, others get the
 * common ones.
 */
import type { Fault } from '../../data/outcome.ts';
import type { Translate } from '../../i18n/texts.ts';
import { commonFaultText } from '../../rules/faults.ts';

const OWN_FAULTS = ['conflict', 'forbidden', 'not_found'] as const;

export function faultText(t: Translate, fault: Fault): string {
  const own = OWN_FAULTS.find((candidate) => candidate === fault);
  return own ? t(`tasks.faults.${own}`) : commonFaultText(t, fault);
}
