import type { ProductMethods } from '../../../bridge/desktop-api.ts';
import type { WorkflowEntityData } from '../../../main/contracts/boards/definition.ts';
import type { WorkflowBoardRequest } from '../../../main/contracts/boards/requests.ts';
import type { Intent } from '../../data/intent.ts';
import { settle, type Outcome } from '../../data/outcome.ts';
import type { ValueOf } from '../../data/readings.ts';

type Launch = Extract<WorkflowBoardRequest, { readonly action: 'launch' }> & { readonly title: string };

interface Started extends ValueOf<'workflowBoards.request'> {
  /** Set when an earlier try had started the item, under this title, and it lacks what the member changed since. */
  readonly earlierTitle?: string;
}

/** Starts one item, even if the try before went unanswered and the form was changed since. */
export function startItem(
  product: ProductMethods,
  intent: Intent,
  launch: Launch,
  id: string,
): Promise<Outcome<Started>> {
  const request = (payload: WorkflowBoardRequest, commandId: string): Promise<Outcome<Started>> =>
    settle(product['workflowBoards.request'](payload, commandId));
  return intent.create(
    { id, launch },
    {
      send: (sent) => request(sent.launch, sent.id),
      async revise(started, { launch: sent }) {
        // The try before met an item that was on the board already, and started none.
        if (started.identity?.matchedExisting) return request(launch, crypto.randomUUID());
        const earlier = { ok: true, value: { ...started, earlierTitle: sent.title } } as const;
        // Only the values of an item can be changed once it has started.
        if (!started.context || fixedPart(sent) !== fixedPart(launch)) return earlier;
        const patch = changedValues(sent.data, launch.data);
        if (Object.keys(patch).length === 0) return { ok: true, value: started };
        const { workflowId, stateId } = started.context;
        const revised = await request(
          { action: 'entity.patch', workflowId, before: { stateId }, patch },
          crypto.randomUUID(),
        );
        return revised.ok || revised.fault === 'saved' || revised.retryable ? revised : earlier;
      },
    },
  );
}

const fixedPart = ({ title, variables, projectId }: Launch) => JSON.stringify([title, variables, projectId]);

function changedValues(before: WorkflowEntityData, after: WorkflowEntityData) {
  const ids = [...new Set([...Object.keys(before), ...Object.keys(after)])];
  return Object.fromEntries(
    ids
      .map((id) => [id, { before: before[id] ?? null, after: after[id] ?? null }] as const)
      .filter(([, value]) => JSON.stringify(value.before) !== JSON.stringify(value.after)),
  );
}
