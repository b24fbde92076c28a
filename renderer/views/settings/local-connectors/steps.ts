/*
 * Runs the calls of a connector setup and turns their outcomes into state for a dialog. useSteps
 * wraps each call: it marks the work as running, keeps the last failure and words it for display.
 * useTarget builds on it to load a starting value once on mount and again on request. Failures
 * that involve the cloud also trigger a refresh of the cloud state, which can change the wording
 * afterwards.
 */
import { useEffect, useRef, useState } from 'react';
import type { localConnectorSetupApi } from '../../../../bridge/connector-setup.ts';
import type {
  LocalConnectorSetupFailure,
  LocalConnectorSetupOutcome,
} from '../../../../main/contracts/ipc/connector-setup.ts';
import { useIsCloudUnreachable, useRuntime } from '../../../data/context.tsx';
import { useTexts } from '../../../i18n/context.tsx';
import type { PlainTextKey } from '../../../i18n/texts.ts';

declare global {
  const ostrelLocalConnectorSetup: ReturnType<typeof localConnectorSetupApi>;
}

type Api = typeof ostrelLocalConnectorSetup;
type Outcome<Value> = LocalConnectorSetupOutcome<Value>;

/**
 * The value a setup operation yields on success, taken out of its promise and its outcome.
 */
export type Answer<Step extends keyof Api> =
  Awaited<ReturnType<Api[Step]>> extends Outcome<infer Value> ? Value : never;

const CLOUD_FAILURES = new Set<LocalConnectorSetupFailure>([
  'proposal_failed',
  'shared_login_load_failed',
  'shared_login_save_failed',
]);

function failureKey({ code, issue }: Extract<Outcome<never>, { ok: false }>, offline: boolean): PlainTextKey {
  // Being offline comes first, but only for failures that involve the cloud; a local failure keeps
  // its own text. After that, two issues have a more precise text than their code.
  if (offline && CLOUD_FAILURES.has(code)) return 'connectors.offline';
  if (issue === 'basic_requires_https' || issue === 'too_many_tools')
    return `connectorSetup.failures.${issue}`;
  return `connectorSetup.failures.${code}`;
}

/** Runs one step of a setup at a time, and words its failure. */
export function useSteps() {
  const { t } = useTexts();
  const { cloud } = useRuntime();
  const offline = useIsCloudUnreachable();
  const [working, setWorking] = useState(false);
  const [failure, setFailure] = useState<Extract<Outcome<never>, { ok: false }> | null>(null);
  const run = async <Value>(step: () => Promise<Outcome<Value>>): Promise<Outcome<Value>> => {
    setWorking(true);
    setFailure(null);
    // A rejected promise becomes an ordinary failure, so working is reset and callers only have to
    // check ok.
    const outcome = await step().catch(
      () => ({ ok: false, code: 'unexpected_status', issue: null }) as const,
    );
    setWorking(false);
    if (outcome.ok) return outcome;
    setFailure(outcome);
    // The code does not say whether the cloud refused or is out of reach; a refresh finds out.
    if (CLOUD_FAILURES.has(outcome.code)) void cloud.refresh();
    return outcome;
  };
  // The failure is kept as data and worded on each render. With proposal_failed, the text changes
  // to the offline one as soon as the refresh reports the cloud unreachable.
  return { run, working, refusal: failure && t(failureKey(failure, offline)), clear: () => setFailure(null) };
}

/** Loads what a dialog starts from. */
export function useTarget<Value>(load: () => Promise<Outcome<Value>>) {
  const { run, refusal } = useSteps();
  const [target, setTarget] = useState<Value | null>(null);
  // The ref keeps the function of the first render, so a different load passed later is not picked
  // up. A dialog for another target has to mount anew.
  const reload = useRef(async () => {
    const outcome = await run(load);
    // A failed reload leaves the earlier target in place and shows only in refusal.
    if (outcome.ok) setTarget(outcome.value);
  });
  useEffect(() => void reload.current(), []);
  return { target, refusal, reload: () => void reload.current() };
}
