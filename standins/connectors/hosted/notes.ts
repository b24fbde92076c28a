/*
 * Keeps notes per account in the store's database and exposes them through search, read and create
 * tools. The handlers reach the notes through notesOf, which adds the sample notes on first use,
 * so even a read can write. An attachment is never put in the JSON of a note: reading gives a
 * link, and readResource resolves it to the content.
 */
import { z } from 'zod';
import { includesFolded } from '../../../main/contracts/values/text.ts';
import { errorResult, jsonResult, tool, type ConnectorCall, type HostedConnector } from '../connector.ts';
import { Documents } from '../documents.ts';

interface Note {
  readonly id: string;
  readonly title: string;
  readonly text: string;
  readonly file?: { readonly name: string; readonly mimeType: string; readonly text: string };
}

/** Longer than a JavaScript number keeps exact, as the ids of many services are. */
const FIRST_ID = 7_310_000_000_000_000_001n;
/**
 * Captures the note id alone; the file name after it is for the reader and plays no part in the
 * lookup.
 */
const FILE_URI = /^notes:\/\/files\/(\d+)\//;

const FIRST_NOTES: readonly Omit<Note, 'id'>[] = [
  {
    title: 'Supplier prices',
    text: 'What the three roasteries offered in spring. The list is attached.',
    file: {
      name: 'supplier-prices.csv',
      mimeType: 'text/csv',
      text: 'Supplier,Bean,Euro per kg\nNorthlight,Arabica,14.20\nTwo Hills,Arabica,13.80\nHarbour,Robusta,9.40\n',
    },
  },
  { title: 'Opening day', text: 'Doors open at eight. Two people at the bar, one at the door.' },
];

function notesOf({ store, account }: ConnectorCall): Documents<Note> {
  const notes = new Documents<Note>(store.database, `notes/${account}`);
  // The first note's id marks an account as seeded. On an empty collection the samples get the ids
  // ending in 001 and 002, and later calls find the first and add nothing.
  if (!notes.find(String(FIRST_ID))) for (const note of FIRST_NOTES) add(notes, note);
  return notes;
}

function add(notes: Documents<Note>, note: Omit<Note, 'id'>): string {
  // The next id follows from the count: with two notes stored it ends in 003. This stays unique
  // only while notes are never removed. BigInt is needed because a number would round ids of this
  // size.
  const id = String(FIRST_ID + BigInt(notes.all().length));
  notes.save({ id, ...note });
  return id;
}

export const NOTES: HostedConnector = {
  key: 'notes',
  name: 'Notes',
  description: 'Search, read and write your notes, and fetch the files attached to them.',
  signIn: 'browser',
  tools: [
    tool(
      {
        name: 'notes.notes_search',
        description: 'Finds notes by a word in their title or text. Without a word it lists all.',
        risk: 'read',
        input: { query: z.string().max(200).default('') },
      },
      (call, { query }) => {
        // The newline keeps a one-line query from matching across the end of the title and the
        // start of the text.
        const found = notesOf(call)
          .all()
          .filter(({ title, text }) => includesFolded(`${title}\n${text}`, query));
        return jsonResult({ notes: found.map(({ id, title }) => ({ id, title })) });
      },
    ),
    tool(
      {
        name: 'notes.notes_read',
        description: 'Reads one note, with the file that is attached to it.',
        risk: 'read',
        input: { id: z.string() },
      },
      (call, { id }) => {
        const note = notesOf(call).find(id);
        if (!note) return errorResult('There is no such note.');
        // Separates the attachment so that its text stays out of the JSON; the link below stands
        // in for it.
        const { file, ...fields } = note;
        const { content } = jsonResult(fields);
        const link = file && {
          type: 'resource_link',
          uri: `notes://files/${id}/${file.name}`,
          name: file.name,
        };
        return { content: link ? [...content, link] : content };
      },
    ),
    tool(
      {
        name: 'notes.notes_create',
        description: 'Writes a new note.',
        risk: 'write',
        input: { title: z.string().min(1).max(200), text: z.string().max(20_000).default('') },
      },
      (call, note) => jsonResult({ id: add(notesOf(call), note), title: note.title }),
    ),
  ],
  readResource(call, uri) {
    // A missing note becomes an empty object, so it ends as undefined just like a note without a
    // file.
    const { file } = notesOf(call).find(FILE_URI.exec(uri)?.[1] ?? '') ?? {};
    return file && [{ uri, mimeType: file.mimeType, blob: Buffer.from(file.text).toString('base64') }];
  },
};
