/*
 * Defines and checks what crosses the boundary between the agent library and the program it
 * starts: session options, prompts and permission decisions. The sender parses a value before it
 * goes out and the receiver parses it again, so both hold to the same rules. The strict objects
 * reject unknown keys, which makes an unexpected option fail loudly rather than pass unnoticed.
 */
import { z } from 'zod';

const TOOLS = [
  'Read',
  'Write',
  'Edit',
  'Bash',
  'TodoWrite',
  'AskUserQuestion',
  'Agent',
  'Glob',
  'Grep',
  'WebSearch',
  'WebFetch',
];

/** The options that the library passes on to the program. */
export const SessionOptionsSchema = z
  .strictObject({
    systemPrompt: z.string().min(1),
    // Without these two a real agent would read the member's own settings and start their servers.
    settingSources: z.tuple([]),
    strictMcpConfig: z.literal(true),
    title: z.string(),
    tools: z.array(z.enum(TOOLS)),
    disallowedTools: z.array(z.string().regex(/^Bash\(\w+:\*\)$/)).default([]),
    permissionMode: z.literal('default').optional(),
    includePartialMessages: z.boolean().optional(),
    mcpServers: z.strictObject({
      ostrel: z
        .strictObject({ type: z.literal('http'), url: z.url(), headers: z.record(z.string(), z.string()) })
        .optional(),
    }),
    model: z.string().min(1).default('practice'),
    effort: z.enum(['low', 'medium', 'high', 'max']).optional(),
    resume: z.string().optional(),
    resumeSessionAt: z.string().optional(),
    forkSession: z.literal(true).optional(),
    maxTurns: z.int().min(1).optional(),
    persistSession: z.boolean().default(true),
  })
  .refine(({ resume, resumeSessionAt, forkSession }) => !resumeSessionAt || (resume && forkSession), {
    error: 'Only a copy of a session can be cut.',
  });
/**
 * The output type has the defaults filled in, so model, disallowedTools and persistSession are
 * present after parsing.
 */
export type SessionOptions = z.output<typeof SessionOptionsSchema>;

const source = z.strictObject({ type: z.literal('base64'), media_type: z.string(), data: z.string() });

export const UserMessageSchema = z.strictObject({
  type: z.literal('user'),
  message: z.strictObject({
    role: z.literal('user'),
    content: z.array(
      z.discriminatedUnion('type', [
        z.strictObject({ type: z.literal('text'), text: z.string() }),
        z.strictObject({ type: z.literal('image'), source }),
        z.strictObject({ type: z.literal('document'), title: z.string().max(255), source }),
      ]),
    ),
  }),
  parent_tool_use_id: z.null(),
  session_id: z.string(),
  uuid: z.uuid().optional(),
});
export type UserMessage = z.output<typeof UserMessageSchema>;

/**
 * An allowing answer must carry the input to run with, and its fields are left open because they
 * differ by tool. A denial needs a reason of at least one character, since that text becomes the
 * tool's error.
 */
export const PermissionSchema = z.discriminatedUnion('behavior', [
  z.strictObject({ behavior: z.literal('allow'), updatedInput: z.looseObject({}) }),
  z.strictObject({ behavior: z.literal('deny'), message: z.string().min(1) }),
]);
export type Permission = z.output<typeof PermissionSchema>;
