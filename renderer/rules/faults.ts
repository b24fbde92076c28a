import type { Fault } from '../data/outcome.ts';
import type { Translate } from '../i18n/texts.ts';

/** The words for what can go wrong anywhere. A view has its own for what is about its subject. */
export function commonFaultText(t: Translate, fault: Fault | 'saved'): string {
  return t(`common.faults.${fault === 'offline' || fault === 'auth_expired' ? fault : 'unknown'}`);
}
