/*
 * Records how large an attachment selection was and how long it took to register.
 */
import type { DiagnosticAttributes, RecordDiagnostic } from '../../contracts/diagnostics/events.ts';
import { recordPerformance } from '../../contracts/diagnostics/performance.ts';

/**
 * Rounds to hundredths: 1,572,864 bytes give 1.5, and 4,000 bytes give 0.
 */
export function roundedMegabytes(bytes: number): number {
  return Math.round((bytes / 1_048_576) * 100) / 100;
}

export function recordSelection(
  record: RecordDiagnostic,
  attachments: readonly { readonly byteSize: number }[],
  attributes: DiagnosticAttributes & { readonly registerms: number },
): void {
  // Summed before rounding, so two files of 4,000 bytes count as 0.01 instead of 0.
  const megabytes = roundedMegabytes(attachments.reduce((sum, { byteSize }) => sum + byteSize, 0));
  const measured = { ...attributes, files: attachments.length, megabytes };
  recordPerformance({ record }, 'attachments.select', attributes.registerms, measured);
}
