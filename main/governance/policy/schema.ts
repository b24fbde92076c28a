import { z } from 'zod';
import { PathSchema, text } from '../records/fields.ts';
import { ToolActionSchema } from '../records/servers.ts';

/** Part of every approval key: raise it with any change of the rules, and all remembered approvals end. */
export const POLICY_REVISION = '2026-10-13.1';

export const ToolPolicySchema = z.strictObject({
  ripgrepExecutable: PathSchema.exactOptional(),
  /** Any access needs approval. */
  protectedRoots: z.array(PathSchema).max(256),
  /** `root` has a folder for each member of this computer. All but `own` are refused, with no way to approve. */
  memberFolders: z
    .array(z.strictObject({ root: PathSchema, own: PathSchema }))
    .max(4)
    .exactOptional(),
  /** The agent's working folders, in which the protected roots do not apply. */
  scratchRoots: z.array(PathSchema).max(8).exactOptional(),
  /** Navigation to the shared container `path` leads to the organization's own `directory` inside it. */
  workspaceDirectoryAliases: z
    .array(z.strictObject({ path: PathSchema, directory: PathSchema }))
    .max(4)
    .exactOptional(),
  /** Free to read; a change needs approval. */
  readOnlyRoots: z.array(PathSchema).max(100_000),
  /** What the application runs outside the sandbox. Only a chat that works in such a folder changes it freely. */
  programRoots: z.array(PathSchema).max(32).exactOptional(),
  /** For systems that can keep commands to their places. */
  commandPlaces: z
    .strictObject({
      kind: z.literal('bubblewrap'),
      /** In place of the system's own. */
      program: PathSchema.exactOptional(),
      /** Where the sandbox keeps files of its own; no command sees it. */
      privateFolder: PathSchema,
      /** The application's data and key. An approved command sees no more of them than the files that it names. */
      application: z.array(PathSchema).max(8),
      /** Protected roots that do not exist for a command, unless its own card names them. */
      hidden: z.array(PathSchema).max(256),
      /** Read-only roots with programs that start by themselves. */
      startup: z.array(PathSchema).max(256),
      /** What is watched there; no command sees it. */
      startupRecord: PathSchema,
      /** Where files go that a command has put there all the same. */
      trash: PathSchema,
      /** Folders around all these, which a command could otherwise move away and replace. */
      fixed: z.array(PathSchema).max(256),
      /** Places inside the hidden ones that command-line tools need. */
      open: z.array(PathSchema).max(64),
      /** Where programs of the member's session are reached, and the folder that commands find there instead. */
      sockets: z.array(z.strictObject({ place: PathSchema, own: PathSchema })).max(8),
    })
    .exactOptional(),
  connectorRules: z.record(z.string(), ToolActionSchema),
  /** As many as a member can be granted. Every call asks, and "Always allow" is never offered. */
  connectorAlwaysAsk: z.array(text(256)).max(100_000).exactOptional(),
});
export type ToolPolicy = z.infer<typeof ToolPolicySchema>;
