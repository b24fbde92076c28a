/*
 * Turns cached records into the titled, sectioned documents that a projection hands to agents. A
 * table of layouts states, by collection, which payload fields become the title, the metadata and
 * the sections. The small factories at the bottom build the readers for that table once, when the
 * module loads. Formatting then looks up nothing but the payload: it checks its shape, runs the
 * layout's readers over it, and throws a TypeError on a field of the wrong type instead of leaving
 * it out.
 */
import { isPlainRecord, type PlainRecord } from '../../contracts/values/records.ts';
import { cutWhole } from '../../contracts/values/text.ts';
import type { AuthoritativeRecord } from '../../local-data/cache.ts';
import type { ProjectionCollection, ProjectionDocumentSource } from '../../local-data/projection.ts';

/**
 * Counted as string length, so in UTF-16 units and not in bytes. JSON sections get a higher limit,
 * since their indentation takes up room too.
 */
const MAX_SECTION_CHARACTERS = 256 * 1024;
const MAX_JSON_SECTION_CHARACTERS = 384 * 1024;
/**
 * Added after the cut and not counted against the limit, so a truncated section can end up longer
 * than its maximum.
 */
const TRUNCATED = '\n\n[content truncated by the local projection boundary]';

type Reader = (payload: PlainRecord, id: string) => string;

/** How the records of one collection read to an agent. */
interface DocumentLayout {
  readonly collection: string;
  readonly objectType: string;
  readonly title: Reader;
  readonly metadata: readonly string[];
  /** By heading. */
  readonly sections: Readonly<Record<string, Reader>>;
}

/**
 * Shared by several layouts. Both must stand above LAYOUTS, which reads them while the module
 * loads.
 */
const description = textSection('description');
const instructions = textSection('instructions');

/**
 * Metadata keys and section headings come out in the order written here. Renaming an objectType or
 * a heading changes the published documents.
 */
const LAYOUTS: readonly DocumentLayout[] = [
  {
    collection: 'library_branches',
    objectType: 'library_branch',
    // The title comes from the id alone, so a branch whose payload carries no name can still be
    // formatted.
    title: (_payload, id) => `Library branch ${id}`,
    metadata: [
      'component_type',
      'branch_kind',
      'owner_user_id',
      'lineage_root_id',
      'parent_branch_id',
      'status',
    ],
    sections: {},
  },
  {
    collection: 'skills',
    objectType: 'skill',
    title: requiredText('display_name', 'Skill'),
    metadata: ['slug', 'status', 'library_branch_id'],
    sections: { Description: description, Manifest: jsonSection('package_manifest') },
  },
  {
    collection: 'task_comments',
    objectType: 'task_comment',
    title: requiredText('task_id', 'Task comment', 'Comment on task '),
    metadata: ['task_id', 'author_user_id', 'is_automated', 'automated_kind', 'created_at'],
    // Blank in a comment that only carries files.
    sections: { Comment: textSection('body') },
  },
  {
    collection: 'task_templates',
    objectType: 'task_template',
    title: requiredText('title', 'Task template'),
    metadata: ['execution_type', 'priority', 'library_branch_id'],
    sections: { Description: description, Instructions: instructions },
  },
  {
    collection: 'tasks',
    objectType: 'task',
    title: requiredText('title', 'Task'),
    metadata: [
      'status',
      'priority',
      'execution_type',
      'archived_at',
      'workflow_id',
      'owner_id',
      'reviewer_id',
      'outcome_key',
      'scheduled_for',
      'due_on',
    ],
    sections: {
      Description: description,
      Instructions: instructions,
      Dependencies: jsonSection('input_connections'),
      Result: textSection('result_text'),
      Review: textSection('review_comment'),
    },
  },
  {
    collection: 'user_achievements',
    objectType: 'achievement',
    title: requiredText('achievement_key', 'Achievement', 'Achievement: '),
    metadata: ['achievement_key', 'user_id', 'unlocked_at'],
    sections: {},
  },
  {
    collection: 'workflow_templates',
    objectType: 'workflow_template',
    title: requiredText('title', 'Workflow template'),
    metadata: ['library_branch_id'],
    sections: { Description: description, Definition: jsonSection('definition') },
  },
  {
    collection: 'workflows',
    objectType: 'workflow',
    title: requiredText('title', 'Workflow'),
    metadata: ['archived_at', 'graph_revision'],
    sections: { Description: description },
  },
];

/**
 * Each format function is bound to its own layout, so a caller needs to pass only the record. A
 * new collection becomes available by adding a layout above.
 */
export const OSTREL_PROJECTION_COLLECTIONS: readonly ProjectionCollection[] = LAYOUTS.map((layout) => ({
  collection: layout.collection,
  objectType: layout.objectType,
  format: (record) => formatDocument(layout, record),
}));

/**
 * Fails as a whole: one bad title, metadata value or section means no document for this record.
 * Metadata keys that the payload lacks are still listed, with null, and an empty section keeps its
 * heading.
 */
function formatDocument(layout: DocumentLayout, record: AuthoritativeRecord): ProjectionDocumentSource {
  const { collection, id, organizationId, revision, updatedAt, payload } = record;
  if (!isPlainRecord(payload)) throw new TypeError(`Cached ${collection}/${id} payload must be an object.`);
  return {
    id,
    organizationId,
    revision,
    updatedAt,
    objectType: layout.objectType,
    title: layout.title(payload, id),
    metadata: Object.fromEntries(layout.metadata.map((key) => [key, optionalScalar(payload, key)])),
    sections: Object.entries(layout.sections).map(([heading, read]) => ({
      heading,
      content: read(payload, id),
    })),
  };
}

/**
 * The label serves only the error message; the prefix becomes part of the title. With the key
 * "task_id" and the prefix "Comment on task ", the value "T1" reads "Comment on task T1". A
 * missing, non-string or blank value throws.
 */
function requiredText(key: string, label: string, prefix = ''): Reader {
  return ({ [key]: value }) => {
    if (typeof value !== 'string' || value.trim() === '')
      throw new TypeError(`${label} requires a nonempty ${key}.`);
    // Blankness is tested on a trimmed copy, but the value goes out with its own spaces.
    return prefix + value;
  };
}

/**
 * Missing and null both give an empty section, while a number or an object throws.
 */
function textSection(key: string): Reader {
  return ({ [key]: value = null }) => {
    if (value !== null && typeof value !== 'string') throw new TypeError(`${key} must be nullable text.`);
    return boundedText(value ?? '', MAX_SECTION_CHARACTERS);
  };
}

/**
 * Null or missing gives an empty string, but other empty values are still printed: an empty array
 * reads "[]". The cut applies to the printed text, so a truncated section is no longer parseable
 * JSON.
 */
function jsonSection(key: string): Reader {
  return ({ [key]: value = null }) =>
    value === null ? '' : boundedText(JSON.stringify(value, null, 2), MAX_JSON_SECTION_CHARACTERS);
}

/**
 * Turns a missing key into null and keeps false, 0 and the empty string as they are. Arrays and
 * objects throw, because metadata holds flat values.
 */
function optionalScalar(payload: PlainRecord, key: string): string | number | boolean | null {
  const value = payload[key] ?? null;
  if (value === null || typeof value === 'string' || typeof value === 'number' || typeof value === 'boolean')
    return value;
  throw new TypeError(`${key} must be a nullable JSON scalar.`);
}

/**
 * Text exactly at the limit passes unchanged. With a limit of 262144, a text of 262145 units is
 * cut and gets the marker.
 */
function boundedText(text: string, maxCharacters: number): string {
  return text.length <= maxCharacters ? text : cutWhole(text, maxCharacters) + TRUNCATED;
}
