/*
 * Offers the model a tool that sends typed questions about some material to the main process and
 * returns the answers as JSON text. A call passes through three steps: the arguments are parsed,
 * the named workspace files are turned into text or PDF entries, and one request carries
 * questions, context and files together. Failures at any step are thrown, so a call yields either
 * a full set of answers or an error. The files are read before the request goes out, so an
 * unreadable or oversized set costs no decision.
 */
import { realpath } from 'node:fs/promises';
import { resolve } from 'node:path';
import { z } from 'zod';
import { DECISION_GATEWAY_MAX_BODY_BYTES, NO_DECISION_MATERIAL } from '../../contracts/agents/decisions.ts';
import type { Hooks } from '../../contracts/engine/plugin.ts';
import type { ToolContext } from '../../contracts/engine/tool.ts';
import { kilobytes } from '../../contracts/values/text.ts';
import {
  DECISION_MAX_FILES,
  DecisionAskRequestSchema,
  DecisionAskResultSchema,
  type DecisionFile,
} from '../../governance/bridge.ts';
import { readFileText } from '../../office/file-text.ts';
import { assertJudged } from '../../support/exact-path.ts';
import type { PluginContext } from '../entry/context.ts';
import { parseToolArguments, type PluginTool } from '../tools/adapt.ts';

/**
 * The same wording appears in the tool description and in the size error, so the model reads one
 * limit in both places.
 */
const LIMIT = kilobytes(DECISION_GATEWAY_MAX_BODY_BYTES);

const DESCRIPTION = [
  "Ask the organization's decider, a small fast model, typed questions about text, data or files, and get structured answers. Use it to sort, classify, check or score material without reading it into the chat, which costs much less and keeps the chat short. For many items (emails, rows, files), call decide(...) inside execute_code in a loop, where that tool is offered, instead of calling this tool once per item.",
  'Questions are named, and each has a type and instructions. "choice" needs criteria {option: description} with 2 to 255 options, and is answered with the chosen option and its probabilities. "noul" (yes or no) may have criteria {true: ..., false: ...}, and is answered with the probability of yes, from 0 to 1. "score" needs criteria as a list of 2 to 10 level descriptions, lowest first, and is answered with score, a number from 0 (the first level) to the position of the last level, which can fall between levels; round it to pick one. Choice and score answers may add probabilities per option or level, and confidence, the decider\'s own certainty from 0 to 1. Ask at most 32 questions per call.',
  `The material is context (text or JSON), files or both. Files are paths in this chat's workspace: text files such as Markdown, plain text, CSV and JSON, and Word, Excel and PowerPoint files and PDFs, which are converted to text. A call's context and files are one piece of material with one answer per question, so judging files separately takes one call per file. How much text a call takes depends on the decider model, often much less than the ${LIMIT} a call can carry; a call that is too long fails with too_much_text and says how much to send. A failure says why: too much text, a question the decider cannot take, not set up, or a rate limit.`,
  'The decider sees only what you send. Its answers are probabilities, not facts, so important ones deserve a second look.',
].join('\n\n');

/**
 * Shared by the advertised arguments and the strict schema, so context and files follow the same
 * rules in both; only the questions differ.
 */
const material = {
  context: DecisionAskRequestSchema.shape.context.describe('The material to decide about, as text or JSON.'),
  files: z
    .array(z.string().min(1).max(4096))
    .max(DECISION_MAX_FILES)
    .describe("Files to include as text, by path in this chat's workspace.")
    .optional(),
};
/**
 * Criteria stay open here because their form depends on the type: a map of options for choice, a
 * list of levels for score.
 */
const advertisedQuestions = z
  .record(
    z.string(),
    z.object({
      type: z.enum(['choice', 'noul', 'score']),
      instructions: z.string(),
      criteria: z.unknown().optional(),
    }),
  )
  .describe(
    'For example {"team":{"type":"choice","instructions":"Which team should answer?","criteria":{"billing":"Invoices and payments","support":"Problems with the product"}}}',
  );
/** The main process checks the questions, and says better what is wrong with them. */
const ArgumentsSchema = z.strictObject({ questions: DecisionAskRequestSchema.shape.questions, ...material });

export function createDecideHooks({ options, request }: PluginContext): Hooks {
  if (!options.capabilityManagement) return {};
  const decide: PluginTool = {
    description: DESCRIPTION,
    args: { questions: advertisedQuestions, ...material },
    validation: 'own',
    async execute(args, context) {
      // The paths are split off from the rest so that the request can carry what was read from
      // them under the same key.
      const { files: paths = [], ...asked } = parseToolArguments('decide', ArgumentsSchema, args);
      // Material counts as missing only when context is absent and no path is given. One of the
      // two is enough.
      if (asked.context === undefined && paths.length === 0) throw new Error(NO_DECISION_MATERIAL);
      const files = await readFiles(paths, context);
      const reply = await request(
        {
          action: 'decision.ask',
          sessionId: context.sessionID,
          ...asked,
          ...(files.length > 0 && { files }),
        },
        context.abort,
      );
      const result = DecisionAskResultSchema.parse(reply);
      if (!result.ok) throw new Error(`${result.message} (${result.code})`);
      // A null cost becomes undefined, which JSON.stringify leaves out, so the result has no
      // costUsd key instead of a null one.
      return JSON.stringify(
        { answers: result.answers, files: result.files, costUsd: result.costUsd ?? undefined },
        null,
        2,
      );
    },
  };
  return { tool: { decide } };
}

/**
 * Reads one file after another and keeps the order of the names. The first failure ends the whole
 * call, so no partial set is ever sent.
 */
async function readFiles(
  names: readonly string[],
  { directory, abort, files: judged }: ToolContext,
): Promise<DecisionFile[]> {
  const files: DecisionFile[] = [];
  for (const name of names) {
    // Checked before each file, so a cancelled call stops between files instead of reading the
    // remaining ones.
    abort.throwIfAborted();
    // Relative names start from the session directory and links are followed to the real file.
    // Every realpath failure is reported under the name the model used, with the original error
    // kept as the cause.
    const path = await realpath(resolve(directory, name)).catch((cause: unknown) => {
      throw new Error(`File not found: ${name}`, { cause });
    });
    // Must come after realpath and before the read: the check needs the resolved path, and when it
    // throws nothing has been read.
    assertJudged(name, path, judged);
    const read = await readFileText(path, name);
    // A PDF travels as a path without text, so it adds nothing to the total below; other kinds
    // carry their text.
    files.push(read.kind === 'pdf' ? { kind: 'pdf', name, path } : { kind: 'text', name, text: read.text });
  }
  const texts = files.filter((file) => file.kind === 'text');
  const total = texts.reduce((sum, { text }) => sum + text.length, 0);
  // A total exactly at the limit still passes. Texts of 300 and 500 characters, for example, count
  // as 800, and the error lists each file's share so the model can choose what to drop.
  if (total <= DECISION_GATEWAY_MAX_BODY_BYTES) return files;
  const sizes = texts.map(({ name, text }) => `${name}: ${kilobytes(text.length)}`).join(', ');
  throw new Error(
    `These files come to ${kilobytes(total)} of text; one decide call can send about ${LIMIT}. ${sizes}. Send fewer files per call or pass the relevant part as context.`,
  );
}
