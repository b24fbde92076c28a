// What a mail's HTML may hold, for the runtime's sanitiser and for the window that shows the result.
export const words = (list: string) => new Set(list.split(/\s+/));

export const MAIL_ELEMENTS =
  words(`a abbr b blockquote br caption center code col colgroup dd del div dl dt em font h1 h2 h3 h4 h5 h6
  hr i img ins kbd li mark ol p pre q s small span strike strong sub sup table tbody td tfoot th thead tr u ul`);
const COMMON_ATTRIBUTES = words('style align dir title lang');
const ATTRIBUTES = new Map([
  ['a', words('href')],
  ['img', words('src alt width height')],
  ['td', words('colspan rowspan valign width bgcolor')],
  ['th', words('colspan rowspan valign width bgcolor')],
  ['table', words('width cellpadding cellspacing border bgcolor')],
  ['col', words('span width')],
  ['colgroup', words('span width')],
  ['font', words('color size face')],
  ['ol', words('start type')],
  ['li', words('value')],
]);

export function isMailAttribute(element: string, name: string): boolean {
  return COMMON_ATTRIBUTES.has(name) || ATTRIBUTES.get(element)?.has(name) === true;
}
