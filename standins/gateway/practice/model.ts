/*
 * Picks an answer by the purpose of the request. Chat goes to the guide first and to the ordinary
 * chat reply when the guide gives nothing, and is sent in timed pieces with a tool call, if there
 * is one, at the end. Other purposes get a fixed-form text in a single piece.
 */
import { randomUUID } from 'node:crypto';
import { sleep } from '../../../main/support/wait.ts';
import type { Answer, Model } from '../exchange.ts';
import { purposeOf } from '../purpose.ts';
import { chatReply, type PracticeReply } from './chat.ts';
import { guideReply } from './guide.ts';
import { oneShotText, summary, title } from './texts.ts';

const PAUSE_MS = 15;
const MIN_WORDS_PER_PIECE = 3;
const MAX_PIECES = 30;

const TEXTS = { title, summary, text: oneShotText };

/** Answers when no real model is set up, so that everything can be tried by hand. */
export const practiceModel: Model = async (request, signal) => {
  const purpose = purposeOf(request);
  return purpose === 'chat'
    ? speak(guideReply(request) ?? chatReply(request), signal)
    : say(TEXTS[purpose](request));
};

async function* say(text: string): Answer {
  yield { kind: 'text', text };
}

/** At a pace at which one can see it arrive. */
async function* speak({ text, call }: PracticeReply, signal: AbortSignal): Answer {
  // Each word keeps the whitespace in front of it, so the joined pieces give the text back, line
  // breaks included. Blank text yields no text piece.
  const words = text.match(/\s*\S+/g) ?? [];
  // 200 words give ceil(200 / 30) = 7 per piece, so 29 pieces; 12 words would give 1, so the
  // minimum of 3 applies and 4 pieces go out.
  const size = Math.max(MIN_WORDS_PER_PIECE, Math.ceil(words.length / MAX_PIECES));
  for (let start = 0; start < words.length; start += size) {
    if (start > 0) await sleep(PAUSE_MS, signal);
    yield { kind: 'text', text: words.slice(start, start + size).join('') };
  }
  if (call)
    yield { kind: 'call', id: `call_${randomUUID()}`, name: call.tool, input: JSON.stringify(call.input) };
}
