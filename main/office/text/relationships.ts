import { posix } from 'node:path';
import type { OfficePackage } from './package.ts';
import { child, elements, parseXml, type XmlElement } from './xml.ts';

export interface Relationship {
  readonly type: string;
  /** A path in the package, which need not hold it. */
  readonly target: string;
}

export type Relationships = ReadonlyMap<string, Relationship>;

/** By their ids. The empty name stands for the package itself. */
export function relationships(file: OfficePackage, part: string): Relationships {
  const folder = posix.dirname(part);
  const list = optionalXml(file, posix.join(folder, '_rels', `${posix.basename(part)}.rels`));
  const found = new Map<string, Relationship>();
  for (const { attributes } of elements(child(list, 'Relationships'), 'Relationship')) {
    const { Id: id, Target: written, TargetMode: mode, Type: type = '' } = attributes;
    const target = written && mode !== 'External' ? resolveTarget(folder, written) : null;
    if (id && target !== null) found.set(id, { type, target });
  }
  return found;
}

export function relationshipOfType(all: Relationships, suffix: string): string | undefined {
  return all.values().find(({ type }) => type.endsWith(suffix))?.target;
}

/** Undefined for a part that nothing names, or that the package lacks. */
export function optionalXml(file: OfficePackage, part: string | undefined): XmlElement | undefined {
  return file.has(part) ? parseXml(file.text(part)) : undefined;
}

function resolveTarget(folder: string, written: string): string | null {
  try {
    const target = decodeURIComponent(written);
    const resolved = target.startsWith('/') ? posix.normalize(target.slice(1)) : posix.join(folder, target);
    return resolved === '..' || resolved.startsWith('../') ? null : resolved;
  } catch {
    return null;
  }
}
