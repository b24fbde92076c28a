import { z } from 'zod';
import { LOCAL_CONNECTOR_SETUP_CHANNELS } from '../main/contracts/ipc/channels.ts';
import {
  LOCAL_CONNECTOR_SETUP_STEPS as STEPS,
  LocalConnectorSetupDiscardSchema,
  LocalConnectorSetupFailureSchema,
  type LocalConnectorSetupOutcome,
  type LocalConnectorSetupSteps,
} from '../main/contracts/ipc/connector-setup.ts';
import type { Messaging } from './ipc.ts';

type Step = keyof LocalConnectorSetupSteps;

/** The steps by which an administrator sets up a connector that runs on the members' own computers. */
type LocalConnectorSetupApi = {
  readonly [Name in Step]: (
    request: z.input<LocalConnectorSetupSteps[Name]['request']>,
  ) => Promise<LocalConnectorSetupOutcome<z.output<LocalConnectorSetupSteps[Name]['result']>>>;
} & { readonly discard: (setupId: string) => Promise<void> };

/** A setup that fails answers why; only a refused request or answer fails the call. */
export function localConnectorSetupApi(messaging: Messaging): LocalConnectorSetupApi {
  const steps = (Object.keys(STEPS) as Step[]).map((name) => {
    const { channel, request, result } = STEPS[name];
    const outcome = z.discriminatedUnion('ok', [
      z.strictObject({ ok: z.literal(true), value: result }),
      LocalConnectorSetupFailureSchema,
    ]);
    const run = async (value: unknown) => outcome.parse(await messaging.ask(channel, request.parse(value)));
    return [name, run];
  });
  return {
    ...(Object.fromEntries(steps) as Omit<LocalConnectorSetupApi, 'discard'>),
    async discard(setupId) {
      const request = LocalConnectorSetupDiscardSchema.parse({ setupId });
      await messaging.ask(LOCAL_CONNECTOR_SETUP_CHANNELS.discard, request);
    },
  };
}
