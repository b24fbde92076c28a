/*
 * Registers one handler for each setup step in the contract's table, and one more to discard a
 * setup. A step's request is parsed by that step's schema, run under a deadline and folded into an
 * outcome, so its failure comes back as data. Discarding takes no such path: what it throws leaves
 * the handler.
 */
import { LOCAL_CONNECTOR_SETUP_CHANNELS } from '../../contracts/ipc/channels.ts';
import {
  LOCAL_CONNECTOR_SETUP_STEPS as STEPS,
  LocalConnectorSetupDiscardSchema,
  LocalConnectorSetupError,
  type LocalConnectorSetupOutcome,
  type LocalConnectorSetupSteps,
} from '../../contracts/ipc/connector-setup.ts';
import { deadlineSignal } from '../../support/deadline.ts';
import type { WindowChannels } from './channels.ts';

const SETUP_DEADLINE_MS = 60_000;
const SHARED_LOGIN_DEADLINE_MS = 90_000;

type Step = keyof LocalConnectorSetupSteps;

/** Sets up connectors whose calls run on the members' own computers, step by step. */
export type LocalConnectorSetup = {
  /**
   * The loop below calls `setup[step]` by the table's own key, so a step added to the contract
   * needs a method of the same name here.
   */
  readonly [Name in Step]: (
    request: ReturnType<LocalConnectorSetupSteps[Name]['request']['parse']>,
    signal: AbortSignal,
  ) => Promise<ReturnType<LocalConnectorSetupSteps[Name]['result']['parse']>>;
} & { discard(setupId: string): void };

export function serveConnectorSetup(channels: WindowChannels, setup: LocalConnectorSetup): void {
  for (const step of Object.keys(STEPS) as Step[]) {
    const { channel, request } = STEPS[step];
    const deadline = step === 'saveSharedLogin' ? SHARED_LOGIN_DEADLINE_MS : SETUP_DEADLINE_MS;
    // Each step takes what its own schema reads; the compiler cannot follow that through the loop.
    const run = (value: unknown, signal: AbortSignal) => setup[step](value as never, signal);
    // Parsing runs inside the function given to `outcomeOf`, so a request that the schema refuses
    // also becomes a failed outcome. The signal is made afresh for each call.
    channels.handlePlainly(channel, (value) =>
      outcomeOf(async () => run(request.parse(value), deadlineSignal(deadline))),
    );
  }
  channels.handlePlainly(LOCAL_CONNECTOR_SETUP_CHANNELS.discard, (value) => {
    setup.discard(LocalConnectorSetupDiscardSchema.parse(value).setupId);
  });
}

async function outcomeOf(step: () => Promise<unknown>): Promise<LocalConnectorSetupOutcome<unknown>> {
  try {
    return { ok: true, value: await step() };
  } catch (error) {
    return error instanceof LocalConnectorSetupError
      ? { ok: false, code: error.code, issue: error.issue }
      : { ok: false, code: 'unexpected_status', issue: null };
  }
}
