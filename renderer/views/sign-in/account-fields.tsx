/*
 * Provides the password, name and email fields of the account forms. The text of each lives in the
 * form above: it comes in as value and goes back on each input. Each field brings its label and
 * the autocomplete hint that lets browsers and password managers fill it in.
 */
import { Eye, EyeOff } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { useTexts } from '../../i18n/context.tsx';
import { IconButton } from '../../parts/button.tsx';
import { TextField } from '../../parts/field.tsx';

interface PasswordFieldProps {
  readonly value: string;
  readonly onChange: (value: string) => void;
  /** A password that is being chosen, not remembered. */
  readonly fresh?: boolean;
  readonly autoFocus?: boolean;
  readonly aside?: ReactNode;
}

/**
 * fresh switches the hint to new-password, so that a password manager offers a new password
 * instead of filling in the stored one, and adds the note on choosing one.
 */
export function PasswordField({ value, onChange, fresh, autoFocus, aside }: PasswordFieldProps) {
  const { t } = useTexts();
  // Kept only here, so the password is hidden again whenever the field mounts anew. The icon and
  // the label name what a click will do, not the present state.
  const [shown, setShown] = useState(false);
  const Icon = shown ? EyeOff : Eye;
  return (
    <TextField
      large
      required
      label={t('signIn.password')}
      type={shown ? 'text' : 'password'}
      autoComplete={fresh ? 'new-password' : 'current-password'}
      autoFocus={autoFocus}
      value={value}
      onChange={(event) => onChange(event.currentTarget.value)}
      {...(fresh && { note: t('signIn.newPasswordNote') })}
      aside={aside}
      trailing={
        <IconButton
          small
          icon={Icon}
          label={t(shown ? 'signIn.hidePassword' : 'signIn.showPassword')}
          onClick={() => setShown(!shown)}
        />
      }
    />
  );
}

interface TextProps {
  readonly value: string;
  readonly onChange: (value: string) => void;
}

/** The name of a new account, where its form begins. */
export function NameField({ value, onChange }: TextProps) {
  // Takes the focus on mount, so no other field of the same form should ask for it. Typing stops
  // at 120 characters.
  const { t } = useTexts();
  return (
    <TextField
      large
      required
      autoFocus
      label={t('signIn.name')}
      autoComplete="name"
      maxLength={120}
      value={value}
      onChange={(event) => onChange(event.currentTarget.value)}
    />
  );
}

/**
 * The hint is username, not email, because the address is what the member signs in with; password
 * managers then store it together with the password.
 */
export function EmailField({ value, onChange, autoFocus }: TextProps & { readonly autoFocus?: boolean }) {
  const { t } = useTexts();
  return (
    <TextField
      large
      required
      label={t('signIn.email')}
      type="email"
      autoComplete="username"
      autoFocus={autoFocus}
      value={value}
      onChange={(event) => onChange(event.currentTarget.value)}
    />
  );
}
