import type { Fault } from '../data/outcome.ts';
import type { Translate } from '../i18n/texts.ts';

const KNOWN_FAULTS = [
  'offline',
  'auth_expired',
  'invalid_argument',
  'storage_full',
  'update_required',
] as const;

/** The words for what can go wrong anywhere. A view has its own for what is about its subject. */
export function commonFaultText(t: Translate, fault: Fault | 'saved'): string {
  if (fault === 'proxy_refuses') return t('shell.proxyRefuses');
  return t(`common.faults.${KNOWN_FAULTS.find((known) => known === fault) ?? 'unknown'}`);
}
