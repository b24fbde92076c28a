/*
 * Shows a run of agent steps as a list whose finished entries can fold into one summary line. The
 * list works out a state for each step and hands it, with the step, to the component for its kind:
 * tool call, thinking or helper. Each of these turns its data into a label, a detail and optional
 * content, and all end in the same line component, which draws the state and does the unfolding.
 * Whether the run is folded and whether a line is open are kept separately, in local state.
 */
import { Bot, Brain, ChevronRight, Hand, ListChecks, type LucideIcon } from 'lucide-react';
import { memo, useRef, useState, type ReactNode } from 'react';
import { useSettings } from '../../../app/settings.tsx';
import { useCellValue } from '../../../data/cell.ts';
import { useTexts } from '../../../i18n/context.tsx';
import type { PlainTextKey } from '../../../i18n/texts.ts';
import { LinkButton } from '../../../parts/button.tsx';
import { classes } from '../../../parts/classes.ts';
import { Link } from '../../../parts/markdown/links.tsx';
import { useNarrow } from '../../../parts/narrow.ts';
import { Spinner } from '../../../parts/spinner.tsx';
import { durationText } from '../../../rules/durations.ts';
import { useChats, useOpenChat } from '../state/context.tsx';
import { FileChips } from './files.tsx';
import {
  briefLabel,
  browserOperation,
  outsideFile,
  stateOf,
  subjectOf,
  TOLD_ELSEWHERE,
  toolIcon,
  toolLabel,
  withAttachmentName,
  type StepState,
} from './step-words.ts';
import css from './steps.module.css';
import type { PartOf, Step } from './turns.ts';

/** More steps than these are folded even while the agent works. */
const MAX_OPEN_STEPS = 6;
/** A shorter one says nothing. */
const MIN_DURATION_MS = 2000;

interface StepsProps {
  /**
   * Compared one by one by identity before rendering, so a changed step must arrive as a new
   * object; a new array of the same objects renders nothing again.
   */
  readonly steps: readonly Step[];
  readonly live: boolean;
  /** The agent goes on when the member has answered. */
  readonly waiting?: boolean;
}

/** A run of steps on the agent's thread. Finished ones fold into one line; what runs or went wrong stays in view. */
export const Steps = memo(
  function Steps({ steps, live, waiting = false }: StepsProps) {
    const { t } = useTexts();
    const narrow = useNarrow();
    const [unfolded, setUnfolded] = useState(false);
    // Goes by the derived state, not the step's own: a shell call that completed with a failed
    // exit counts as failed and so stays in view.
    const done = steps.filter((step) => stateOf(step, live, waiting) === 'completed');
    // Five finished steps stay open in a live run on a wide window, where folding starts at seven.
    // In a narrow window or an ended run it starts at three.
    const folds = done.length > (live && !narrow ? MAX_OPEN_STEPS : 2);
    // Unfolding brings back all steps in their original order, beneath the summary line.
    const shown = folds && !unfolded ? steps.filter((step) => !done.includes(step)) : steps;
    // What was remembered has a card of its own.
    const subjects = done.flatMap((step) =>
      step.kind === 'tool' && !step.memoryFact ? briefLabel(withAttachmentName(step), t) : [],
    );
    return (
      <ul aria-label={t('chats.steps.label')}>
        {folds && (
          <li className={css.step}>
            <button
              type="button"
              aria-expanded={unfolded}
              className={css.line}
              onClick={() => setUnfolded(!unfolded)}
            >
              <ListChecks size={16} strokeWidth={1.75} aria-hidden="true" />
              <span className={css.label}>{t('chats.steps.done', { count: done.length })}</span>
              <span className={css.detail}>{[...new Set(subjects)].slice(0, MAX_OPEN_STEPS).join(', ')}</span>
              <ChevronRight size={14} strokeWidth={1.75} aria-hidden="true" className={css.chevron} />
            </button>
          </li>
        )}
        {shown.map((step) => {
          const state = stateOf(step, live, waiting);
          if (step.kind === 'tool') return <ToolStep key={step.id} part={step} state={state} />;
          if (step.kind === 'thinking') return <ThinkingStep key={step.id} part={step} state={state} />;
          return <SubagentStep key={step.id} part={step} state={state} />;
        })}
      </ul>
    );
  },
  (before, after) =>
    before.live === after.live &&
    before.waiting === after.waiting &&
    before.steps.length === after.steps.length &&
    before.steps.every((step, index) => step === after.steps[index]),
);

interface StepProps<Kind extends Step['kind']> {
  readonly part: PartOf<Kind>;
  readonly state: StepState;
}

/**
 * Encodes segment by segment so that the separators survive, and turns backslashes into slashes:
 * "/tmp/a b#1.txt" becomes "/tmp/a%20b%231.txt".
 */
const fileHref = (place: string) => place.split(/[\\/]/).map(encodeURIComponent).join('/');

function ToolStep({ part: given, state }: StepProps<'tool'>) {
  const { t } = useTexts();
  const part = withAttachmentName(given);
  const { attachments, error, inputSummary, issues = [], searchProgress, scriptCalls = [] } = part;
  const isUnanswered = state === 'unanswered';
  // An unanswered call shows a note that it may have been done, in place of any output. An empty
  // shell output does not fall back to the summary, because only null and undefined do.
  const output = isUnanswered ? t('chats.steps.mayBeDone') : (part.shellOutput ?? part.outputSummary);
  const label = toolLabel(part, state, t);
  // True only if the input summary is one of the known browser labels. The step's label then
  // already says it, so the subject and the input entry are both left out.
  const isBrowsing = part.nativeTool === 'browser' && browserOperation(part) !== undefined;
  // These summaries only name or count the parameters; a card or the dock says what the call did.
  const saysNothing =
    isBrowsing || part.source === 'ostrel_product' || TOLD_ELSEWHERE.test(part.nativeTool ?? '');
  const subject = saysNothing ? undefined : subjectOf(part);
  const searched =
    state === 'running' &&
    searchProgress &&
    t('chats.steps.searched', { count: searchProgress.filesSearched });
  // A waiting step other than the question itself is held up until the member answers, and its
  // detail says so instead of giving search progress.
  const isAhead = state === 'waiting' && part.nativeTool !== 'question';
  const progress = isAhead ? t('chats.steps.afterAnswer') : searched;
  // For an unanswered call, the error and the failed issues are withheld, since they would
  // contradict the note that it may have been done; skipped issues remain. A refused call omits
  // its error because the outcome beside the label tells it. An issue without a label borrows the
  // step's.
  const facts: readonly (readonly [PlainTextKey, string | null])[] = [
    ['chats.steps.input', isBrowsing ? null : inputSummary],
    [
      'chats.steps.calls',
      scriptCalls
        .map(({ displayName, count }) => (count ? `${displayName} × ${count}` : displayName))
        .join('\n'),
    ],
    ['chats.steps.output', output],
    ['chats.steps.error', state === 'refused' || isUnanswered ? null : error],
    [
      'chats.steps.issues',
      issues
        .filter(({ status }) => !isUnanswered || status === 'skipped')
        .map((issue) =>
          t('common.pair', { label: issue.label ?? label, value: t(`chats.steps.${issue.status}`) }),
        )
        .join('\n'),
    ],
  ];
  // Drops null, undefined and empty texts. If nothing is left, the line gets no content and cannot
  // be unfolded.
  const known = facts.filter(([, text]) => text);
  const outside = outsideFile(part);
  return (
    <StepLine
      icon={toolIcon(part)}
      label={label}
      detail={[part.connectorBranding?.label, subject, progress].filter(Boolean).join(' · ')}
      state={state}
    >
      {known.length > 0 && (
        <>
          <dl className={css.facts}>
            {known.map(([key, text]) => (
              <div key={key}>
                <dt>{t(key)}</dt>
                <dd tabIndex={0}>{text}</dd>
              </div>
            ))}
          </dl>
          <div className={css.files}>
            <FileChips files={attachments} />
            {outside && <Link href={fileHref(outside)}>{outside}</Link>}
          </div>
        </>
      )}
    </StepLine>
  );
}

function ThinkingStep({ part: { text, startedAt, completedAt }, state }: StepProps<'thinking'>) {
  const { t, numbers } = useTexts();
  // Until the settings are there, the text stays hidden. Text of nothing but white space counts as
  // none.
  const showsText = useSettings().settings?.showReasoningText === true && /\S/.test(text);
  // A missing timestamp gives 0, which falls below the minimum and shows no duration; 1999 ms
  // shows none either, 2000 ms does.
  const elapsed = startedAt && completedAt ? Date.parse(completedAt) - Date.parse(startedAt) : 0;
  return (
    <StepLine
      icon={Brain}
      label={t(state === 'running' ? 'chats.steps.thinking' : 'chats.steps.thought')}
      detail={elapsed >= MIN_DURATION_MS ? durationText(elapsed, numbers, t) : ''}
      state={state}
      openAtFirst
    >
      {showsText && <p className={css.thinking}>{text}</p>}
    </StepLine>
  );
}

function SubagentStep({ part: { description, childSessionId }, state }: StepProps<'subagent'>) {
  const { t } = useTexts();
  const openChat = useOpenChat();
  // Hooks must run on every render, so a helper without a chat still does the lookup, with a
  // fallback key.
  const childState = useCellValue(
    useChats().directory.state,
    ({ sessions }) => sessions.get(childSessionId ?? '')?.state,
  );
  // A background helper counts as running even after the run that started it has ended, so a
  // failure of its own chat has to override that here. Other states of that chat change nothing.
  const shown = state === 'running' && childState === 'failed' ? 'failed' : state;
  return (
    <StepLine icon={Bot} label={t('chats.steps.subagent')} detail={description} state={shown}>
      <p className={css.thinking}>
        {description}{' '}
        {childSessionId && (
          <LinkButton onClick={() => openChat(childSessionId)}>{t('chats.steps.openSubagent')}</LinkButton>
        )}
      </p>
    </StepLine>
  );
}

interface StepLineProps {
  readonly icon: LucideIcon;
  readonly label: string;
  readonly detail: string;
  readonly state: StepState;
  readonly openAtFirst?: boolean;
  /** What the step unfolds to, if anything. */
  readonly children: ReactNode;
}

/**
 * Draws the line shared by all kinds of step. With content it is a button that folds and unfolds;
 * without, a plain row holding the same words.
 */
function StepLine({ icon: Icon, label, detail, state, openAtFirst = false, children }: StepLineProps) {
  const { t } = useTexts();
  // The prop sets only the first value. A thinking step that starts without text is already open,
  // so text that arrives later shows at once.
  const [open, setOpen] = useState(openAtFirst);
  const item = useRef<HTMLLIElement>(null);
  const toggle = () => {
    setOpen(!open);
    // What opens at the lower edge would otherwise stay out of sight. The list has measured it after a frame.
    const show = () => item.current?.scrollIntoView({ block: 'nearest' });
    // Here "open" still has its value from before the click, so scrolling happens on opening only.
    // The item may be gone two frames later, hence the optional call.
    if (!open) requestAnimationFrame(() => requestAnimationFrame(show));
  };
  const ShownIcon = state === 'waiting' ? Hand : Icon;
  const words = (
    <>
      {state === 'running' ? <Spinner /> : <ShownIcon size={16} strokeWidth={1.75} aria-hidden="true" />}
      <span className={css.label}>{label}</span>
      <span className={css.detail}>{detail}</span>
      {(state === 'failed' || state === 'unanswered' || state === 'cancelled' || state === 'refused') && (
        <span className={css.outcome}>{t(`chats.steps.${state}`)}</span>
      )}
    </>
  );
  return (
    <li ref={item} className={classes(css.step, css[state])}>
      {children ? (
        <button type="button" aria-expanded={open} className={css.line} onClick={toggle}>
          {words}
          <ChevronRight size={14} strokeWidth={1.75} aria-hidden="true" className={css.chevron} />
        </button>
      ) : (
        <div className={css.line}>{words}</div>
      )}
      {open && children}
    </li>
  );
}
