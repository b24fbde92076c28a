/*
 * Gives each reason for refusing a connector's file a broader diagnostic cause, which the error
 * carries beside its code.
 */
import type { CapabilityDiagnosticCause } from '../../contracts/agents/operation-diagnostics.ts';

/**
 * `satisfies` checks the causes against the contract while the keys stay literal, so the
 * constructor accepts only codes listed here and its lookup finds a cause.
 */
const CAUSES = {
  attachment_limit: 'limit_exceeded',
  attachment_too_large: 'limit_exceeded',
  attachment_too_large_or_invalid: 'limit_exceeded',
  nesting_limit: 'limit_exceeded',
  workspace_changed: 'workspace_changed',
  unsafe_download_directory: 'workspace_changed',
  invalid_attachment: 'invalid_attachment',
  invalid_attachment_encoding: 'invalid_attachment',
  invalid_mime_type: 'invalid_attachment',
  invalid_resource: 'invalid_attachment',
} as const satisfies Readonly<Record<string, CapabilityDiagnosticCause>>;

/** Why a connector's file was not saved. The message is the code. */
export class AttachmentFailure extends Error {
  override readonly name = 'AttachmentFailure';
  readonly diagnosticCause: CapabilityDiagnosticCause;

  constructor(code: keyof typeof CAUSES) {
    super(code);
    this.diagnosticCause = CAUSES[code];
  }
}
