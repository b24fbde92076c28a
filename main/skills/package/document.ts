/*
 * Turns the bytes of SKILL.md into frontmatter plus Markdown instructions, or into diagnostics.
 * The bytes are split at two delimiter lines, the part between them is parsed as YAML, and the
 * resulting fields are then read one by one. A failure in the first two steps ends the work with a
 * single diagnostic, whereas problems of fields and instructions are collected, so that an author
 * sees them together. The canonical text is derived from the parsed values, not from the original
 * header.
 */
import { isUtf8 } from 'node:buffer';
import { parseDocument, stringify } from 'yaml';
import { isPlainRecord, type PlainRecord } from '../../contracts/values/records.ts';
import { compareCodeUnits, firstCodePoints, utf8Size } from '../../contracts/values/text.ts';
import type { SkillPackageLimits } from './limits.ts';
import type { Checked, SkillDiagnostic, SkillDocument, SkillFrontmatter } from './model.ts';
import { isValidSkillPackageName } from './paths.ts';

const DELIMITER = '---';
const FIELDS: ReadonlySet<string> = new Set(['name', 'description', 'license', 'compatibility', 'metadata']);
const MAX_DESCRIPTION_CHARACTERS = 1024;
const METADATA_KEY = /^[^\0-\x1f\x7f]+$/;

type Report = (message: string) => void;

const failure = (code: string, message: string) => ({ ok: false, diagnostics: [{ code, message }] }) as const;
const badHeader = (message: string) => failure('invalid_frontmatter', message);

/** Without `expectedName` the document may name any package, as one does whose name was just edited. */
export function parseSkillDocument(
  bytes: Uint8Array,
  expectedName: string | undefined,
  limits: SkillPackageLimits,
): Checked<{ readonly document: SkillDocument }> {
  const sections = splitDocument(bytes, limits);
  if (!sections.ok) return sections;
  const header = parseHeader(sections.header);
  if (!header.ok) return header;

  const diagnostics: SkillDiagnostic[] = [];
  const frontmatter = readFrontmatter(header.fields, expectedName, limits, (message) => {
    diagnostics.push({ code: 'invalid_skill_metadata', message });
  });
  const { text, instructions } = sections;
  if (instructions.trim() === '') {
    diagnostics.push({
      code: 'invalid_skill_document',
      message: 'SKILL.md must contain Markdown instructions.',
    });
  }
  // Both tests matter: a blank license, for instance, is reported while a frontmatter object still
  // comes back.
  if (!frontmatter || diagnostics.length > 0) return { ok: false, diagnostics };
  return {
    ok: true,
    // Writing YAML costs as much as reading it, and installation never asks for it.
    document: {
      frontmatter,
      instructions,
      // Nothing is cached, so each read writes the YAML again. Copying this object with a spread
      // would run both getters.
      get canonicalDocument() {
        return canonicalForm(frontmatter, instructions);
      },
      get isCanonical() {
        // Compares with the text before its line ends were normalized, so a file with CRLF line
        // ends parses but does not count as canonical.
        return text === canonicalForm(frontmatter, instructions);
      },
    },
  };
}

function splitDocument(
  bytes: Uint8Array,
  limits: SkillPackageLimits,
): Checked<{ text: string; header: string; instructions: string }> {
  // Looked for in the bytes, because TextDecoder drops the mark by default and the decoded text
  // would no longer show it.
  if (bytes[0] === 0xef && bytes[1] === 0xbb && bytes[2] === 0xbf) {
    return failure('invalid_utf8', 'SKILL.md must not contain a UTF-8 byte-order mark.');
  }
  // Has to come before decoding: this TextDecoder is not fatal and would silently replace
  // malformed sequences with U+FFFD.
  if (!isUtf8(bytes)) return failure('invalid_utf8', 'SKILL.md must contain valid UTF-8.');
  const text = new TextDecoder().decode(bytes);
  // CRLF pairs become LF, so any carriage return still left stood alone: 'a\r\nb' passes as
  // 'a\nb', while 'a\rb' is refused.
  const normalized = text.replaceAll('\r\n', '\n');
  if (normalized.includes('\r')) {
    return failure('invalid_skill_document', 'SKILL.md contains a non-portable carriage return.');
  }
  const lines = normalized.split('\n');
  if (lines[0] !== DELIMITER) return badHeader('SKILL.md must start with a YAML frontmatter delimiter.');
  // The first later line that is exactly '---' closes the header; further ones belong to the
  // Markdown. For '---', 'name: a', '---', 'Text' this is index 2, the header is 'name: a' and the
  // instructions are 'Text'.
  const closing = lines.indexOf(DELIMITER, 1);
  if (closing === -1) return badHeader('SKILL.md frontmatter is missing its closing delimiter.');
  const header = lines.slice(1, closing).join('\n');
  if (utf8Size(header) > limits.maxFrontmatterBytes) {
    return badHeader('SKILL.md frontmatter exceeds the reviewed byte limit.');
  }
  return { ok: true, text, header, instructions: lines.slice(closing + 1).join('\n') };
}

function parseHeader(header: string): Checked<{ fields: PlainRecord }> {
  let fields: unknown;
  try {
    // Duplicate keys become errors. The core schema also types plain scalars, so an unquoted
    // `name: 123` arrives as a number and is later reported as no string.
    const yaml = parseDocument(header, { schema: 'core', strict: true, uniqueKeys: true, logLevel: 'error' });
    // An unknown tag is only a warning.
    if (yaml.errors.length > 0 || yaml.warnings.length > 0) {
      return badHeader('SKILL.md frontmatter is not portable valid YAML.');
    }
    // A count of 0 makes any alias throw here, which the catch below turns into a diagnostic.
    fields = yaml.toJS({ maxAliasCount: 0 });
  } catch {
    return badHeader('SKILL.md frontmatter could not be safely resolved.');
  }
  return isPlainRecord(fields) ? { ok: true, fields } : badHeader('SKILL.md frontmatter must be a mapping.');
}

function readFrontmatter(
  fields: PlainRecord,
  expectedName: string | undefined,
  limits: SkillPackageLimits,
  report: Report,
): SkillFrontmatter | null {
  for (const key of Object.keys(fields)) {
    if (!FIELDS.has(key)) report('Frontmatter contains an unsupported top-level field.');
  }
  // Tests the trimmed value but returns it untrimmed, so surrounding spaces are kept.
  const required = (key: string) => {
    const value = fields[key];
    if (typeof value === 'string' && value.trim() !== '') return value;
    report(`Frontmatter '${key}' must be a non-empty string.`);
    return undefined;
  };
  // Only an absent key is optional. A bare `license:` is present with the value null and is
  // therefore reported.
  const optional = (key: string) => (Object.hasOwn(fields, key) ? required(key) : undefined);
  const name = required('name');
  const description = required('description');
  const license = optional('license');
  const compatibility = optional('compatibility');
  const metadata = readMetadata(fields['metadata'], limits, report);

  // When no name is expected, the name is compared with itself, so only the pattern applies.
  if (name !== undefined && !isValidSkillPackageName(name)) {
    report("Frontmatter 'name' must be lowercase kebab-case and at most 64 characters.");
  } else if (name !== undefined && name !== (expectedName ?? name)) {
    report("Frontmatter 'name' must match the package directory name.");
  }
  if (description && firstCodePoints(description, MAX_DESCRIPTION_CHARACTERS) !== description) {
    report("Frontmatter 'description' exceeds 1,024 characters.");
  }
  if (name === undefined || description === undefined) return null;
  return {
    name,
    description,
    ...(license && { license }),
    ...(compatibility && { compatibility }),
    metadata,
  };
}

function readMetadata(value: unknown, limits: SkillPackageLimits, report: Report): Record<string, string> {
  const entries: [string, string][] = [];
  if (value === undefined) return {};
  if (!isPlainRecord(value)) report("Frontmatter 'metadata' must be a string-to-string map.");
  else if (Object.keys(value).length > limits.maxMetadataEntries) {
    report('Frontmatter metadata exceeds the reviewed entry limit.');
  } else {
    // Sorted so that the canonical form does not depend on the order in which the author wrote the
    // keys.
    for (const key of Object.keys(value).toSorted(compareCodeUnits)) {
      const text = value[key];
      if (!METADATA_KEY.test(key)) report('Frontmatter metadata keys must be portable strings.');
      else if (typeof text === 'string') entries.push([key, text]);
      else report('Frontmatter metadata values must be strings.');
    }
  }
  return Object.fromEntries(entries);
}

/**
 * The keys keep the order in which readFrontmatter builds them, with metadata last, or left out
 * when empty. Name 'a', description 'b' and instructions 'Text' followed by blank lines give
 * '---', 'name: a', 'description: b', '---', 'Text' and one final line break.
 */
function canonicalForm({ metadata, ...fields }: SkillFrontmatter, instructions: string): string {
  const all = Object.keys(metadata).length > 0 ? { ...fields, metadata } : fields;
  // A line width of 0 turns off folding, so long descriptions stay on one line. The line break
  // that `stringify` appends is cut, since the join adds its own.
  const header = stringify(all, { lineWidth: 0 }).trimEnd();
  return [DELIMITER, header, DELIMITER, instructions.trimEnd(), ''].join('\n');
}
