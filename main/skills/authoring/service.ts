import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { newSkillDocument } from '../../contracts/product-api/library/skill-document.ts';
import type { LocalSkillDiscovery } from '../../contracts/product-api/library/skill-discovery.ts';
import { NATIVE_SKILL_PACKAGE_LIMITS as LIMITS } from '../package/limits.ts';
import { SKILL_DOCUMENT, sourceOfFiles, type ValidatedSkillPackage } from '../package/model.ts';
import { isPortablePackagePath, isValidSkillPackageName } from '../package/paths.ts';
import { validateSkillPackage } from '../package/validate.ts';
import type { NativeDesktopSkillPackageChooser, SkillSelection } from './chooser.ts';
import type { LocalSkillDiscoveryService } from './discovery.ts';
import {
  validateExpectedLoad,
  type CloudEditableSkillPackageResolver,
  type SkillVersion,
} from './editable.ts';
import { editorView, type EditorView } from './editor-view.ts';
import { DesktopSkillPackageServiceError, fail } from './error.ts';
import { editedSource, prepareArchive, prepareDirectory, validPackage } from './packages.ts';
import type { PublishedSkill, SkillPublisher } from './publisher.ts';

const BAD_FILE_REQUEST = 'Editable skill file request is invalid.';

interface ServiceOptions {
  readonly discovery: LocalSkillDiscoveryService;
  readonly chooser: NativeDesktopSkillPackageChooser;
  readonly editablePackages: CloudEditableSkillPackageResolver;
  readonly publisher: SkillPublisher;
}

type NewSkill = Readonly<Record<'name' | 'description' | 'instructions' | 'idempotencyKey', string>>;
type FileEdit = SkillVersion & { readonly path: string; readonly content: Uint8Array };
type EditResult =
  | ({ readonly published: true } & PublishedSkill)
  | ({ readonly published: false } & EditorView);

/** What a member does with skills in the window: find, import, write and edit them. */
export class NativeSkillPackageService {
  readonly #options: ServiceOptions;

  constructor(options: ServiceOptions) {
    this.#options = options;
  }

  discoverSkills(scope: LocalDataScope, chooseDirectory: boolean): Promise<LocalSkillDiscovery> {
    return this.#options.discovery.discover(scope, chooseDirectory);
  }

  async createSkill(scope: LocalDataScope, given: NewSkill, signal?: AbortSignal): Promise<PublishedSkill> {
    const { name, description, instructions, idempotencyKey } = given;
    if (!isValidSkillPackageName(name) || description.trim() === '' || instructions.trim() === '') {
      fail('input_invalid', 'A valid package name, description, and instructions are required.');
    }
    const content = Buffer.from(newSkillDocument(name, given));
    const skill = validPackage(sourceOfFiles(name, [{ path: SKILL_DOCUMENT, content }]));
    return this.#options.publisher.publishPreparedPackage(
      { scope, package: skill, base: null, idempotencyKey },
      signal,
    );
  }

  /** Null when the member cancelled the dialog, which is shown when there is no selection from a search. */
  async importSkill(
    scope: LocalDataScope,
    signal: AbortSignal | undefined,
    idempotencyKey: string,
    selectionId?: string,
  ): Promise<PublishedSkill | null> {
    const { chooser, discovery, publisher } = this.#options;
    const selection: SkillSelection | null =
      selectionId === undefined
        ? await chooser.chooseSkillPackage(signal)
        : { kind: 'directory', absolutePath: discovery.resolve(scope, selectionId) };
    if (!selection) return null;
    const read = selection.kind === 'zip' ? prepareArchive : prepareDirectory;
    const skill = await read(selection.absolutePath, signal);
    // Sent again, the command may bring another folder, or the same one with its files mended.
    const contentKey = `${idempotencyKey}-${skill.packageHash.slice(0, 16)}`;
    return publisher.publishPreparedPackage(
      { scope, package: skill, base: null, idempotencyKey: contentKey },
      signal,
    );
  }

  /** An invalid package is shown too, with what is wrong. */
  async loadSkillPackage(version: SkillVersion, signal?: AbortSignal): Promise<EditorView> {
    validateExpectedLoad(version);
    const { source, packageHash } = await this.#options.editablePackages.resolve(version, signal);
    const validation = validateSkillPackage(source, LIMITS);
    if (!validation.ok) return editorView(source, validation.diagnostics);
    assertIdentity(validation.package, packageHash);
    return editorView(source);
  }

  /** An edit that this computer or the cloud refuses comes back with its findings, and the Library is unchanged. */
  async updateSkillFile(
    { path: edited, content, ...version }: FileEdit,
    signal?: AbortSignal,
  ): Promise<EditResult> {
    const { editablePackages, publisher } = this.#options;
    validateExpectedLoad(version, BAD_FILE_REQUEST);
    if (content.byteLength > LIMITS.maxFileBytes || !isPortablePackagePath(edited, LIMITS)) {
      fail('input_invalid', BAD_FILE_REQUEST);
    }
    const installed = await editablePackages.resolve(version, signal);
    const current = validPackage(installed.source);
    assertIdentity(current, installed.packageHash);
    if (!current.files.some((file) => file.path === edited)) {
      fail('input_invalid', 'Only an existing skill file can be edited.');
    }
    const files = current.files.map((file) => (file.path === edited ? { path: edited, content } : file));
    const source = editedSource(current, files);
    try {
      const publication = { scope: version.scope, package: validPackage(source), base: version };
      return { published: true, ...(await publisher.publishPreparedPackage(publication, signal)) };
    } catch (error) {
      if (!(error instanceof DesktopSkillPackageServiceError) || error.diagnostics.length === 0) throw error;
      return { published: false, ...editorView(source, error.diagnostics) };
    }
  }
}

function assertIdentity({ packageHash }: ValidatedSkillPackage, expected: string): void {
  if (packageHash === expected) return;
  fail('publication_invalid', 'Materialized skill no longer matches its governed package identity.');
}
