/*
 * Finds out why an answer is not whole and says so below it, with a button to go on where there is
 * one. `Ending` takes an error code from the newest message or, for the last answer, from the live
 * run, and `faultOf` turns it and the circumstances into a text key or null. `GoOn` then continues
 * after a quota limit or sends a new prompt, both through the chat's outbox. `RunFailure` and
 * `lastFailure` put the same code table to use for a task's run, where the history may have to be
 * loaded first.
 */
import { CircleAlert, CircleStop } from 'lucide-react';
import { useEffect } from 'react';
import type { HarnessSessionId } from '../../../../main/contracts/harness/identifiers.ts';
import type { HarnessMessage } from '../../../../main/contracts/harness/messages.ts';
import type { HarnessSession } from '../../../../main/contracts/harness/sessions.ts';
import { blockingQuotas } from '../../../../main/contracts/usage/blocking.ts';
import { useCell, useCellValue } from '../../../data/cell.ts';
import { useNow } from '../../../data/now.ts';
import { useTexts } from '../../../i18n/context.tsx';
import type { PlainTextKey } from '../../../i18n/texts.ts';
import { Button } from '../../../parts/button.tsx';
import { useChatCommands } from '../commands.ts';
import { useLastModel, useModelChoice } from '../composer/models.ts';
import { useChats } from '../state/context.tsx';
import { EMPTY_PROMPT } from '../state/prompts.ts';
import css from './conversation.module.css';
import { isOverflow, textOf, toTurns, withoutVainSummary } from './turns.ts';

/**
 * Several codes share one text. A code without an entry yields undefined, which `faultOf` replaces
 * with a general text and `RunFailure` with its `fallback`. The key type admits null so that a
 * missing code can be looked up without a check of its own; it finds nothing.
 */
const RUN_FAILURE_TEXTS: ReadonlyMap<string | null, PlainTextKey> = new Map([
  ['quota_exceeded', 'chats.run.limit'],
  ['gateway_connection_failed', 'chats.run.connection'],
  ['runtime_authority_changed', 'chats.run.access'],
  ['gateway_authorization_rejected', 'chats.run.access'],
  ['provider_account_unavailable', 'chats.run.provider'],
  ['provider_authorization_rejected', 'chats.run.provider'],
  ['gateway_busy', 'chats.run.busy'],
  ['gateway_rate_limited', 'chats.run.busy'],
  ['model_rate_limited', 'chats.run.busy'],
  ['model_timeout', 'chats.run.timeout'],
  ['model_unavailable', 'chats.run.unavailable'],
  ['gateway_unavailable', 'chats.run.unavailable'],
  ['provider_request_failed', 'chats.run.unavailable'],
  ['model_access_denied', 'chats.run.provider'],
  ['runtime_configuration_changed', 'chats.run.access'],
  ['ContentFilterError', 'chats.run.filtered'],
  ['ContextOverflowError', 'chats.run.overflow'],
  ['StorageFullError', 'common.faults.storage_full'],
  // Of chats on the member's own plan.
  ['usage_limit', 'plans.run.limit'],
  ['not_signed_in', 'plans.run.signedOut'],
  ['tool_missing', 'plans.run.toolMissing'],
  ['shell_missing', 'plans.run.shellMissing'],
  ['provider_unavailable', 'plans.run.unavailable'],
  ['cpu_unsupported', 'plans.failures.cpu-unsupported'],
  ['stalled', 'plans.run.stalled'],
  ['network', 'chats.run.connection'],
  ['session_missing', 'plans.run.conversationMissing'],
  ['context_full', 'chats.run.overflow'],
  ['tools_unavailable', 'plans.run.toolsNotReady'],
  ['store_failed', 'plans.run.notSaved'],
  ['tool_error', 'plans.run.stopped'],
]);

/** For a task whose run failed in this chat: why, in the words of the chat, or `fallback`. */
export function RunFailure({
  sessionId,
  fallback,
}: {
  readonly sessionId: HarnessSessionId;
  readonly fallback: string;
}) {
  const { t } = useTexts();
  const conversation = useChats().conversation(sessionId);
  const { messages, loaded, older } = useCell(conversation.history);
  // Asks for the history only while it is not loaded. With no messages yet, `lastFailure` finds no
  // code, so the fallback stands until they arrive.
  useEffect(() => {
    if (!loaded) void conversation.reload();
  }, [conversation, loaded]);
  const key = lastFailure(messages, older === 'none');
  return key ? t(key) : fallback;
}

/** Why the chat's last answer failed, if its error has a text of its own. */
export function lastFailure(messages: readonly HarnessMessage[], isWhole: boolean) {
  // A prompt and its answer make two turns, so at most two turns mean that the failed answer was
  // the first. The count says this only if the start of the chat is known; with older messages
  // unread, two turns could be the tail of a long chat.
  const isFirst = isWhole && withoutVainSummary(toTurns(messages, null)).length <= 2;
  return failureText(errorOf(messages.at(-1))?.code ?? null, isFirst);
}

/** A chat whose first message is too long for its model has nothing to summarize. */
const failureText = (code: string | null, first: boolean) =>
  first && isOverflow(code) ? 'chats.run.tooSmall' : RUN_FAILURE_TEXTS.get(code);

/**
 * The message's own error wins over its error parts, and of those the last one counts. Undefined
 * for no message, or for one without either.
 */
function errorOf(message: HarnessMessage | undefined) {
  return message?.error ?? message?.parts.findLast((part) => part.kind === 'error');
}

/** What is missing from an answer that the model ended without an error. */
function shortfallOf(messages: readonly HarnessMessage[]): PlainTextKey | null {
  // Tested before emptiness: an answer that spent its whole length on thinking has no text either,
  // but it is reported as too long, not as empty.
  if (messages.at(-1)?.finishReason === 'length') return 'chats.run.tooLong';
  const parts = messages.flatMap((message) => message.parts);
  // A part of another kind, such as a tool call, counts as content even without text. An answer
  // with no parts at all is empty, because `every` holds for an empty list.
  const isEmpty =
    textOf(messages) === '' && parts.every(({ kind }) => kind === 'text' || kind === 'thinking');
  return isEmpty ? 'chats.run.empty' : null;
}

interface Circumstances {
  /**
   * From the newest message's error, or from the run where the message has none.
   */
  readonly code: string | null;
  readonly first: boolean;
  readonly last: boolean;
  /** More is on its way, or in the chat that this one was copied from. */
  readonly isArriving: boolean;
}

/** Why an answer is not whole; null for one that is. */
function faultOf(
  messages: readonly HarnessMessage[],
  { code, first, last, isArriving }: Circumstances,
): PlainTextKey | null {
  // An answer without messages has no `newest`; its state is then undefined, which is not
  // 'complete', so it counts as cut off.
  const newest = messages.at(-1);
  // Without an error, the engine or the application ended in the middle of the answer.
  const isCutOff = newest?.state !== 'complete' || (last && newest.finishReason === 'tool-calls');
  // Asked only of an answer that ended cleanly. The overflow test is needed besides `errorOf`
  // because `code` can come from the run while the message itself carries no error.
  const shortfall = errorOf(newest) || isCutOff || isOverflow(code) ? null : shortfallOf(messages);
  if (shortfall) return shortfall;
  // Without a code, silence is right in two cases: the answer is complete, or it is cut off but
  // the rest is still arriving.
  if (code === null && (!isCutOff || isArriving)) return null;
  // Say the last of several answers is complete with finish reason 'tool-calls', no code, and
  // nothing arriving. It is cut off, has no shortfall and passes the line above; the table knows
  // no null, so the text is 'chats.run.interrupted'. An unlisted code on a message that is not
  // 'interrupted' gives 'chats.run.failed'.
  const isInterrupted = code === null || newest?.state === 'interrupted';
  return failureText(code, first) ?? (isInterrupted ? 'chats.run.interrupted' : 'chats.run.failed');
}

interface EndingProps {
  readonly session: HarnessSession;
  readonly messages: readonly HarnessMessage[];
  /**
   * The answer to the chat's first prompt, which decides between the two overflow texts.
   */
  readonly first: boolean;
  readonly last: boolean;
}

/** Says why an answer is not whole; nothing for one that is. */
export function Ending({ session, messages, first, last }: EndingProps) {
  const { t, date } = useTexts();
  const chats = useChats();
  // Earlier answers select null, so that the error or cancellation of the current run is not laid
  // at their door.
  const run = useCellValue(chats.conversation(session.id).progress, (progress) =>
    last ? progress.run : null,
  );
  const sending = useCellValue(chats.outbox(session.id).sending, ({ active }) => active && last);
  const newest = messages.at(-1);
  // Comes before any search for a fault: a stopped answer is incomplete too and would otherwise be
  // reported as interrupted.
  if (newest?.state === 'cancelled' || run?.status === 'cancelled') {
    return (
      <p className={css.state}>
        <CircleStop size={14} strokeWidth={1.75} aria-hidden="true" />
        {t('chats.stopped')}
      </p>
    );
  }
  const code = errorOf(newest)?.code ?? run?.error?.code ?? null;
  // The answer of the original chat went on; a copy ends where it was made.
  const isCopied = newest !== undefined && newest.createdAt < session.createdAt;
  // A completed run counts as arriving: where the newest message still reads incomplete and there
  // is no code, nothing is shown as interrupted.
  const isArriving = sending || isCopied || run?.status === 'completed';
  const fault = faultOf(messages, { code, first, last, isArriving });
  if (!fault) return null;
  // Read from the message alone, so a limit known only from the run shows no reset time.
  const resetsAt = newest?.error?.planLimit?.resetsAt;
  const reset = resetsAt && new Date(resetsAt);
  // Only the last answer's fault is an alert and can be acted on, and only in an active chat;
  // earlier ones are mere history.
  return (
    <div className={css.failure} role={last ? 'alert' : undefined}>
      <CircleAlert size={16} strokeWidth={1.75} color="var(--critical)" aria-hidden="true" />
      <p>
        {t(fault)}
        {reset && ` ${t('plans.limit.resets', { day: date(reset, 'weekday'), time: date(reset, 'time') })}`}
      </p>
      {last && session.lifecycle === 'active' && (
        <GoOn session={session} messages={messages} limited={code === 'quota_exceeded'} working={sending} />
      )}
    </div>
  );
}

interface GoOnProps extends Omit<EndingProps, 'first' | 'last'> {
  readonly limited: boolean;
  readonly working: boolean;
}

function GoOn({ session, messages, limited, working }: GoOnProps) {
  const { t } = useTexts();
  const chats = useChats();
  const commands = useChatCommands(session);
  const outbox = chats.outbox(session.id);
  // Takes the model from the draft in the message box and the chat's last model, so a choice made
  // there after the failure applies to the new attempt.
  const { choice } = useModelChoice(
    useCellValue(outbox.record, ({ draft }) => draft),
    useLastModel(session),
  );
  const quota = useCell(chats.quota);
  const now = useNow();
  const answer = messages.at(-1);
  // Without a model nothing could be sent, so there is no button.
  if (!choice) return null;

  if (limited && answer) {
    // Judged for the model chosen now, at the time `now`, so the button can come on without a new
    // answer.
    const blocked = blockingQuotas(quota, choice.selectedModelId, 'inference', now.getTime()).length > 0;
    return (
      <Button
        small
        off={blocked}
        working={working}
        onClick={() => void outbox.continueAfterLimit(answer.id, { ...EMPTY_PROMPT, ...choice })}
      >
        {t('chats.limit.continue')}
      </Button>
    );
  }
  // Reads the history at the moment of the click, because the prompt lies outside the answer's own
  // `messages`.
  const tryAgain = async () => {
    const asked = chats
      .conversation(session.id)
      .history.get()
      .messages.findLast(({ role }) => role === 'user');
    // Asked the same again, an agent would repeat the steps that it has taken already, or reach the same limit.
    const hasActed =
      answer?.finishReason === 'length' ||
      messages.some(({ parts }) => parts.some(({ kind }) => kind === 'tool'));
    // An answer that failed before any tool call sends the member's prompt again. One with a tool
    // part, or one that ran out of length, gets the go-on text instead, as does a chat in which no
    // prompt is found.
    const prompt =
      asked && !hasActed
        ? await commands.readPrompt(asked)
        : { ...EMPTY_PROMPT, text: t('chats.goOnPrompt') };
    // `choice` is spread last so that it overrides a model that came with the old prompt. If the
    // prompt cannot be read back, nothing is sent.
    if (prompt) await outbox.send({ ...prompt, ...choice });
  };
  return (
    <Button small working={working} onClick={() => void tryAgain()}>
      {t('common.retry')}
    </Button>
  );
}
