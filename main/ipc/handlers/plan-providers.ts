import { PLAN_PROVIDERS_IPC } from '../../contracts/ipc/channels.ts';
import { parsePlanProvidersRequest, type PlanProvidersRequest } from '../../contracts/ipc/plan-providers.ts';
import type { PlanProvidersView } from '../../contracts/ipc/plan-view.ts';
import type { Source } from '../../contracts/values/listeners.ts';
import { deadlineSignal } from '../../support/deadline.ts';
import type { WindowChannels } from './channels.ts';

const DEADLINE_MS = 60_000;

/** The vendors' own agents that run on a plan of the member. Every request answers with the view after it. */
export interface PlanProviders {
  handle(request: PlanProvidersRequest, signal: AbortSignal): Promise<PlanProvidersView>;
  readonly subscribe: Source<PlanProvidersView>;
}

export function servePlanProviders(channels: WindowChannels, providers: PlanProviders): void {
  channels.serve(PLAN_PROVIDERS_IPC.request, parsePlanProvidersRequest, (request) =>
    providers.handle(request, deadlineSignal(DEADLINE_MS)),
  );
  channels.follow(PLAN_PROVIDERS_IPC.changed, (listener) => providers.subscribe(listener));
}
