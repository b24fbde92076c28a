import { MAIL_CALENDAR_LIMITS as LIMITS } from '../../contracts/mail/fields.ts';

/** The normalised form of an absolute address of one of the schemes, without a login in it; else null. */
export function webLink(value: unknown, schemes: readonly string[], maxLength: number): string | null {
  const url = typeof value === 'string' ? URL.parse(value.trim()) : null;
  if (!url || !schemes.includes(url.protocol) || url.username !== '' || url.password !== '') return null;
  return url.href.length <= maxLength ? url.href : null;
}

export function httpsLink(value: unknown, maxLength: number = LIMITS.path): string | null {
  return webLink(value, ['https:'], maxLength);
}
