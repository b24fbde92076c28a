/** Its message is a whole sentence for the member or the agent. */
export class OfficeTextError extends Error {
  override readonly name = 'OfficeTextError';
}

export function invalidPackage(cause?: unknown): OfficeTextError {
  return new OfficeTextError(
    'The file is not a readable Office Open XML package. It may be password-protected, damaged or saved in another format.',
    { cause },
  );
}

export function tooLarge(): OfficeTextError {
  return new OfficeTextError('The file is too large to extract as text.');
}
