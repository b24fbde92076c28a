/*
 * Draws the fields of a login and turns what was typed into one that can be sent. The parent holds
 * the text and gets a new copy of it on each change. `secret` serves as token or as password,
 * depending on the kind. The username field and `loginOf` share the colon check, so a login that
 * shows this fault does not count as complete.
 */
import type { z } from 'zod';
import type { LocalConnectorSharedLoginInputSchema } from '../../../../main/contracts/ipc/connector-setup.ts';
import { useTexts } from '../../../i18n/context.tsx';
import { TextField } from '../../../parts/field.tsx';

export const LOGIN_KINDS = ['windows', 'basic', 'bearer', 'api_key', 'none'] as const;
export type LoginKind = (typeof LOGIN_KINDS)[number];

export interface TypedLogin {
  readonly username: string;
  readonly secret: string;
}

/**
 * Unlike the `Login` of the dialog, this one carries its kind.
 */
type Login = z.infer<typeof LocalConnectorSharedLoginInputSchema>;

export const EMPTY_LOGIN: TypedLogin = { username: '', secret: '' };

/** Null while something is missing. */
export function loginOf(kind: Exclude<LoginKind, 'none'>, typed: TypedLogin): Login | null {
  if (kind === 'bearer' || kind === 'api_key') {
    // Spaces and line breaks easily come along when a token is pasted. Spaces alone count as
    // missing.
    const token = typed.secret.trim();
    return token ? { kind, token } : null;
  }
  const username = typed.username.trim();
  // The password is not trimmed, since spaces may belong to it: " user " with " x " gives the
  // username "user" and the password " x ".
  return username && typed.secret && !hasColon(kind, typed)
    ? { kind, username, password: typed.secret }
    : null;
}

function hasColon(kind: LoginKind, { username }: TypedLogin): boolean {
  // Basic authentication joins name and password with a colon and splits at the first one: "a:b"
  // with "c" would arrive as the name "a" with the password "b:c".
  return kind === 'basic' && username.includes(':');
}

interface LoginFieldsProps {
  readonly kind: LoginKind;
  readonly value: TypedLogin;
  readonly locked: boolean;
  readonly onChange: (value: TypedLogin) => void;
}

export function LoginFields({ kind, value, locked, onChange }: LoginFieldsProps) {
  const { t } = useTexts();
  if (kind === 'none') return null;
  const isToken = kind === 'bearer' || kind === 'api_key';
  return (
    <>
      {!isToken && (
        <TextField
          label={t('connectors.login.username')}
          {...(kind === 'windows' && { note: t('connectors.login.domain') })}
          fault={hasColon(kind, value) ? t('connectors.login.colon') : null}
          autoComplete="off"
          spellCheck={false}
          maxLength={256}
          readOnly={locked}
          value={value.username}
          onChange={({ currentTarget }) => onChange({ ...value, username: currentTarget.value })}
        />
      )}
      <TextField
        label={t(isToken ? 'connectors.login.token' : 'signIn.password')}
        type="password"
        autoComplete="off"
        maxLength={isToken ? 4096 : 1024}
        readOnly={locked}
        value={value.secret}
        onChange={({ currentTarget }) => onChange({ ...value, secret: currentTarget.value })}
      />
    </>
  );
}
