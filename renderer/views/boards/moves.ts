import { compareCards } from '../../../main/contracts/boards/card-order.ts';
import { ListenerSet } from '../../../main/contracts/values/listeners.ts';
import type { ProductMethods } from '../../../bridge/desktop-api.ts';
import { Intents } from '../../data/intent.ts';
import { settle, type Fault } from '../../data/outcome.ts';
import type { Readings } from '../../data/readings.ts';
import { moveEffects, type MoveEffects } from './move-effects.ts';
import { itemRequest, type Card } from './requests.ts';

/** A card that shows in another stage than the board has told of so far. */
interface Move {
  readonly card: Card;
  readonly stateId: string;
}
export type Moves = ReadonlyMap<string, Move>;

type Confirm = (effects: MoveEffects) => Promise<boolean>;

const NO_MOVES: Moves = new Map();

/** Moves items at once on the screen, and back when that was refused. */
export class BoardMoves {
  readonly #methods: ProductMethods;
  readonly #readings: Readings;
  readonly #listeners = new ListenerSet<null>();
  readonly #intents = new Intents();
  #moves: Moves = NO_MOVES;

  constructor(methods: ProductMethods, readings: Readings) {
    this.#methods = methods;
    this.#readings = readings;
  }

  readonly get = (): Moves => this.#moves;
  readonly subscribe = (listener: () => void): (() => void) => this.#listeners.add(listener);

  /** Returns why the move failed; null when it was made or declined. */
  async move(card: Card, stateId: string, confirm: Confirm): Promise<Fault | null> {
    const { workflowId } = card;
    if (this.#moves.has(workflowId)) return null;
    this.#show(new Map(this.#moves).set(workflowId, { card, stateId }));
    const fault = await this.#send(card, stateId, confirm);
    // Also after a refusal: it may mean that the board shows something old.
    await this.#readings.reloadAll('workflowBoards.request');
    const rest = new Map(this.#moves);
    rest.delete(workflowId);
    this.#show(rest);
    return fault;
  }

  async #send(
    { workflowId, stateId: shown }: Card,
    stateId: string,
    confirm: Confirm,
  ): Promise<Fault | null> {
    const read = await settle(this.#methods['workflowBoards.request'](itemRequest(workflowId)));
    if (!read.ok) return read.fault === 'saved' ? null : read.fault;
    const item = read.value.context;
    if (!item) return 'not_found';
    if (item.stateId !== shown) return 'conflict';
    const workflow = await settle(this.#methods['workflows.load']({ workflowId }));
    if (!workflow.ok) return workflow.fault === 'saved' ? null : workflow.fault;
    if (!(await confirm(moveEffects(item, workflow.value.nodes, stateId)))) return null;
    const { revision, data } = item;
    const request = {
      action: 'move',
      workflowId,
      before: { revision, stateId: item.stateId, data },
      stateId,
      takeover: false,
      resetRouteBacks: true,
    } as const;
    const outcome = await this.#intents
      .of(workflowId)
      .carryOut(request, (id) => settle(this.#methods['workflowBoards.request'](request, id)));
    return outcome.ok || outcome.fault === 'saved' ? null : outcome.fault;
  }

  #show(moves: Moves): void {
    this.#moves = moves.size === 0 ? NO_MOVES : moves;
    this.#listeners.notify(null);
  }
}

/** The cards of a stage with those that are on their way to it and without those that leave it. */
export function cardsInStage(stateId: string, listed: readonly Card[], moves: Moves): readonly Card[] {
  const arriving = [...moves.values()].filter((move) => move.stateId === stateId).map(({ card }) => card);
  const staying = listed.filter(({ workflowId }) => !moves.has(workflowId));
  if (arriving.length === 0) return staying.length === listed.length ? listed : staying;
  return [...staying, ...arriving].toSorted(compareCards);
}
