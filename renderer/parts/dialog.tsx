import { Dialog as Layer, DialogHeading, type DialogProps as LayerProps } from '@ariakit/react/dialog';
import { useState, type ComponentProps, type CSSProperties, type ReactNode } from 'react';
import { useIsShown } from '../data/shown.ts';
import { useTexts } from '../i18n/context.tsx';
import { Button } from './button.tsx';
import { classes } from './classes.ts';
import css from './dialog.module.css';
import { FaultLine } from './fault-line.tsx';
import { RecoveryStrip } from './recovery.tsx';
import { findNotices, useToast } from './toasts.tsx';

interface DialogProps {
  readonly title: string;
  readonly width?: number;
  /** Stays a card in a narrow window instead of filling it. */
  readonly short?: boolean;
  /** A click beside it does not close it: the member may only be coming back from another window. */
  readonly persistent?: boolean;
  readonly onClose: () => void;
  readonly className?: string | undefined;
  readonly children: ReactNode;
}

/** A menu goes with the click that opens a dialog, and could not take the focus back. */
function buttonOfMenu(): HTMLElement | null {
  const menu = document.activeElement?.closest('[role=menu]');
  return menu ? document.querySelector<HTMLElement>(`[aria-controls="${CSS.escape(menu.id)}"]`) : null;
}

interface DialogLayerProps extends Omit<
  LayerProps,
  'open' | 'backdrop' | 'style' | 'width' | 'hideOnInteractOutside'
> {
  readonly width?: number | undefined;
  readonly hideOnInteractOutside?: boolean;
}

/** What asked for the focus with `autoFocus` has it by now, and keeps it. */
const hasNoFocus = (first: HTMLElement | null) =>
  !first?.closest('[role=dialog]')?.contains(document.activeElement);

/** The second click of a double click on the button that opened the dialog falls beside it. */
const isSecondClick = (event: object) => 'detail' in event && Number(event.detail) > 1;

/**
 * A layer over the dimmed window. It is there as long as it is rendered; Escape asks to close it. A dialog that is not
 * laid out as usual has its own heading in it, and a `RecoveryStrip`.
 */
export function DialogLayer({ width, className, hideOnInteractOutside = true, ...props }: DialogLayerProps) {
  const [finalFocus] = useState(buttonOfMenu);
  return (
    <Layer
      open
      {...(finalFocus && { finalFocus })}
      autoFocusOnShow={hasNoFocus}
      {...props}
      hideOnInteractOutside={hideOnInteractOutside && ((event) => !isSecondClick(event))}
      getPersistentElements={findNotices}
      backdrop={<div className={css.backdrop} />}
      className={classes(css.dialog, className)}
      style={width === undefined ? {} : ({ '--dialog-width': `${width}px` } as CSSProperties)}
    />
  );
}

export function Dialog({ title, width, short, persistent, onClose, className, children }: DialogProps) {
  return (
    <DialogLayer
      width={width}
      hideOnInteractOutside={!persistent}
      className={classes(short && css.short, className)}
      onClose={onClose}
    >
      <DialogHeading className={css.title}>{title}</DialogHeading>
      <RecoveryStrip />
      {children}
    </DialogLayer>
  );
}

export const DialogText = ({ children }: { readonly children: ReactNode }) => (
  <p className={css.text}>{children}</p>
);

/** The refusal that a dialog shows. Whoever has closed it by then would take it for done, and is told by a toast. */
export function useRefusal() {
  const isShown = useIsShown();
  const toast = useToast();
  const [refusal, setRefusal] = useState<string | null>(null);
  const refuse = (text: string | null) => {
    if (text === null || isShown()) setRefusal(text);
    else toast({ tone: 'critical', text });
  };
  return [refusal, refuse] as const;
}

/** Why something was not done; nothing without a reason. */
export const Refusal = ({ text }: { readonly text: string | null }) =>
  text !== null && <FaultLine>{text}</FaultLine>;

/**
 * Runs what a dialog asks for, and then closes it. While there is a reason why it could not be done, the dialog stays and
 * shows that.
 */
export function useDialogAction(onClose: () => void) {
  const isShown = useIsShown();
  const [working, setWorking] = useState(false);
  const [refusal, setRefusal] = useRefusal();
  /** The action returns the reason, or null once it is done. */
  const run = async (action: () => Promise<string | null>): Promise<boolean> => {
    if (working) return false;
    setWorking(true);
    const reason = await action();
    setWorking(false);
    setRefusal(reason);
    if (reason === null && isShown()) onClose();
    return reason === null;
  };
  return { run, working, refusal, setRefusal };
}

/** For a dialog with a submit button, which Enter in a field presses too. */
export function DialogForm({ onSubmit, ...props }: ComponentProps<'form'>) {
  return (
    <form
      {...props}
      className={css.form}
      onSubmit={(event) => {
        event.preventDefault();
        onSubmit?.(event);
      }}
    />
  );
}

/** One of them leaves the dialog. The mark says so, or a hidden button in English would be added for it. */
export const DialogActions = ({ children }: { readonly children: ReactNode }) => (
  <div className={css.actions} data-dialog-dismiss>
    {children}
  </div>
);

interface ConfirmationProps {
  readonly title: string;
  readonly text: string;
  readonly action: string;
  /** Replaces "Cancel" where that could be mistaken for the action. */
  readonly decline?: string;
  readonly critical?: boolean;
  readonly children?: ReactNode;
  /** The dialog stays open and shows the sentence when the answer is one. */
  readonly onConfirm: () => Promise<string | null> | void;
  readonly onClose: () => void;
}

/** Asks before something that cannot be taken back; the focus starts on the choice that changes nothing. */
export function Confirmation({
  title,
  text,
  action,
  decline,
  critical,
  children,
  onConfirm,
  onClose,
}: ConfirmationProps) {
  const { t } = useTexts();
  const { run, working, refusal } = useDialogAction(onClose);
  return (
    <Dialog title={title} width={420} short onClose={onClose}>
      <DialogText>{text}</DialogText>
      {children}
      <Refusal text={refusal} />
      <DialogActions>
        <Button look="quiet" autoFocus onClick={onClose}>
          {decline ?? t('common.cancel')}
        </Button>
        <Button
          look={critical ? 'criticalFilled' : 'filled'}
          working={working}
          onClick={() => void run(async () => (await onConfirm()) ?? null)}
        >
          {action}
        </Button>
      </DialogActions>
    </Dialog>
  );
}
