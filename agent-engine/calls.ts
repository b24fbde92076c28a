/*
 * Maps each call of the engine's contract to the code that carries it out. The handlers are thin:
 * they check input where needed, pass the work to the sessions, runs, reverts, interactions or
 * folder instances, and shape the answer. Work that must not overlap with a run of the same
 * session goes through runs.exclusively. Calls without a session use the directory that came with
 * the call, and disposing of a folder first stops its runs, then its instance.
 */
import path from 'node:path';
import {
  decodeCursor,
  EngineRefusal,
  type EngineAnswer,
  type EngineCallName,
  type EngineInput,
} from '../main/contracts/engine/calls.ts';
import { ENGINE_VERSION } from '../main/contracts/engine/parts.ts';
import type { Instances } from './instances/instances.ts';
import { rehome } from './sessions/history.ts';
import type { Store } from './sessions/store.ts';
import type { Runs } from './turns/runs.ts';
import type { TurnServices } from './turns/turn.ts';

export type CallHandlers = {
  /**
   * A handler may answer directly or with a promise, and several throw before they return one.
   * Whoever calls a handler has to deal with both a thrown error and a rejected promise.
   */
  readonly [Name in EngineCallName]: (
    input: EngineInput<Name>,
    directory: string,
  ) => EngineAnswer<Name> | Promise<EngineAnswer<Name>>;
};

interface Services extends TurnServices {
  readonly store: Store;
  readonly instances: Instances;
  readonly runs: Runs;
}

const missing = (what: string) => new EngineRefusal('NotFoundError', `The ${what} does not exist.`);

/**
 * Guards the calls that take a folder from their own input, since a relative path would depend on
 * the working directory of the engine process.
 */
function assertAbsolute(directory: string): void {
  if (!path.isAbsolute(directory))
    throw new EngineRefusal('BadRequestError', 'The directory must be absolute.');
}

/**
 * Turns work whose result does not matter into the answer true. A rejection passes through, so
 * true means that the work has succeeded.
 */
async function done(work: unknown): Promise<true> {
  await work;
  return true;
}

function noSignIn(): never {
  throw new EngineRefusal('UnavailableError', 'This engine cannot sign in to a provider.');
}

/** A call that names a session acts in that session's folder, whichever folder the caller named. */
export function callHandlers({
  sessions,
  agents,
  interactions,
  reverts,
  store,
  instances,
  runs,
}: Services): CallHandlers {
  const { questions, permissions } = interactions;
  return {
    health: () => ({ healthy: true, version: ENGINE_VERSION }),

    'session.create': (input, directory) => sessions.create(directory, input),
    'session.createWithId'({ id, location: { directory } }) {
      assertAbsolute(directory);
      return sessions.createWithId(id, directory);
    },
    'session.get': ({ sessionID }) => sessions.get(sessionID),
    'session.list': (input) => sessions.list(input),
    'session.update': ({ sessionID, title, time, permission }) =>
      sessions.update(sessionID, (session) => {
        // An absent title keeps the old one. Archiving goes by the presence of time, so a time
        // without an archived value clears the mark. Permissions are added behind the existing
        // ones, and sending the same rules twice stores them twice.
        session.title = title ?? session.title;
        if (time) session.time.archived = time.archived;
        if (permission) session.permission = [...(session.permission ?? []), ...permission];
      }),
    async 'session.move'({ sessionID, directory }) {
      assertAbsolute(directory);
      // Moves the whole family one session after the other. The check for work stands inside the
      // exclusive section, so that its result still holds when the directory is written. A session
      // that is at work keeps its old folder without an error.
      for (const { id } of sessions.family(sessionID)) {
        await runs.exclusively(id, async () => {
          if (!runs.isAtWork(id)) sessions.update(id, (session) => (session.directory = directory));
        });
      }
      // Read again after the loop, so the caller sees from the directory whether the named session
      // has moved.
      return sessions.get(sessionID);
    },
    'session.delete': ({ sessionID }) => done(runs.remove(sessionID)),
    'session.fork'({ sessionID, messageID }) {
      const { directory, title, revert } = sessions.get(sessionID);
      const chat = runs.chat(sessionID);
      // What a revert has hidden stays out of the copy.
      const ends = [messageID, revert?.messageID].filter((id) => id !== undefined);
      // The earlier of the two limits wins: with a named message created at 300 and a revert that
      // starts at 200, the copy takes what lies before 200. With no limit the value must be
      // undefined, because Math.min of nothing is Infinity.
      const before =
        ends.length > 0 ? Math.min(...ends.map((id) => chat.message(id).info.time.created)) : undefined;
      const messages = chat.messages({ before });
      // The callback receives the id of the new session, which the copied messages need before
      // they can belong to it.
      return sessions.create(directory, { title }, (id) => rehome(messages, id));
    },
    'session.revert': (input) =>
      runs.exclusively(input.sessionID, () => {
        // Checked inside the exclusive section, so that the check and the revert belong to one
        // uninterrupted step.
        runs.assertIdle(input.sessionID);
        return reverts.revert(runs.chat(input.sessionID), input);
      }),
    'session.unrevert': ({ sessionID }) =>
      runs.exclusively(sessionID, () => reverts.unrevert(runs.chat(sessionID))),
    'session.summarize': ({ sessionID, auto }) => done(runs.summarise(sessionID, auto)),
    'session.abort': ({ sessionID }) => done(runs.stop(sessions.get(sessionID).id)),
    'session.status'(_, directory) {
      // Looking at a folder's chats starts its plugins, which take up the work that a restart cut off.
      instances.load(directory).catch(() => undefined);
      return runs.statuses(directory);
    },
    'session.todo': ({ sessionID }) => store.todos(sessions.get(sessionID).id),
    'session.message': ({ sessionID, messageID }) => runs.chat(sessionID).message(messageID),
    'session.messages': ({ sessionID, limit, before }) =>
      runs
        .chat(sessionID)
        .messages({ limit, before: before === undefined ? undefined : decodeCursor(before).time }),
    'session.promptAsync': (input) => done(runs.prompt(input)),
    // Waits twice: first until the prompt is admitted, then until the run it belongs to has ended.
    // If no run comes back, the second wait falls away and the newest answer already in the chat
    // is returned.
    async 'session.prompt'(input) {
      await (
        await runs.prompt(input)
      )?.ended;
      const chat = runs.chat(input.sessionID);
      const answer = chat.newest('answer');
      if (!answer) throw missing('answer');
      return chat.message(answer.id);
    },
    'part.update'(part) {
      const chat = runs.chat(part.sessionID);
      // The call can only replace a part that its message already has. An unknown part id is
      // refused and not added.
      if (!chat.message(part.messageID).parts.some(({ id }) => id === part.id)) throw missing('part');
      chat.savePart(part);
      return part;
    },

    'question.list': (_, directory) => questions.list(directory),
    'question.reply': ({ requestID, answers }, directory) =>
      done(questions.answer(directory, requestID, answers)),
    'question.reject': ({ requestID }, directory) => done(questions.answer(directory, requestID, null)),
    'permission.list': (_, directory) => permissions.list(directory),
    'permission.reply': ({ requestID, reply }, directory) =>
      done(permissions.answer(directory, requestID, reply)),

    async 'provider.list'(_, directory) {
      // Unlike the status call, this one waits for the folder's instance, so a failed load fails
      // the call.
      const { all, connected } = (await instances.load(directory)).providers;
      return { all, connected };
    },
    'provider.auth': () => ({}),
    'provider.oauth.authorize': noSignIn,
    'provider.oauth.callback': noSignIn,
    'auth.remove': noSignIn,

    'mcp.status': (_, directory) => instances.mcp(directory).statuses(),
    'mcp.connect': ({ name }, directory) => instances.mcp(directory).connect(name),
    'mcp.add': ({ name, config }, directory) => instances.mcp(directory).add(name, config),
    'app.agents': () => [...agents.values()].map(({ prompt: _prompt, rules: _rules, ...agent }) => agent),
    'instance.dispose': (_, directory) =>
      done(runs.stopFolder(directory).then(() => instances.dispose(directory))),
  };
}
