import { randomBytes } from 'node:crypto';
import { secretsMatch } from '../../../main/support/digest.ts';
import type { CalendarEvent } from '../../connectors/calendar/calendar-event.ts';
import type { Message } from '../../connectors/mail/message.ts';
import type { QueuedAnswer, QueuedAnswers, SeenModelRequest } from '../../gateway/queued-answers.ts';
import { type Handler, bearerOf, emptyReply, jsonBody, jsonReply } from '../http/calls.ts';
import { Refusal } from '../http/errors.ts';
import { serve } from '../http/server.ts';
import type { FaultRule, Faults, SeenCall } from './faults.ts';
import { type CalendarOrder, type MailboxOrder, controlCalendar, controlMailbox } from './mail.ts';
import { type StateChange, type SwitchOptions, changeState } from './switches.ts';

/** Where a test reaches the control listener of a server, also one in another process. */
export interface ControlAddress {
  readonly origin: string;
  readonly token: string;
}

/** Opens the listener on a port of its own; whoever uses the backend itself cannot reach it. */
export async function serveControl(faults: Faults, answers: QueuedAnswers, options: SwitchOptions) {
  const token = randomBytes(32).toString('hex');
  const handle: Handler = (call) => {
    if (!secretsMatch(bearerOf(call) ?? '', token)) throw new Refusal(401, { message: 'unknown token' });
    switch (`${call.method} ${call.path}`) {
      case 'POST /faults':
        faults.add(jsonBody(call) as FaultRule);
        return emptyReply;
      case 'DELETE /faults':
        faults.clear();
        answers.clear();
        return emptyReply;
      case 'GET /calls':
        return jsonReply(faults.calls);
      case 'POST /state':
        changeState(options, jsonBody(call));
        return emptyReply;
      case 'POST /mailbox':
        return jsonReply(controlMailbox(options.store, jsonBody(call)));
      case 'POST /calendar':
        return jsonReply(controlCalendar(options.store, jsonBody(call)));
      case 'POST /model/answers':
        answers.add(jsonBody(call)['answers']);
        return emptyReply;
      case 'POST /model/release':
        answers.release();
        return emptyReply;
      case 'GET /model/requests':
        return jsonReply(answers.requests);
      default:
        throw new Refusal(404, { message: 'unknown call' });
    }
  };
  const server = await serve(0, handle);
  return { address: { origin: server.origin, token }, close: server.close };
}

/** The tests' side of the control listener. */
export class BackendControl {
  readonly #address: ControlAddress;

  constructor(address: ControlAddress) {
    this.#address = address;
  }

  /** The next matching call goes wrong in this way. */
  async fail(rule: FaultRule): Promise<void> {
    await this.#send('POST', '/faults', rule);
  }

  /** Forgets all faults, queued answers and calls seen so far. */
  async reset(): Promise<void> {
    await this.#send('DELETE', '/faults');
  }

  async calls(): Promise<SeenCall[]> {
    return (await (await this.#send('GET', '/calls')).json()) as SeenCall[];
  }

  async change(change: StateChange): Promise<void> {
    await this.#send('POST', '/state', change);
  }

  /** All that a mailbox holds, newest first, once the given letters have arrived in its inbox. */
  async mailbox(provider: MailboxOrder['provider'], address: string, add: MailboxOrder['add'] = []) {
    return (await (await this.#send('POST', '/mailbox', { provider, address, add })).json()) as Message[];
  }

  /** All of somebody's events, once the given ones are in their own calendar. */
  async calendar(provider: CalendarOrder['provider'], address: string, add: CalendarOrder['add'] = []) {
    return (await (
      await this.#send('POST', '/calendar', { provider, address, add })
    ).json()) as CalendarEvent[];
  }

  /** The model's next answers, in order. */
  async answer(...answers: QueuedAnswer[]): Promise<void> {
    await this.#send('POST', '/model/answers', { answers });
  }

  /** Lets the answers go on that wait at a `hold` step. */
  async release(): Promise<void> {
    await this.#send('POST', '/model/release');
  }

  /** What the model was asked, whatever the route. */
  async modelRequests(): Promise<SeenModelRequest[]> {
    return (await (await this.#send('GET', '/model/requests')).json()) as SeenModelRequest[];
  }

  async #send(method: string, path: string, body?: unknown): Promise<Response> {
    const response = await fetch(this.#address.origin + path, {
      method,
      headers: { authorization: `Bearer ${this.#address.token}` },
      ...(body !== undefined && { body: JSON.stringify(body) }),
    });
    if (!response.ok) throw new Error(`The backend refused ${method} ${path}: ${await response.text()}`);
    return response;
  }
}
