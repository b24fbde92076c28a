/** The whole body, or null when there is none or it grows beyond the limit; the rest is then not downloaded. */
export async function readBodyWithin(
  response: Response,
  mostBytes: number,
): Promise<Uint8Array<ArrayBuffer> | null> {
  const { body, headers } = response;
  if (!body) return null;
  if (Number(headers.get('content-length')) > mostBytes) {
    await body.cancel();
    return null;
  }
  const pieces: Uint8Array[] = [];
  let size = 0;
  // Leaving the loop early cancels the body.
  for await (const piece of body) {
    size += piece.byteLength;
    if (size > mostBytes) return null;
    pieces.push(piece);
  }
  return new Uint8Array(Buffer.concat(pieces));
}
