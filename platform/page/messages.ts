import { cutWhole } from '../../main/contracts/values/text.ts';

/** "ask" and "tell" carry the product's own messages, "request" and "report" those of the layer itself. */
export type FromPage =
  | readonly [kind: 'ask' | 'request', call: number, name: string, values: unknown]
  | readonly [kind: 'tell' | 'report', name: string, values: unknown];

export type ToPage =
  | readonly [kind: 'answer', call: number, value: unknown]
  | readonly [kind: 'failure', call: number, message: string]
  | readonly [kind: 'push', name: string, value: unknown];

/** The browser carries many small messages much faster than one large one. */
const PIECE = 65_536;
const MORE = '+';
const LAST = '.';

export function cutMessage(text: string, send: (piece: string) => void): void {
  let rest = text;
  while (rest.length > PIECE) {
    const piece = cutWhole(rest, PIECE);
    send(MORE + piece);
    rest = rest.slice(piece.length);
  }
  send(LAST + rest);
}

/** Puts the pieces of one sender together again; they arrive in order and never mixed. */
export class MessageJoiner {
  #pieces: string[] = [];

  /** Returns the whole message with its last piece, else null. */
  add(piece: string): string | null {
    const text = piece.slice(1);
    if (piece.startsWith(LAST) && this.#pieces.length === 0) return text;
    this.#pieces.push(text);
    if (!piece.startsWith(LAST)) return null;
    const whole = this.#pieces.join('');
    this.#pieces = [];
    return whole;
  }
}

/** What the member asks of the application as a whole, by a shortcut or the layer's menu. */
export type ApplicationCommand = 'quit' | 'panel';
export type PageCommand = ApplicationCommand | 'cut' | 'copy' | 'paste';
