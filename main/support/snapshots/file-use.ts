import path from 'node:path';

/** Whatever files these are given, they change none but the last of `cp` and `mv`. */
const READING_PROGRAMS: ReadonlySet<string> = new Set(
  'cat head tail less more nl wc grep rg ls stat file diff cmp jq echo printf test [ cd sed cp mv'.split(' '),
);
const IN_PLACE = /^(?:--in-place|-\w*i)/;
/** Takes the place of the file's name, which may hold spaces and quotes. */
const NAME = '\0';

/** What a shell command does with a file whose name stands in it, as far as its words tell. */
export function fileUse(command: string, fileName: string): 'written' | 'read' | 'unknown' {
  const bare = command
    .replaceAll(fileName, NAME)
    .replaceAll(/(["'])(.*?)\1/gs, (_, _quote, text: string) => text.replaceAll(/[\s;|&>]/g, '_'));
  const parts = bare.split(/[\n;|]|&(?![>\d])/);
  const uses = new Set(parts.filter((part) => part.includes(NAME)).map(useIn));
  if (uses.has('written')) return 'written';
  return uses.size === 1 && uses.has('read') ? 'read' : 'unknown';
}

/** In a part that starts one program. */
function useIn(part: string) {
  const words = part.replaceAll('>', ' > ').trim().split(/\s+/);
  const isFile = (word: string | undefined) => path.posix.basename(word ?? '') === NAME;
  const program = path.posix.basename(words[0]!);
  const isWritten =
    words.some((word, index) => word === '>' && isFile(words[index + 1])) ||
    program === 'tee' ||
    (/^(?:sed|perl)$/.test(program) && words.some((word) => IN_PLACE.test(word))) ||
    (/^(?:cp|mv)$/.test(program) && isFile(words.at(-1)));
  if (isWritten) return 'written';
  return READING_PROGRAMS.has(program) ? 'read' : 'unknown';
}
