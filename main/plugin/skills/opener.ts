/*
 * Turns a skill id into the text that an agent receives. An id that parses as a Library id goes
 * through a request to the main process, a check of the reply, a bounded read of SKILL.md and a
 * second request. Other ids are looked up among the built-in texts, with no request. The order of
 * the Library steps carries meaning: when the read fails or the call is aborted, the second
 * request is not sent.
 */
import path from 'node:path';
import { z } from 'zod';
import { CapabilityFailure } from '../../contracts/agents/failures.ts';
import { LibrarySkillIdSchema, type SkillId } from '../../contracts/agents/skill-ids.ts';
import type { ToolContext } from '../../contracts/engine/tool.ts';
import { FileChangedError, NoPlainFileError, readUnsharedFile } from '../../support/steady-file.ts';
import type { RequestCapability } from '../bridge/client.ts';
import { readBuiltinSkill, type BuiltinFolders } from './builtin.ts';

/**
 * The limit counts bytes, not characters: 1,048,576 bytes hold about 349,000 characters of three
 * bytes each.
 */
const MAX_DOCUMENT_BYTES = 1024 * 1024;

/**
 * A reply with an extra key, a relative directory or `allowed: false` fails the parse, so the
 * caller sees a schema error and not `skill_not_found`. The directory must be absolute because the
 * file path is joined from it and would otherwise depend on the working directory of this process.
 */
const SelectionSchema = z.strictObject({
  name: z.string().min(1).max(160),
  id: LibrarySkillIdSchema,
  directory: z
    .string()
    .max(4096)
    .refine((place) => path.isAbsolute(place)),
  allowed: z.literal(true),
});

/**
 * The return type `never` lets this stand on the right of `??` without widening the result type.
 */
function notFound(): never {
  throw new CapabilityFailure('skill_not_found');
}

/** For a Library skill the main process is asked first, and told afterwards so that it counts as loaded and used. */
export function createSkillOpener(request: RequestCapability, folders: BuiltinFolders) {
  return async (
    given: SkillId,
    { sessionID: sessionId, callID: callId, abort }: ToolContext,
  ): Promise<string> => {
    abort.throwIfAborted();
    const id = LibrarySkillIdSchema.safeParse(given).data;
    // What follows the prefix is the built-in name, so `skill:document` looks up `document`. With
    // `??`, a result of null or undefined counts as not found, while an empty text would be
    // returned.
    if (id === undefined) return readBuiltinSkill(given.slice('skill:'.length), folders) ?? notFound();

    // Both phases carry the same session, call and skill id, so the second request can be matched
    // to the first.
    const question = { action: 'skill', sessionId, callId, id } as const;
    // `resource_not_found` is translated into this module's own failure. Other errors, an abort
    // among them, pass through unchanged.
    const reply = await request({ ...question, phase: 'before' }, abort).catch((error: unknown) => {
      if (error instanceof CapabilityFailure && error.code === 'resource_not_found') notFound();
      throw error;
    });
    const { name, directory, id: selected } = SelectionSchema.parse(reply);
    // The reply names the skill that was selected. If that is a different one, its directory is
    // not read.
    if (selected !== id) notFound();
    const document = await readSkillDocument(directory, abort);
    // An abort during the read stops here, before the skill is reported as used.
    abort.throwIfAborted();
    // This is awaited before the text is returned, so if the report fails, the whole call fails
    // although the document was read.
    await request({ ...question, phase: 'after' }, abort);
    return [
      `Skill: ${name}`,
      `Base directory: ${directory}`,
      'Relative file references in this skill resolve from that directory.',
      '',
      document,
    ].join('\n');
  };
}

/**
 * Rejects when the document is missing as a plain file, changes during the read or is not valid
 * UTF-8, so the caller gets the whole text or an error.
 */
async function readSkillDocument(directory: string, signal: AbortSignal): Promise<string> {
  const file = path.join(directory, 'SKILL.md');
  // Two kinds of failure get a message of their own: no plain file becomes null and is reported
  // below, and a change during the read is wrapped with its cause. Anything else, such as an
  // abort, is thrown as it came.
  const bytes = await readUnsharedFile(file, MAX_DOCUMENT_BYTES, signal).catch((error: unknown) => {
    if (error instanceof NoPlainFileError) return null;
    if (!(error instanceof FileChangedError)) throw error;
    throw new Error('The skill document changed while it was being loaded.', { cause: error });
  });
  // Null is what fails here. An empty file gives an array of length zero, which is truthy, and so
  // decodes to an empty text.
  if (!bytes) throw new Error('The skill document is not a bounded regular file.');
  // With `fatal`, invalid bytes throw a TypeError instead of turning into replacement characters
  // in the instructions.
  return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
}
