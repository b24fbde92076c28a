import { OpenCodeHarnessError } from '../../contracts/harness/failures.ts';
import { isPlanProviderKey, planCliForProvider } from '../../contracts/plans/providers.ts';
import type { TransportPrompt } from '../../harness/engine-transport.ts';
import { raceSignal } from '../../support/wait.ts';
import { emptyRecord, withTurn, type PlanSessionRecord, type StoredMessage } from '../records/record.ts';
import type { Slot } from './chat-work.ts';
import type { PlanContext } from './context.ts';
import { commitRevert } from './history.ts';
import { openReply, promptMessage, timeAfter } from './messages.ts';
import { writeTitle } from './side-calls.ts';
import { PlanTurn, type AdmittedPrompt } from './turn.ts';

/** Returns the member's message once it is stored. Its turn goes on, and fails only in its reply. */
export async function admitPrompt(context: PlanContext, prompt: TransportPrompt): Promise<StoredMessage> {
  const { sessionId, delivery } = prompt;
  if (!isPlanProviderKey(prompt.model.providerId)) throw new OpenCodeHarnessError('engine_locked');
  const record = await context.records.settled(sessionId);
  const running = context.work.turn(sessionId);
  const known = knownMessage(record, prompt, running !== undefined);
  if (known) return known;
  if (running && delivery === 'steer') {
    const steered = await running.steer(prompt);
    if (steered) return steered;
  }
  const admitted = Promise.withResolvers<StoredMessage>();
  context.work
    .run(sessionId, (slot) => takeTurn(context, prompt, slot, admitted.resolve))
    .catch(admitted.reject);
  return admitted.promise;
}

async function takeTurn(
  context: PlanContext,
  prompt: TransportPrompt,
  slot: Slot,
  onAdmitted: (message: StoredMessage) => void,
): Promise<void> {
  // Read only now that the chat is ours: the turn starts from what the one before it left.
  const stored = await context.records.settled(prompt.sessionId);
  const known = knownMessage(stored, prompt, false);
  if (known) return onAdmitted(known);
  // The chat counts as running from here on, though no agent can be steered yet.
  slot.turn = { steer: async () => null };
  const admitted = await storePrompt(context, stored, prompt, slot.abort.signal);
  const turn = new PlanTurn(context, admitted, slot.abort);
  slot.turn = turn;
  context.emitTurnStart(admitted.message, admitted.reply);
  onAdmitted(admitted.message);
  if (!stored) {
    const first = { text: prompt.text, model: context.upstreamModel(prompt.model.modelId) };
    context.work.aside((signal) => writeTitle(context, admitted.record, first, signal));
  }
  await turn.run(() => (slot.turn = undefined)).catch(context.options.onUsageError);
}

/** The stored message when the prompt is a repetition. Refuses a model of the other plan. */
function knownMessage(record: PlanSessionRecord | null, prompt: TransportPrompt, isRunning: boolean) {
  if (!record) return undefined;
  if (record.cli !== planCliForProvider(prompt.model.providerId))
    throw new OpenCodeHarnessError('engine_locked');
  const { messageId, delivery } = prompt;
  const isAnswered = record.messages.some(({ parentMessageId }) => parentMessageId === messageId);
  if (delivery === 'resume' && !isAnswered && !isRunning) return undefined;
  return record.messages.find(({ id }) => id === messageId);
}

async function storePrompt(
  context: PlanContext,
  stored: PlanSessionRecord | null,
  prompt: TransportPrompt,
  signal: AbortSignal,
): Promise<AdmittedPrompt> {
  const { sessionId, messageId, model } = prompt;
  // A prompt that was never answered is resumed under its old id, at the end of the chat.
  const withoutPrompt = (record: PlanSessionRecord) => ({
    ...record,
    messages: record.messages.filter(({ id }) => id !== messageId),
    turns: record.turns.filter((turn) => turn.messageId !== messageId),
  });
  const record = stored
    ? withoutPrompt(await commitRevert(context, stored))
    : emptyRecord(sessionId, planCliForProvider(model.providerId), model.providerId);
  if (!stored) await context.records.create(record);
  const snapshot = await raceSignal(context.snapshot(sessionId), signal).catch(() => null);
  const message = promptMessage(prompt, timeAfter(record.messages, context.now()));
  const reply = openReply(message);
  const entry = { messageId: message.id, vendorSessionId: null, checkpoint: null, snapshot };
  await context.records.update(sessionId, (latest) =>
    withTurn(withoutPrompt(latest), entry, [message, reply]),
  );
  return { record, prompt, message, reply, snapshot };
}
