import { z } from 'zod';

const milliseconds = z.int().min(0).max(86_400_000);
const megabytes = z.int().min(0).max(1_048_576);

/** Where the time of one agent tool call went. */
export const ToolStageTimingsSchema = z.strictObject({
  version: z.literal(1),
  /** All that happens before the tool runs: tool policy, approvals, text extraction. */
  policyMs: milliseconds,
  /** The part of `policyMs` that waited for the member's decision. */
  approvalMs: milliseconds,
  /** Shell tool only: the engine's own preparation after the policy. */
  prepareMs: milliseconds.exactOptional(),
  /** Shell tool only: preparing the workspace's Python environment. */
  shellEnvMs: milliseconds.exactOptional(),
  executionMs: milliseconds,
  /** Processor time and memory of the whole engine process, not of this call alone. */
  sidecarCpuMs: milliseconds,
  sidecarRssMb: megabytes,
  sidecarHeapMb: megabytes,
});
export type ToolStageTimings = z.infer<typeof ToolStageTimingsSchema>;

/** The output of a local shell call that is shown with it. */
export const LocalShellOutputSchema = z.string().max(16_000);
