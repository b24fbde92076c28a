const BESIDE_SIGN = /(?<=«) | (?=[:;?!»])|(?<=[\d}]) (?=%)/g;

/** French texts with no-break spaces beside their signs, so that no line begins with "?" or ends with "«". */
export function withFrenchSpaces<Texts>(texts: Texts): Texts {
  if (typeof texts === 'string') return texts.replace(BESIDE_SIGN, '\u00a0') as Texts;
  if (typeof texts !== 'object' || texts === null) return texts;
  return Object.fromEntries(
    Object.entries(texts).map(([key, text]) => [key, withFrenchSpaces(text)]),
  ) as Texts;
}
