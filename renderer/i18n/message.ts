/** A text with named places such as {name}, or one form for each number that the language tells apart. */
type Message = string | PluralMessage;
type PluralMessage = { readonly [Form in Intl.LDMLPluralRule]?: string } & { readonly other: string };
export type Messages = { readonly [key: string]: Message | Messages };

/** What a translation has to hold: every key of the English texts, with the same kind of message. */
export type Translation<Source extends Messages> = {
  readonly [Key in keyof Source]: Source[Key] extends string
    ? string
    : Source[Key] extends PluralMessage
      ? PluralMessage
      : Source[Key] extends Messages
        ? Translation<Source[Key]>
        : never;
};

/** The dotted key of each message below a record of them. */
export type MessageKey<Source> = {
  [Key in keyof Source & string]: Source[Key] extends Message ? Key : `${Key}.${MessageKey<Source[Key]>}`;
}[keyof Source & string];

export type MessageAt<Source, Key extends string> = Key extends `${infer Head}.${infer Rest}`
  ? Head extends keyof Source
    ? MessageAt<Source[Head], Rest>
    : never
  : Key extends keyof Source
    ? Source[Key]
    : never;

type PlacesOf<Text> = Text extends `${string}{${infer Name}}${infer Rest}` ? Name | PlacesOf<Rest> : never;
type TextOf<Source> = Source extends { readonly other: infer Other } ? Other | Source[keyof Source] : Source;

/** The values that a message needs: one for each of its places, and "count" for one with number forms. */
export type Values<Source> = {
  readonly [Name in PlacesOf<TextOf<Source>> | (Source extends PluralMessage ? 'count' : never)]:
    | string
    | number;
};

export function findMessage(messages: Messages, key: string): Message | undefined {
  let found: Message | Messages | undefined = messages;
  for (const name of key.split('.')) {
    if (typeof found !== 'object' || !Object.hasOwn(found, name)) return undefined;
    found = (found as Messages)[name];
  }
  return typeof found === 'string' || isPlural(found) ? found : undefined;
}

export function writeMessage(
  message: Message,
  values: Readonly<Record<string, string | number>>,
  { numbers, plurals }: { readonly numbers: Intl.NumberFormat; readonly plurals: Intl.PluralRules },
): string {
  const text =
    typeof message === 'string'
      ? message
      : (message[plurals.select(Number(values['count']))] ?? message.other);
  return text.replace(/\{(\w+)\}/g, (place, name: string) => {
    const value = Object.hasOwn(values, name) ? values[name] : undefined;
    return typeof value === 'number' ? numbers.format(value) : (value ?? place);
  });
}

function isPlural(value: Message | Messages | undefined): value is PluralMessage {
  return typeof value === 'object' && typeof value['other'] === 'string';
}
