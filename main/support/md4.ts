import jsMd4 from 'js-md4';

// The package's types describe a named export, but it exports the function itself.
const hash = jsMd4 as unknown as typeof jsMd4.md4;

/** Long broken, and gone from Node.js. Only for the Windows login, whose protocol fixes it. */
export function md4(bytes: Uint8Array): Buffer {
  return Buffer.from(hash.arrayBuffer(bytes));
}
