import type { Texts } from '../../i18n/texts.ts';

/** "Supplier" within a sentence: only German writes its nouns large. */
export function newItemText(
  { t, locale }: Pick<Texts, 't' | 'locale'>,
  entity: string | null | undefined,
): string {
  if (!entity) return t('boards.new');
  const isShort = /^\p{Lu}\p{Lu}/u.test(entity);
  const word =
    locale === 'de' || isShort ? entity : entity.charAt(0).toLocaleLowerCase(locale) + entity.slice(1);
  return t('boards.newItem', { entity: word });
}
