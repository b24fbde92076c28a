const MAX_NAME_LENGTH = 255;

const { compare } = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' });

/** Ignores case and accents. */
export function searchKey(text: string): string {
  return text.normalize('NFKD').replace(/\p{M}/gu, '').toLocaleLowerCase().trim();
}

/** Natural order: "Report 2" comes before "Report 10". */
export function byName(left: { readonly name: string }, right: { readonly name: string }): number {
  return compare(left.name, right.name);
}

export function foldersFirst<Entry extends { readonly name: string; readonly kind: 'file' | 'folder' }>(
  left: Entry,
  right: Entry,
): number {
  return Number(right.kind === 'folder') - Number(left.kind === 'folder') || byName(left, right);
}

/** Whether the window can name it. One name that it cannot would make a whole listing invalid. */
export function isAddressableName(name: string): boolean {
  return name.length <= MAX_NAME_LENGTH && /^[^/\\\0]+$/.test(name);
}

/** Hidden entries are never listed or opened. */
export function isEntryName(name: string): boolean {
  return isAddressableName(name) && !name.startsWith('.');
}
