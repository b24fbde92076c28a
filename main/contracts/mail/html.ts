// What a mail's HTML may hold, for the runtime's sanitiser and for the window that shows the result.
import { wordSet } from '../values/text.ts';

/**
 * Elements such as script, style, iframe and form are not in the list.
 */
export const MAIL_ELEMENTS =
  wordSet(`a abbr b blockquote br caption center code col colgroup dd del div dl dt em font h1 h2 h3 h4 h5 h6
  hr i img ins kbd li mark ol p pre q s small span strike strong sub sup table tbody td tfoot th thead tr u ul`);
/**
 * Allowed on whatever element is asked about.
 */
const COMMON_ATTRIBUTES = wordSet('style align dir title lang');
const ATTRIBUTES = new Map([
  ['a', wordSet('href')],
  ['img', wordSet('src alt width height')],
  ['td', wordSet('colspan rowspan valign width bgcolor')],
  ['th', wordSet('colspan rowspan valign width bgcolor')],
  ['table', wordSet('width cellpadding cellspacing border bgcolor')],
  ['col', wordSet('span width')],
  ['colgroup', wordSet('span width')],
  ['font', wordSet('color size face')],
  ['ol', wordSet('start type')],
  ['li', wordSet('value')],
]);

/**
 * Judges the name alone, not the value, and does not check that the element itself is allowed.
 * href passes on a but not on img. Names must come in lower case.
 */
export function isMailAttribute(element: string, name: string): boolean {
  return COMMON_ATTRIBUTES.has(name) || ATTRIBUTES.get(element)?.has(name) === true;
}
