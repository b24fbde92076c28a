/*
 * Leads the member through the questions of one request, a step at a time, and sends all the
 * answers together at the end. Replies live in a draft tied to the request, while the current
 * step, the running action and the error are local. Each change writes a new reply into the draft,
 * and the same helper that builds the final answers also decides whether the member may go on.
 * Answering and dismissing both clear the draft on success and then tell the parent.
 */
import { CircleQuestionMark } from 'lucide-react';
import { useId, useRef, useState, type SyntheticEvent } from 'react';
import { z } from 'zod';
import { QUESTION_TEXT_MAX_LENGTH } from '../../../../main/contracts/chat/question-text.ts';
import {
  MAX_QUESTION_OPTIONS,
  type HarnessQuestionRequest,
} from '../../../../main/contracts/harness/questions.ts';
import { ipcFailure, ipcSuccess } from '../../../../main/contracts/ipc/envelope.ts';
import { useDraft } from '../../../app/drafts.tsx';
import { useKept } from '../../../data/kept.tsx';
import { useTexts } from '../../../i18n/context.tsx';
import { Button } from '../../../parts/button.tsx';
import { FaultLine } from '../../../parts/fault-line.tsx';
import { focusSoon } from '../../../parts/focus.ts';
import { answerQuestion } from '../../../rules/chats.ts';
import { useChats } from '../state/context.tsx';
import { failureKey } from '../state/failures.ts';
import { CardFrame, type CardProps } from './card-frame.tsx';
import css from './dock.module.css';

/**
 * The draft store gets this schema along with the key, so its shape and that of the stored replies
 * have to change together.
 */
const ReplySchema = z.object({
  chosen: z.array(z.string()),
  /** The member's own words. */
  own: z.string(),
});
const RepliesSchema = z.array(ReplySchema);
type Reply = z.infer<typeof ReplySchema>;

/**
 * One object serves every unanswered question, so replies must be replaced and not changed in
 * place.
 */
const NO_REPLY: Reply = { chosen: [], own: '' };

function answersOf({ chosen, own }: Reply = NO_REPLY): string[] {
  // The member's own words come last and the cut keeps the end of the list. If the choices already
  // fill the limit, the first chosen option gives way and the written answer stays.
  return [...chosen, ...(own.trim() === '' ? [] : [own.trim()])].slice(-MAX_QUESTION_OPTIONS);
}

export function QuestionCard({ wait: request, onAnswered, onFold }: CardProps<HarnessQuestionRequest>) {
  const { t } = useTexts();
  const { relay, waits } = useChats();
  const { questionId, sessionId, questions } = request;
  const answering = useKept('questions-being-answered', () => new Set<string>());
  // The key holds the question's id, so each request has a draft of its own, with one reply per
  // question at the start.
  const replyDraft = useDraft(`question:${questionId}`, RepliesSchema, () => questions.map(() => NO_REPLY));
  const replies = replyDraft.draft;
  // The step is not part of the draft: a card that is folded and opened again starts at the first
  // question, with the replies still filled in.
  const [step, setStep] = useState(0);
  const [working, setWorking] = useState<'answer' | 'dismiss' | null>(null);
  const [error, showError] = useState<string | null>(null);
  const form = useRef<HTMLFormElement>(null);
  // Radio buttons that share a name exclude one another, and an id unique to this card keeps them
  // apart from other groups on the page.
  const name = useId();
  const question = questions[step];
  // This comes after all the hooks, because React needs them called in the same order on every
  // render.
  if (!question) return null;

  const reply = replies[step] ?? NO_REPLY;
  const isLast = step === questions.length - 1;
  // with() returns a copy and throws if the index is out of range, so the draft must hold an entry
  // for the current step.
  const setReply = (next: Reply) => replyDraft.setDraft(replies.with(step, next));
  const choose = (label: string, checked: boolean) => {
    // Removing the label first prevents duplicates. With A and B chosen, checking A again gives B,
    // A; unchecking it gives B.
    const others = reply.chosen.filter((one) => one !== label);
    // For a single choice an option and the member's own words exclude each other: picking an
    // option empties the text here, and typing clears the option in the field's handler.
    setReply(
      question.multiple
        ? { ...reply, chosen: checked ? [...others, label] : others }
        : { chosen: [label], own: '' },
    );
  };
  const goTo = (next: number) => {
    setStep(next);
    // The options are keyed by step and so are built anew; waiting a frame lets the search find
    // the next question's input instead of the old one.
    requestAnimationFrame(() => focusSoon(() => form.current?.querySelector('input')));
  };

  const submit = async (event: SyntheticEvent) => {
    event.preventDefault();
    // The check is repeated here because the form's submit handler, not the button, starts the
    // work, and a second submit must not run beside the first.
    if (answersOf(reply).length === 0 || working) return;
    // Before the last question, submitting just moves on. As each step needs an answer to be
    // passed, no reply is empty when all of them are sent.
    if (!isLast) return goTo(step + 1);
    setWorking('answer');
    const answered = await answerQuestion(
      request,
      replies.map((one) => answersOf(one)),
      t('chats.failures.unknown'),
      {
        answering,
        showError,
        // This inner callback clears the draft and settles the wait. The prop of the same name is
        // called further down, after answerQuestion has reported success.
        onAnswered: () => {
          replyDraft.clearDraft();
          waits.settle(sessionId, questionId);
        },
        async respond(response) {
          const result = await relay.call('questions.respond', response);
          if (result.ok) return ipcSuccess(null);
          // After a refusal the waits are loaded again before the failure is returned, so the dock
          // can catch up with the session's current state.
          await waits.reload(sessionId);
          // An invalid request gets a text of its own here; the other codes share the general
          // failure texts.
          return ipcFailure(
            'internal-error',
            t(result.code === 'invalid-request' ? 'chats.composer.secret' : failureKey(result.code)),
          );
        },
      },
    );
    setWorking(null);
    if (answered) onAnswered();
  };
  const dismiss = async () => {
    setWorking('dismiss');
    const dismissed = await waits.dismiss(request);
    setWorking(null);
    // The draft is cleared only after a successful dismissal, so a failed one leaves the replies
    // in place beside the error.
    if (dismissed.ok) {
      replyDraft.clearDraft();
      onAnswered();
    } else showError(t(failureKey(dismissed.code)));
  };

  return (
    <CardFrame
      icon={CircleQuestionMark}
      heading={question.question}
      aside={
        questions.length > 1 ? t('chats.question.progress', { step: step + 1, count: questions.length }) : ''
      }
      onFold={onFold}
    >
      <form ref={form} className={css.form} onSubmit={(event) => void submit(event)}>
        <div
          key={step}
          role={question.multiple ? 'group' : 'radiogroup'}
          aria-label={question.header}
          className={css.options}
        >
          {question.options.map(({ label, description }, index) => (
            <label key={index} className={css.option}>
              <input
                type={question.multiple ? 'checkbox' : 'radio'}
                name={name}
                checked={reply.chosen.includes(label)}
                onChange={({ currentTarget }) => choose(label, currentTarget.checked)}
              />
              <span>
                {label} {description && <small>{description}</small>}
              </span>
            </label>
          ))}
          {question.allowCustomAnswer && (
            <input
              aria-label={t('chats.question.own')}
              placeholder={t('chats.question.own')}
              maxLength={QUESTION_TEXT_MAX_LENGTH}
              value={reply.own}
              className={css.own}
              onChange={({ currentTarget }) =>
                setReply({ chosen: question.multiple ? reply.chosen : [], own: currentTarget.value })
              }
            />
          )}
        </div>
        <div className={css.buttons}>
          <Button
            small
            type="submit"
            look="filled"
            off={answersOf(reply).length === 0}
            working={working === 'answer'}
          >
            {t(isLast ? 'chats.question.answer' : 'chats.question.next')}
          </Button>
          {step > 0 && (
            <Button small onClick={() => goTo(step - 1)}>
              {t('common.back')}
            </Button>
          )}
          <Button small look="quiet" working={working === 'dismiss'} onClick={() => void dismiss()}>
            {t('chats.question.dismiss')}
          </Button>
        </div>
      </form>
      {replyDraft.draftWarning}
      {error && <FaultLine>{error}</FaultLine>}
    </CardFrame>
  );
}
