import type { LucideIcon } from 'lucide-react';
import type { ComponentProps, MouseEvent } from 'react';
import css from './button.module.css';
import { classes } from './classes.ts';
import { Hint } from './hint.tsx';
import { Spinner } from './spinner.tsx';

interface ButtonProps extends Omit<ComponentProps<'button'>, 'disabled'> {
  /** "filled" is for the one step that moves the work on. */
  readonly look?: 'filled' | 'outlined' | 'quiet' | 'critical' | 'criticalFilled';
  readonly small?: boolean;
  /** Off, but still there for the keyboard, so that its hint can say why. */
  readonly off?: boolean;
  /** Shows that the click is being carried out; further ones do nothing. */
  readonly working?: boolean;
}

export function Button({
  look = 'outlined',
  small,
  off,
  working,
  children,
  className,
  onClick,
  ...props
}: ButtonProps) {
  const inactive = off === true || working === true;
  const click = (event: MouseEvent<HTMLButtonElement>) => {
    if (inactive) event.preventDefault();
    else onClick?.(event);
  };
  return (
    <button
      type="button"
      {...props}
      onClick={click}
      aria-disabled={inactive || undefined}
      aria-busy={working || undefined}
      className={classes(css.button, css[look], small && css.small, className)}
    >
      {working && <Spinner />}
      {children}
    </button>
  );
}

interface IconButtonProps extends ButtonProps {
  /** Names the button for those who cannot see the icon, and as its hint. */
  readonly label: string;
  /** One that is drawn in another way is given as the content. */
  readonly icon?: LucideIcon;
}

export function IconButton({
  label,
  icon: Icon,
  look = 'quiet',
  className,
  children,
  ...props
}: IconButtonProps) {
  return (
    <Hint text={label}>
      <Button {...props} look={look} aria-label={label} className={classes(css.icon, className)}>
        {Icon ? <Icon size={16} strokeWidth={1.75} aria-hidden="true" /> : children}
      </Button>
    </Hint>
  );
}

export function LinkButton({ className, ...props }: ComponentProps<'button'>) {
  return <button type="button" {...props} className={classes(css.link, className)} />;
}
