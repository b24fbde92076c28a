import { existsSync } from 'node:fs';
import path from 'node:path';
import { runProcess } from '../../main/support/child-process.ts';
import { programEnvironment } from '../../main/support/program-path.ts';
import { anySignal } from '../../main/support/wait.ts';
import type { DialogsPort, OpenDialogOptions, SaveDialogOptions } from '../ports.ts';
import type { DevelopmentPort } from './development-port.ts';

interface FileDialogsOptions {
  /** Where a dialog starts when its caller names no folder. */
  readonly startFolder: string;
  readonly development: DevelopmentPort;
}

type Request =
  | ({ readonly kind: 'open' } & OpenDialogOptions)
  | ({ readonly kind: 'save' } & SaveDialogOptions);

/** The chosen paths; none when the member canceled. */
type Choice = readonly string[];

/** A member may take all day. */
const DIALOG_TIMEOUT_MS = 86_400_000;
/** Many files may be chosen at once. */
const MAX_OUTPUT_BYTES = 64 * 1024 * 1024;
const EXIT_CANCELED = 1;
const MAX_REMEMBERED = 20;
/** A name may hold a line break, but no path holds two slashes in a row. */
const SEPARATOR = '\n//\n';

/** The system's file dialogs, shown by zenity. A test answers one through the development port, before or while it shows. */
export function createFileDialogs({
  startFolder,
  development,
}: FileDialogsOptions): Pick<DialogsPort, 'open' | 'save'> {
  const prepared: Choice[] = [];
  const asked: Request[] = [];
  let answerShown: ((choice: Choice) => void) | null = null;
  development.add('file-dialogs', () => asked);
  development.add('choose-files', ({ paths = [] }) => {
    const choice = [paths].flat().map(String);
    if (answerShown) answerShown(choice);
    else prepared.push(choice);
    return null;
  });

  async function choose(request: Request, signal: AbortSignal): Promise<Choice> {
    asked.splice(0, asked.push(request) - MAX_REMEMBERED);
    const ready = prepared.shift();
    if (ready) return ready;
    const answered = Promise.withResolvers<Choice>();
    const ended = new AbortController();
    answerShown = answered.resolve;
    try {
      const shown = showDialog(request, startFolder, anySignal(signal, ended.signal));
      return await Promise.race([answered.promise, shown]);
    } finally {
      answerShown = null;
      ended.abort();
    }
  }

  return {
    async open(_owner, options, signal) {
      const filePaths = await choose({ kind: 'open', ...options }, signal);
      return { canceled: filePaths.length === 0, filePaths };
    },
    async save(_owner, options, signal) {
      const [filePath = ''] = await choose({ kind: 'save', ...options }, signal);
      return { canceled: filePath === '', filePath: withExtension(filePath, options) };
    },
  };
}

/** Other systems' dialogs complete a bare name. A file whose replacing the member has not confirmed is never meant. */
function withExtension(file: string, { filters = [] }: SaveDialogOptions): string {
  const extension = filters[0]?.extensions[0] ?? '*';
  const completed = `${file}.${extension}`;
  const isBare = file !== '' && extension !== '*' && !file.toLowerCase().endsWith(`.${extension}`);
  return isBare && !existsSync(completed) ? completed : file;
}

async function showDialog(request: Request, startFolder: string, signal: AbortSignal): Promise<Choice> {
  if (request.kind === 'save' || request.directoryLabel === undefined) {
    return showZenity(zenityArguments(request, startFolder), signal);
  }
  const { title = '', directoryLabel, filters = [] } = request;
  const kinds = [directoryLabel, ...filters.map(({ name }) => name)];
  const [kind] = await showZenity(
    ['--list', `--title=${title}`, '--text=', '--column=', '--hide-header', ...kinds],
    signal,
  );
  if (kind === undefined) return [];
  const wantsFile = filters.some(({ name }) => name === kind);
  const narrowed = wantsFile ? { properties: ['openFile' as const] } : { filters: [] };
  return showZenity(zenityArguments({ ...request, ...narrowed }, startFolder), signal);
}

function zenityArguments(request: Request, startFolder: string): string[] {
  const { kind, title, defaultPath = '', filters = [] } = request;
  const properties: readonly string[] = request.properties;
  const when = (property: string, ...words: string[]) => (properties.includes(property) ? words : []);
  return [
    '--file-selection',
    `--separator=${SEPARATOR}`,
    // The folder chooser hangs without a folder to start in; the closing separator makes it go inside.
    `--filename=${path.isAbsolute(defaultPath) ? defaultPath : path.join(startFolder, defaultPath || path.sep)}`,
    ...(title === undefined ? [] : [`--title=${title}`]),
    ...(kind === 'save' ? ['--save'] : []),
    ...when('openDirectory', '--directory'),
    ...when('multiSelections', '--multiple'),
    ...when('showOverwriteConfirmation', '--confirm-overwrite'),
    ...filters.map(({ name, extensions }) => {
      const patterns = extensions.map((extension) => (extension === '*' ? '*' : `*.${extension}`));
      return `--file-filter=${name} | ${patterns.join(' ')}`;
    }),
  ];
}

async function showZenity(words: readonly string[], signal: AbortSignal): Promise<Choice> {
  const { code, stdout, stderr } = await runProcess('zenity', words, {
    env: programEnvironment(process.env),
    timeoutMs: DIALOG_TIMEOUT_MS,
    maxOutputBytes: MAX_OUTPUT_BYTES,
    signal,
  });
  if (code === 0) return stdout.toString().replace(/\n$/, '').split(SEPARATOR);
  // Without a display it ends with the same code as when the member cancels.
  if (code === EXIT_CANCELED && !/cannot open display/i.test(stderr.toString())) return [];
  throw new Error(`The file dialog ended with code ${code}.`);
}
