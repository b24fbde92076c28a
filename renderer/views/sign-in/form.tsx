import { useEffect, useId, useRef, useState, type FormEvent, type ReactNode } from 'react';
import { useTexts } from '../../i18n/context.tsx';
import { Button, LinkButton } from '../../parts/button.tsx';
import css from './sign-in.module.css';

interface AuthFormProps {
  readonly title: string;
  readonly text?: string;
  readonly submit?: string;
  /** Carries the step out; answers one sentence when it did not work. */
  readonly onSubmit?: () => Promise<string | null>;
  /** What went wrong before anything was typed here. */
  readonly fault?: string | null;
  readonly onBack?: () => void;
  readonly backLabel?: string;
  readonly children?: ReactNode;
  /** Stands below the button. */
  readonly after?: ReactNode;
}

/** One step on the way in: all of them look alike and stand in the same place. */
export function AuthForm({
  title,
  text,
  submit,
  onSubmit,
  fault,
  onBack,
  backLabel,
  children,
  after,
}: AuthFormProps) {
  const { t } = useTexts();
  const titleId = useId();
  const [working, setWorking] = useState(false);
  const [refusal, setRefusal] = useState<string | null>(null);
  const heading = useRef<HTMLHeadingElement>(null);
  // A step that only waits has no field to begin in, and the control that led to it has gone.
  useEffect(() => {
    if (document.activeElement === document.body) heading.current?.focus();
  }, [title]);
  const send = async (event: FormEvent) => {
    event.preventDefault();
    if (working || !onSubmit) return;
    setWorking(true);
    setRefusal(null);
    setRefusal(await onSubmit());
    setWorking(false);
  };
  const sentence = refusal ?? fault;
  return (
    <form className={css.form} aria-labelledby={titleId} onSubmit={(event) => void send(event)}>
      <div className={css.head} aria-live="polite">
        <h1 ref={heading} id={titleId} className={css.title} tabIndex={-1}>
          {title}
        </h1>
        {text && <p>{text}</p>}
      </div>
      {children}
      {sentence && (
        <p className={css.fault} role="alert">
          {sentence}
        </p>
      )}
      {submit && (
        <Button type="submit" look="filled" className={css.wide} working={working} autoFocus={!children}>
          {submit}
        </Button>
      )}
      {after}
      {onBack && (
        <p className={css.others}>
          <LinkButton onClick={onBack}>{backLabel ?? t('common.back')}</LinkButton>
        </p>
      )}
    </form>
  );
}
