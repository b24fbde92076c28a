import type { Fault } from '../data/outcome.ts';
import type { Translate } from '../i18n/texts.ts';

const KNOWN_FAULTS = ['offline', 'auth_expired', 'invalid_argument'] as const;

/** The words for what can go wrong anywhere. A view has its own for what is about its subject. */
export function commonFaultText(t: Translate, fault: Fault | 'saved'): string {
  return t(`common.faults.${KNOWN_FAULTS.find((known) => known === fault) ?? 'unknown'}`);
}
