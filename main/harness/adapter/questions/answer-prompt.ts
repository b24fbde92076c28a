// The answer to a question that the engine no longer waits on, as after its restart.
import { questionAnswersText } from '../../../contracts/chat/question-answers.ts';
import type { HarnessSessionBinding } from '../../../contracts/harness/bindings.ts';
import { OpenCodeHarnessError } from '../../../contracts/harness/failures.ts';
import { HarnessMessageIdSchema } from '../../../contracts/harness/identifiers.ts';
import type { HarnessPromptSnapshot } from '../../../contracts/harness/prompts.ts';
import type { HarnessQuestionRequest } from '../../../contracts/harness/questions.ts';
import { sha256 } from '../../../support/digest.ts';
import type { AdapterContext } from '../context.ts';
import { assertBoundary, unlessNotFound } from '../guards.ts';
import { listAllTransportMessages } from '../messages.ts';
import { sentPrompt } from '../prompts/restore.ts';
import { sendPrompt } from '../prompts/send.ts';

/**
 * Bounds the climb in promptSelection, which reads a whole chat history at each step.
 */
const MAX_ANCESTORS = 32;

export async function answerByPrompt(
  context: AdapterContext,
  binding: HarnessSessionBinding,
  card: HarnessQuestionRequest & { readonly messageId: string },
  answers: readonly (readonly string[])[],
): Promise<void> {
  const { transport } = context;
  const { organizationId, sessionId } = binding;
  const asking = await transport.getMessage({ sessionId, messageId: card.messageId });
  const isAsking =
    asking.id === card.messageId && asking.sessionId === sessionId && asking.role === 'assistant';
  // The parent of the asking message is the prompt whose settings the answer reuses, so a question
  // without one cannot be answered this way.
  assertBoundary(isAsking && asking.parentMessageId);
  const selection = await promptSelection(context, binding, asking.parentMessageId);

  // The same id for every attempt: a repeat finds the message instead of sending it twice.
  const messageId = `msg_${sha256(JSON.stringify([organizationId, sessionId, card.questionId])).slice(0, 26)}`;
  // Answers are matched to questions by position; a question without an entry gets an empty list.
  const text = questionAnswersText(
    card.questions.map(({ question }, index) => ({ question, answers: answers[index] ?? [] })),
  );
  const sent = await unlessNotFound(transport.getMessage({ sessionId, messageId }));
  // A message under this id with another text means that the question was already answered
  // differently. It is refused rather than taken for a repeat.
  if (
    sent &&
    !(sent.role === 'user' && sent.parts.some((part) => part.type === 'text' && part.text === text))
  ) {
    throw new OpenCodeHarnessError('conflict');
  }

  // Read afresh, since a stop may have been recorded during the awaits above. The checks that
  // follow run without a further await, up to the send.
  const { cancelledMessageId } = await context.bindings.require(sessionId);
  if (context.questions.settled(sessionId, card.questionId)) return;
  if (context.turns.isStopping(sessionId) || cancelledMessageId === asking.parentMessageId) {
    throw new OpenCodeHarnessError('conflict');
  }
  // Comes after the stop check, so a repeat for a stopped turn gets the conflict too.
  if (sent) return;
  // The selection is spread first so that the fields below override it. The files of the earlier
  // prompt are emptied, or they would be sent again with the answer.
  await sendPrompt(context, {
    ...selection,
    sessionId,
    messageId,
    text,
    selectedAgent: asking.agentName ?? selection.selectedAgent,
    attachmentHandleIds: [],
    workspaceReferenceIds: [],
  });
}

/** A subagent's prompt names no model: it answers with that of the prompt that started it. */
async function promptSelection(
  context: AdapterContext,
  asking: HarnessSessionBinding,
  promptId: string,
): Promise<HarnessPromptSnapshot> {
  let selection = await sentPrompt(context, asking, HarnessMessageIdSchema.parse(promptId));
  const visited = new Set<string>();
  // Climbs one chat per round until a prompt names a model. For a subagent under chat A, it looks
  // in A for the message whose part started the subagent, then takes the selection of that
  // message's prompt. If A has no such message, the selection stays and the climb goes on to A's
  // parent.
  for (
    let chat = asking;
    !selection.selectedModelId && chat.parentSessionId && visited.size < MAX_ANCESTORS;
  ) {
    const { sessionId: childId } = chat;
    // A chat met twice means that the parent links form a loop.
    assertBoundary(!visited.has(childId));
    visited.add(childId);
    chat = await context.bindings.require(chat.parentSessionId);
    const starting = (await listAllTransportMessages(context, chat.sessionId)).find(
      ({ id, sessionId, parentMessageId, parts }) =>
        parentMessageId !== null &&
        parts.some(
          (part) =>
            part.type === 'subagent' &&
            (part.childSessionId ?? context.observations.childOf(sessionId, id, part.callId)) === childId,
        ),
    );
    if (starting) {
      selection = await sentPrompt(context, chat, HarnessMessageIdSchema.parse(starting.parentMessageId));
    }
  }
  // Reached when the top chat or the limit of 32 came first; without a model nothing is sent.
  if (!selection.selectedModelId) throw new OpenCodeHarnessError('harness_unavailable');
  return selection;
}
