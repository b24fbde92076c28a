/**
 * Moves through a streamed answer in one direction: undecided, then thoughts if it opens with the
 * tag, then text. Each take returns what is certain and holds back what may be part of a tag, so
 * end must follow the last delta or that rest is lost.
 */
const BEGIN = '<think>';
const END = '</think>';

interface Piece {
  readonly thought: string;
  readonly text: string;
}

/** Separates a text from the thoughts that many local models write before it, between tags. */
export class ThoughtSeparator {
  #section: 'start' | 'thoughts' | 'text' = 'start';
  #isEmpty = true;
  /** May turn out to be a tag. */
  #held = '';

  take(delta: string): Piece {
    const received = this.#held + delta;
    this.#held = '';
    if (this.#section === 'text') return { thought: '', text: this.#withoutLeadingSpace(received) };
    if (this.#section === 'thoughts') return this.#takeThoughts(received);
    const begin = received.trimStart();
    if (begin.startsWith(BEGIN)) {
      this.#section = 'thoughts';
      return this.#takeThoughts(begin.slice(BEGIN.length));
    }
    // Space alone or "<th" can still become the tag, so it is held whole, leading space included.
    if (BEGIN.startsWith(begin)) {
      this.#held = received;
      return { thought: '', text: '' };
    }
    this.#section = 'text';
    this.#isEmpty = false;
    return { thought: '', text: received };
  }

  /** Returns what was held back. */
  end(): Piece {
    const [held, section] = [this.#held, this.#section];
    this.#held = '';
    return section === 'thoughts' ? { thought: held, text: '' } : { thought: '', text: held };
  }

  #takeThoughts(received: string): Piece {
    const end = received.indexOf(END);
    if (end < 0) {
      let held = END.length - 1;
      // Finds the longest ending that could begin the closing tag: "off </thi" holds back 5
      // characters. At 0 the empty ending matches, which ends the loop.
      while (!received.endsWith(END.slice(0, held))) held -= 1;
      this.#held = END.slice(0, held);
      return { thought: this.#withoutLeadingSpace(received.slice(0, received.length - held)), text: '' };
    }
    const thought = this.#withoutLeadingSpace(received.slice(0, end));
    this.#section = 'text';
    this.#isEmpty = true;
    return { thought, text: this.#withoutLeadingSpace(received.slice(end + END.length)) };
  }

  /** A section begins with its first word. */
  #withoutLeadingSpace(piece: string): string {
    const kept = this.#isEmpty ? piece.trimStart() : piece;
    this.#isEmpty &&= kept === '';
    return kept;
  }
}
