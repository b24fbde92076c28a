/*
 * Builds the steps that a connector dialog shows, all on top of one form. StepForm lays out its
 * content, the refusal and the buttons, and decides when a submit counts. LoadingStep and DoneStep
 * are fixed uses of it, one for waiting or retrying, one for a closing message. No step keeps
 * state of its own: progress and refusal come in as props and choices go out through callbacks.
 */
import { useEffect, useRef, type ReactNode } from 'react';
import { useTexts } from '../../../i18n/context.tsx';
import { Button } from '../../../parts/button.tsx';
import { DialogActions, DialogForm, DialogText, Refusal } from '../../../parts/dialog.tsx';
import { focusSoon } from '../../../parts/focus.ts';
import { SkeletonRows } from '../../../parts/states.tsx';
import css from './local-connectors.module.css';

interface StepFormProps {
  /** The filled button. Without it the form can only be left. */
  readonly action?: string | undefined;
  readonly leave: string;
  /**
   * False turns the filled button off and makes a submit do nothing; leaving stays possible.
   */
  readonly ready?: boolean;
  /**
   * Blocks both buttons, so a step cannot be left while its work is running.
   */
  readonly working?: boolean;
  readonly refusal?: string | null;
  readonly onSubmit?: () => unknown;
  readonly onLeave: () => void;
  readonly children?: ReactNode;
}

/** One step of a dialog. It takes the focus, since the button that led here is gone. */
export function StepForm(props: StepFormProps) {
  const { action, leave, ready = true, working = false, refusal = null, onSubmit, onLeave, children } = props;
  const form = useRef<HTMLFormElement>(null);
  // Runs on mount only, so a step that replaces another must mount anew to get the focus. The
  // query returns the first match in document order, not in selector order: an editable input in
  // the content wins over the buttons below it, and without inputs or buttons in the content the
  // leave button gets the focus.
  useEffect(
    () => focusSoon(() => form.current?.querySelector<HTMLElement>('input:not([readonly]), button')),
    [],
  );
  return (
    <DialogForm
      ref={form}
      onSubmit={() => {
        // The same conditions as on the button, repeated here because a form can also be submitted
        // with the Enter key.
        if (ready && !working) onSubmit?.();
      }}
    >
      {children}
      <Refusal text={refusal} />
      <DialogActions>
        <Button look="quiet" off={working} onClick={onLeave}>
          {leave}
        </Button>
        {action && (
          <Button type="submit" look="filled" off={!ready} working={working}>
            {action}
          </Button>
        )}
      </DialogActions>
    </DialogForm>
  );
}

interface LoadingStepProps {
  readonly refusal: string | null;
  readonly onRetry: () => void;
  readonly onClose: () => void;
}

/**
 * The refusal doubles as the state: null means still loading, with a skeleton and Retry off; a
 * text means the load failed and Retry submits.
 */
export function LoadingStep({ refusal, onRetry, onClose }: LoadingStepProps) {
  const { t } = useTexts();
  return (
    <StepForm
      action={t('common.retry')}
      leave={t('common.close')}
      ready={refusal !== null}
      refusal={refusal}
      onSubmit={onRetry}
      onLeave={onClose}
    >
      {refusal === null && <SkeletonRows count={3} />}
    </StepForm>
  );
}

/**
 * Passes no action, so closing is the only way on. The alert role has the text read out when it
 * appears.
 */
export function DoneStep({ text, onClose }: { readonly text: string; readonly onClose: () => void }) {
  const { t } = useTexts();
  return (
    <StepForm leave={t('common.close')} onLeave={onClose}>
      <div role="alert">
        <DialogText>{text}</DialogText>
      </div>
    </StepForm>
  );
}

/** A control that names itself only to screen readers, with its label in sight. */
export function Labelled({ label, children }: { readonly label: string; readonly children: ReactNode }) {
  // The visible label is hidden from screen readers, which would otherwise read the name twice.
  return (
    <div className={css.labelled}>
      <span aria-hidden="true">{label}</span>
      {children}
    </div>
  );
}
