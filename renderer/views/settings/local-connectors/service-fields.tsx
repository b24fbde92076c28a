/*
 * Draws the fields for a service's address and login, and turns what was typed into a connect
 * request. The caller holds the typed value and passes it to connectRequest, whose null answer
 * means that the form cannot be submitted yet.
 */
import { API_KEY_HEADER_NAME } from '../../../../main/contracts/connectors/definition-shape.ts';
import { useTexts } from '../../../i18n/context.tsx';
import { TextField } from '../../../parts/field.tsx';
import { Select } from '../../../parts/menu.tsx';
import {
  LOGIN_KINDS,
  LoginFields,
  loginOf,
  type LoginKind,
  type TypedLogin,
} from '../connectors/login-fields.tsx';
import { Labelled } from './step-form.tsx';

/**
 * Raw text as typed, spaces included; trimming happens only when the request is built, so it does
 * not disturb the typing.
 */
export interface TypedService {
  readonly address: string;
  readonly kind: LoginKind;
  readonly headerName: string;
  readonly login: TypedLogin;
}

/**
 * Lower case is used for the test alone. ' X-Api-Key ' is tested as 'x-api-key' but sent as
 * 'X-Api-Key'.
 */
const isHeaderName = (name: string) => API_KEY_HEADER_NAME.test(name.trim().toLowerCase());

/** Null while something is missing. */
export function connectRequest({ address, kind, headerName, login: typed }: TypedService) {
  const serviceAddress = address.trim();
  // Kind 'none' has nothing to type, so it skips loginOf and the address alone is enough.
  const login = kind === 'none' ? { kind } : loginOf(kind, typed);
  if (!serviceAddress || !login) return null;
  // The header name matters for API keys only. A bad one left over from an earlier choice of kind
  // does not block the other kinds.
  if (login.kind !== 'api_key') return { serviceAddress, login };
  return isHeaderName(headerName)
    ? { serviceAddress, login: { ...login, headerName: headerName.trim() } }
    : null;
}

interface ServiceFieldsProps {
  readonly value: TypedService;
  /** The connector exists, so only the login itself can be typed. */
  readonly fixed: boolean;
  /**
   * Set while a step is working, and covers all fields. In contrast, fixed covers address, kind
   * and header name but leaves the login open.
   */
  readonly locked: boolean;
  readonly onChange: (value: TypedService) => void;
}

export function ServiceFields({ value, fixed, locked, onChange }: ServiceFieldsProps) {
  const { t } = useTexts();
  const { address, kind, headerName, login } = value;
  return (
    <>
      <TextField
        label={t('connectorSetup.address')}
        placeholder="https://erp.example.com/odata"
        spellCheck={false}
        maxLength={2048}
        readOnly={locked || fixed}
        value={address}
        onChange={({ currentTarget }) => onChange({ ...value, address: currentTarget.value })}
      />
      <Labelled label={t('connectorSetup.loginKind')}>
        <Select
          label={t('connectorSetup.loginKind')}
          value={kind}
          off={locked || fixed}
          options={LOGIN_KINDS.map((each) => ({ value: each, label: t(`connectorSetup.kinds.${each}`) }))}
          onChange={(chosen) => onChange({ ...value, kind: chosen })}
        />
      </Labelled>
      {kind === 'api_key' && (
        <TextField
          label={t('connectorSetup.header')}
          fault={isHeaderName(headerName) ? null : t('connectorSetup.headerFault')}
          spellCheck={false}
          maxLength={64}
          readOnly={locked || fixed}
          value={headerName}
          onChange={({ currentTarget }) => onChange({ ...value, headerName: currentTarget.value })}
        />
      )}
      <LoginFields
        kind={kind}
        value={login}
        locked={locked}
        onChange={(typed) => onChange({ ...value, login: typed })}
      />
    </>
  );
}
