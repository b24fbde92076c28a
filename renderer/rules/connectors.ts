import { capitalized } from '../../main/contracts/values/text.ts';

/** A connector's tool in words: "notes.notes_search" reads "Search". */
export function connectorToolLabel(name: string): string {
  const words = name.replace(/^([^.]+)\.(?:\1_)?(?=.)/, '').replaceAll(/[._-]+/g, ' ');
  return capitalized(words);
}
