import type { Fault } from '../../data/outcome.ts';
import type { Translate } from '../../i18n/texts.ts';

const TOLD_APART = [
  'offline',
  'conflict',
  'forbidden',
  'not_found',
  'auth_expired',
  'failed_precondition',
  'invalid_argument',
] as const;

export function boardFaultText(t: Translate, fault: Fault | 'saved'): string {
  const known = TOLD_APART.find((candidate) => candidate === fault);
  return t(`boards.faults.${known ?? 'unknown'}`);
}
