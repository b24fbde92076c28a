// What the Email and Calendar pages share: calls of the service, and readings that follow its changes.
import { useCallback, useEffect, useEffectEvent, useState } from 'react';
import { EVENT_OUTCOME_UNKNOWN, SEND_OUTCOME_UNKNOWN } from '../../../main/contracts/mail/failures.ts';
import type { MailCalendarMethods } from '../../../main/contracts/mail/methods.ts';
import type { MailCalendarChange } from '../../../main/contracts/mail/notices.ts';
import { obstacleIn } from '../../../main/contracts/product/local-obstacles.ts';
import { PRODUCT_DATA_UNAVAILABLE } from '../../../main/contracts/product/messages.ts';
import { RecentMap } from '../../../main/contracts/values/recent-map.ts';
import { Cell, useCell } from '../../data/cell.ts';
import { useRuntime } from '../../data/context.tsx';
import { useKept } from '../../data/kept.tsx';
import { settlePlain, type Fault } from '../../data/outcome.ts';
import type { PlainTextKey, Translate } from '../../i18n/texts.ts';

export type Scope = MailCalendarChange['scope'];
type Method = keyof MailCalendarMethods;
type ResultOf<Name extends Method> = ReturnType<MailCalendarMethods[Name]['result']>;

interface CallFailure {
  readonly ok: false;
  readonly fault: Fault | 'saved';
  /** The provider's own words, or the service's. */
  readonly message: string;
}
type CallOutcome<Value> = { readonly ok: true; readonly value: Value } | CallFailure;
export type Call = <Name extends Method>(
  method: Name,
  input?: object,
) => Promise<CallOutcome<ResultOf<Name>>>;

const MAX_KEPT_READINGS = 60;

const FAULT_TEXTS: Partial<Readonly<Record<CallFailure['fault'], PlainTextKey>>> = {
  offline: 'mail.faults.offline',
  failed_precondition: 'mail.faults.notConnected',
  forbidden: 'mail.faults.blocked',
  incompatible: 'mail.faults.unsupported',
  not_found: 'mail.faults.gone',
  conflict: 'mail.faults.busy',
};

export function failureText({ fault, message }: CallFailure, t: Translate): string {
  if (message === SEND_OUTCOME_UNKNOWN) return t('mail.outbox.interrupted');
  if (message === EVENT_OUTCOME_UNKNOWN) return t('calendar.mayBeCreated');
  const obstacle = obstacleIn(message);
  const key = obstacle ? (`common.faults.${obstacle}` as const) : FAULT_TEXTS[fault];
  if (key) return t(key);
  // Some providers answer with a web page or a record in place of words.
  const saysNothing = message === '' || message === PRODUCT_DATA_UNAVAILABLE || /^[<{]/.test(message);
  return saysNothing ? t('mail.faults.unknown') : t('mail.faults.refused', { reason: message });
}

export function useCall(): Call {
  const { desktop, cloud } = useRuntime();
  return useCallback(
    async (method, input) => {
      const reply = await settlePlain(desktop.mail.invoke(method, input ?? null));
      if (!reply.ok) return { ok: false, fault: reply.fault, message: '' };
      const result = reply.value;
      if (result.ok) return { ok: true, value: result.value as ResultOf<typeof method> };
      if (result.issue === 'offline') cloud.refreshThrottled();
      return { ok: false, fault: result.issue, message: result.message };
    },
    [desktop, cloud],
  );
}

/** Counts the changes of a page's data. All of its readings are read again at each. */
export const useRevision = (scope: Scope) => useKept(`${scope}:revision`, () => new Cell(0));

export interface Loaded<Value> {
  /** What was last read under this key; it stays while something newer is on its way, and when that fails. */
  readonly value: Value | undefined;
  readonly failure: CallFailure | null;
  readonly reload: () => void;
}

export function useLoaded<Value>(
  scope: Scope,
  key: string,
  load: () => Promise<CallOutcome<Value>>,
): Loaded<Value> {
  const revision = useCell(useRevision(scope));
  const kept = useKept(`${scope}:readings`, () => new RecentMap<unknown>(MAX_KEPT_READINGS));
  const [attempt, setAttempt] = useState(0);
  const [last, setLast] = useState<{ key: string; value: Value | undefined; failure: CallFailure | null }>();
  const read = useEffectEvent(load);
  useEffect(() => {
    let wanted = true;
    void (async () => {
      let outcome = await read();
      // The service replaces a damaged store when a reading meets the damage, and the next one fetches the mail anew.
      if (!outcome.ok && outcome.message === PRODUCT_DATA_UNAVAILABLE) outcome = await read();
      if (!wanted) return;
      if (outcome.ok) kept.touch(key, outcome.value);
      else if (['not_found', 'forbidden', 'failed_precondition'].includes(outcome.fault)) kept.delete(key);
      setLast({ key, value: kept.get(key) as Value | undefined, failure: outcome.ok ? null : outcome });
    })();
    return () => void (wanted = false);
  }, [kept, key, revision, attempt]);
  const reload = useCallback(() => setAttempt((count) => count + 1), []);
  const shown = last?.key === key ? last : { value: kept.get(key) as Value | undefined, failure: null };
  return { value: shown.value, failure: shown.failure, reload };
}

export function useServiceReading<Name extends Method>(scope: Scope, method: Name, input?: object) {
  const call = useCall();
  return useLoaded(scope, JSON.stringify([method, input]), () => call(method, input));
}
