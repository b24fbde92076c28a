// The programs that the runtime starts for its agents, and the manifests that pin them.
import { execFileSync } from 'node:child_process';
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import process from 'node:process';
import {
  OPENCODE_PINNED_VERSION,
  PINNED_CAPABILITY_CONTRACT_VERSION,
  PINNED_PLUGIN_API_VERSION,
} from '../main/contracts/agents/engine-names.ts';
import {
  AGENT_SCRIPT_NAMES,
  AGENT_SCRIPTS_MANIFEST_NAME,
  ENGINE_MANIFEST_SCHEMA_VERSION,
  engineManifestName,
  MEDIA_WORKER_NAMES,
  MEDIA_WORKERS_MANIFEST_NAME,
  RELEASE_HOST,
  RIPGREP_IDENTITY,
  RIPGREP_RELEASE_URL,
  ripgrepManifestName,
  WHISPER_MODEL_IDENTITY,
  WHISPER_MODEL_MANIFEST_NAME,
  WHISPER_RUNTIME_IDENTITY,
  whisperManifestName,
  type OpenCodeArtifactManifest,
} from '../main/engine/artifacts.ts';
import { resolveOpenCodeArtifactPlatform } from '../main/engine/resources.ts';
import { WITHOUT_DEBUGGER } from '../main/support/child-process.ts';
import { sha256 } from '../main/support/digest.ts';
import { CommandError } from './command.ts';
import { embedTexts } from './embed-texts.ts';
import { isMediaLibrary, mediaLibraryFiles } from './media-libraries.ts';
import { fingerprint } from './outputs.ts';
import { ROOT } from './tool.ts';
import { ownWhisperFiles, pinnedVoiceModel, WHISPER_SETTINGS } from './voice-model.ts';

/** A runtime that was started from an earlier build may need its files for so long. */
const KEEP_SUPERSEDED_MS = 24 * 60 * 60 * 1000;

const ENGINE_ENTRY = 'agent-engine/main.ts';
const WHISPER_STAND_IN_ENTRY = 'standins/whisper/main.ts';
/**
 * Typed by the keys of the script names, so a new name without an entry here fails the type check.
 */
const SCRIPT_ENTRIES: Record<keyof typeof AGENT_SCRIPT_NAMES, string> = {
  plugin: 'main/plugin/server.ts',
  metadataPlugin: 'main/plugin/metadata.ts',
  agentData: 'main/tools/ostrel-data/entry.ts',
  scriptRunner: 'main/tools/script-runner/entry.ts',
};

/**
 * To a shell the second line runs this file with the Node.js of whoever started it; to Node.js it is a string and a
 * comment. So a program needs no Node.js on its PATH, and the build names no path of this machine.
 */
const PROGRAM_PREAMBLE = `#!/bin/sh\n':' //; exec "/proc/$PPID/exe" ${WITHOUT_DEBUGGER} --disable-warning=ExperimentalWarning "$0" "$@"\n`;

type Files = Readonly<Record<string, string | Buffer>>;

/**
 * What a maker hands to install: the contents to write, the sources that decide when to build
 * again, and the manifests that pin the result.
 */
interface Artifact {
  readonly files: Files;
  /** What it was made from, below the root. */
  readonly sources: readonly string[];
  readonly manifestName: string;
  /**
   * A function, because the directory is named after a digest of the files, which install computes
   * only later.
   */
  readonly manifest: (directory: string) => object;
  /** By file name. */
  readonly moreManifests?: Readonly<Record<string, object>>;
}

export const platform = () => resolveOpenCodeArtifactPlatform(process.platform, process.arch);

/**
 * Bundles an entry into one ES module, held in memory, and lists the files that it came from.
 * Installed packages are not listed: package-lock.json is part of each stamp and stands for them.
 */
async function bundle(entry: string): Promise<{ code: string; sources: string[] }> {
  // Imported on use, so a build that finds everything current does not get here.
  const { build } = await import('rolldown');
  // The plugin receives this list, and it is read only after the build has ended.
  const texts: string[] = [];
  const { output } = await build({
    plugins: [embedTexts(texts)],
    input: path.join(ROOT, entry),
    cwd: ROOT,
    platform: 'node',
    external: isMediaLibrary,
    logLevel: 'warn',
    write: false,
    output: { format: 'esm', codeSplitting: false, comments: false },
  });
  // Code splitting is off, so the first output is the whole program.
  const [{ code, moduleIds }] = output;
  // Also drops ids that are not files below the root, which could not be checked for changes
  // later.
  const own = moduleIds.filter((id) => id.startsWith(ROOT) && !id.includes('node_modules'));
  return { code, sources: [...own, ...texts].map((id) => path.relative(ROOT, id)) };
}

async function makeEngine(): Promise<Artifact> {
  const { code, sources } = await bundle(ENGINE_ENTRY);
  const name = 'opencode.mjs';
  // The preamble must come first, since "#!" counts only at the very start of a file. The digests
  // below cover both parts.
  const program = PROGRAM_PREAMBLE + code;
  const project = `https://${RELEASE_HOST}/ostrel/opencode`;
  const tag = `v${OPENCODE_PINNED_VERSION}`;
  return {
    files: { [name]: program },
    sources,
    manifestName: engineManifestName(platform()),
    // The program is built here and not unpacked from an archive, so its own digest fills the
    // archive's field too. The desktop version comes from package.json, which is one reason why
    // that file is part of the stamp.
    manifest: (directory): OpenCodeArtifactManifest => ({
      schema_version: ENGINE_MANIFEST_SCHEMA_VERSION,
      desktop_version: JSON.parse(readFileSync(path.join(ROOT, 'package.json'), 'utf8')).version,
      opencode_version: OPENCODE_PINNED_VERSION,
      opencode_commit_or_release: tag,
      sdk_version: OPENCODE_PINNED_VERSION,
      plugin_api_version: PINNED_PLUGIN_API_VERSION,
      capability_contract_version: PINNED_CAPABILITY_CONTRACT_VERSION,
      platform: platform(),
      source_archive_url: `${project}/releases/download/${tag}/${platform()}.tar.gz`,
      source_archive_sha256: sha256(program),
      archive_entry: name,
      artifact_relative_path: `${directory}/${name}`,
      platform_artifact_sha256: sha256(program),
      mach_o_content_sha256: null,
      mach_o_content_byte_size: null,
      license_spdx: 'MIT',
      license_url: `${project}/${tag}/LICENSE`,
    }),
  };
}

/** One executable file. */
export async function bundleProgram(entry: string): Promise<string> {
  return PROGRAM_PREAMBLE + (await bundle(entry)).code;
}

export const bundleUpdateHelper = () => bundleProgram('main/tools/update-helper/entry.ts');

async function makeRipgrep(): Promise<Artifact> {
  const { rgPath } = await import('@vscode/ripgrep');
  // The output starts with the program's name and then its version, so the second word is the
  // version.
  const [, version] = execFileSync(rgPath, ['--version'], { encoding: 'utf8' }).split(/\s/);
  // The manifest states the pinned identity, so another version must stop the build before it is
  // recorded under the wrong one.
  if (version !== RIPGREP_IDENTITY.version) {
    throw new CommandError(
      `The installed ripgrep is ${version}, but the runtime is pinned to ${RIPGREP_IDENTITY.version}.`,
    );
  }
  const program = readFileSync(rgPath);
  // No sources, because the program comes from an installed package: a change in package-lock.json
  // is what makes it anew.
  return {
    files: { rg: program },
    sources: [],
    manifestName: ripgrepManifestName(platform()),
    manifest: (directory) => ({
      ...RIPGREP_IDENTITY,
      platform: platform(),
      source_archive_url: `${RIPGREP_RELEASE_URL}${platform()}.tar.gz`,
      source_archive_sha256: sha256(program),
      archive_entry: 'rg',
      artifact_relative_path: `${directory}/rg`,
      artifact_sha256: sha256(program),
      mach_o_content_sha256: null,
      mach_o_content_byte_size: null,
      pe_content_sha256: null,
      pe_content_byte_size: null,
    }),
  };
}

async function makeAgentScripts(): Promise<Artifact> {
  const scripts = await Promise.all(
    Object.entries(AGENT_SCRIPT_NAMES).map(async ([key, name]) => ({
      name,
      ...(await bundle(SCRIPT_ENTRIES[key as keyof typeof AGENT_SCRIPT_NAMES])),
    })),
  );
  // The package.json makes Node.js read ".js" files in this folder as ES modules, the format that
  // the bundler writes.
  return {
    files: {
      ...Object.fromEntries(scripts.map(({ name, code }) => [name, code])),
      'package.json': '{ "type": "module" }\n',
    },
    sources: scripts.flatMap(({ sources }) => sources),
    manifestName: AGENT_SCRIPTS_MANIFEST_NAME,
    // Digests are given for the scripts only. The package.json still counts towards the folder's
    // name, since that is made from all files.
    manifest: (directory) => ({
      schema_version: 1,
      directory,
      sha256: Object.fromEntries(scripts.map(({ name, code }) => [name, sha256(code)])),
    }),
  };
}

async function makeWhisper(): Promise<Artifact> {
  // A program named in the environment is copied as it is. If the variable is unset or empty, the
  // bundled one takes its place, with the preamble that makes it executable.
  const own = process.env[WHISPER_SETTINGS.program];
  const standIn = own ? null : await bundle(WHISPER_STAND_IN_ENTRY);
  const name = standIn ? 'whisper-cli.mjs' : 'whisper-cli';
  const program = standIn ? PROGRAM_PREAMBLE + standIn.code : readFileSync(own ?? '');
  // The model is not among the files. Only its size and digest are recorded, in a second manifest,
  // so another model does not change the version folder.
  const model = pinnedVoiceModel();
  return {
    files: { [name]: program },
    // The preamble names a flag from there.
    sources: [...(standIn?.sources ?? []), 'standins/whisper/model.ts', 'main/support/child-process.ts'],
    manifestName: whisperManifestName(platform()),
    manifest: (directory) => ({
      ...WHISPER_RUNTIME_IDENTITY,
      platform: platform(),
      distribution: 'unsigned',
      artifact_relative_path: `${directory}/${name}`,
      artifact_sha256: sha256(program),
    }),
    moreManifests: {
      [WHISPER_MODEL_MANIFEST_NAME]: {
        ...WHISPER_MODEL_IDENTITY,
        byte_size: model.length,
        sha256: sha256(model),
      },
    },
  };
}

async function makeMediaWorkers(): Promise<Artifact> {
  const [parser, decoder] = await Promise.all([
    bundle('main/tools/media-parser/entry.ts'),
    bundle('main/tools/audio-decoder/entry.ts'),
  ]);
  // The bundler leaves the media libraries as imports, so their files are installed along with the
  // workers.
  const files: Files = {
    [MEDIA_WORKER_NAMES.parser]: parser.code,
    [MEDIA_WORKER_NAMES.audioDecoder]: decoder.code,
    ...mediaLibraryFiles(),
  };
  return {
    files,
    sources: [...parser.sources, ...decoder.sources, 'tooling/media-libraries.ts'],
    manifestName: MEDIA_WORKERS_MANIFEST_NAME,
    // Unlike the agent scripts' manifest, this one has a digest for every file, libraries
    // included.
    manifest: (directory) => ({
      schema_version: 1,
      directory,
      sha256: Object.fromEntries(Object.entries(files).map(([name, content]) => [name, sha256(content)])),
    }),
  };
}

/**
 * The key names both the folder below "artifacts" and the stamp file, and buildArtifacts compares
 * it with "whisper", so renaming one has effects beyond this table.
 */
const ARTIFACTS = {
  opencode: makeEngine,
  ripgrep: makeRipgrep,
  'agent-scripts': makeAgentScripts,
  whisper: makeWhisper,
  'media-workers': makeMediaWorkers,
};

/** Readers see the old file or the new one, and a process that runs the old one keeps it. */
export function replaceFile(file: string, content: string | Buffer, mode = 0o644): void {
  // The draft lies beside the target, because a rename replaces a file in one step only within a
  // file system. The process id keeps two builds from writing the same draft, and within one
  // process the synchronous calls cannot overlap.
  const draft = `${file}.${process.pid}`;
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(draft, content, { mode });
  renameSync(draft, file);
}

/**
 * Each version lies in a folder named after its content, and the manifest is replaced last: builds may run side by
 * side, and none takes a file from under a running runtime. Returns the files that it wrote.
 */
function install(resources: string, name: string, artifact: Artifact): string[] {
  const { files, manifestName, manifest, moreManifests } = artifact;
  // A digest over the files' digests, cut to 16 characters. The same contents in the same order
  // lead to the same folder, and a change in one file leads to a new one.
  const version = sha256(Object.values(files).map(sha256).join()).slice(0, 16);
  const folder = path.join(resources, 'artifacts', name, version);
  const written = Object.entries(files).map(([fileName, content]) => {
    const file = path.join(folder, fileName);
    // An intact file is left alone. One that was altered after its installation is replaced, which
    // is how a build repairs a version.
    if (!existsSync(file) || !readFileSync(file).equals(Buffer.from(content)))
      replaceFile(file, content, 0o555);
    return file;
  });
  const manifests = { ...moreManifests, [manifestName]: manifest(`${name}/${version}`) };
  const manifestFiles = Object.entries(manifests).map(([fileName, content]) => {
    const file = path.join(resources, 'manifests', fileName);
    replaceFile(file, `${JSON.stringify(content, null, 2)}\n`);
    return file;
  });
  // The artifact's own files must come first: buildArtifacts takes the folder of the first path as
  // the version's folder.
  return [...written, ...manifestFiles];
}

/** A version's folder bears the time at which a build last found it current. */
export function removeSuperseded(current: string): void {
  // Must come before the loop, which visits the current folder too: its fresh time is what saves
  // it there.
  utimesSync(current, new Date(), new Date());
  const versions = path.dirname(current);
  for (const name of readdirSync(versions)) {
    const folder = path.join(versions, name);
    // A parallel build may have removed the folder since it was listed. Its time then counts as
    // infinite, the age becomes minus infinity, and nothing is removed.
    const age = Date.now() - (statSync(folder, { throwIfNoEntry: false })?.mtimeMs ?? Infinity);
    // After 25 hours without being current a version goes; after 23 it stays.
    if (age > KEEP_SUPERSEDED_MS) rmSync(folder, { recursive: true, force: true });
  }
}

/** Builds what has changed into "artifacts" and "manifests" below the folder. Returns the files of the current versions. */
export async function buildArtifacts(resources: string): Promise<string[]> {
  // Elsewhere an executable is verified as a signed image, which only a release can make of the engine.
  if (process.platform !== 'linux') return [];
  // The artifacts are made concurrently, and the failure of one rejects the whole build.
  const built = Object.entries(ARTIFACTS).map(async ([name, make]) => {
    const stampFile = path.join(resources, `${name}.stamp`);
    // The outputs are hashed along with the sources, so a damaged installed file causes a rebuild
    // just as an edited source does.
    const stampOf = (sources: readonly string[], outputs: readonly string[]) => ({
      sources,
      outputs,
      fingerprint: fingerprint(ROOT, [
        ...sources,
        ...outputs,
        'package.json',
        'package-lock.json',
        'tooling/artifacts.ts',
        ...(name === 'whisper' ? ownWhisperFiles() : []),
      ]),
    });
    let stamp = existsSync(stampFile)
      ? (JSON.parse(readFileSync(stampFile, 'utf8')) as ReturnType<typeof stampOf>)
      : null;
    // Checks the files that the last build listed. That is enough to notice a new import, since
    // one of the listed files must change to bring it in.
    if (!stamp || stamp.fingerprint !== stampOf(stamp.sources, stamp.outputs).fingerprint) {
      const began = Date.now();
      const artifact = await make();
      // The arguments are evaluated first, so install has written the files before their
      // fingerprint is taken.
      stamp = stampOf(
        artifact.sources,
        install(resources, name, artifact).map((file) => path.relative(ROOT, file)),
      );
      // A source saved during the build may be newer than what was bundled, and a stamp would then
      // declare the old output current. Without a stamp the next build starts over. A time equal
      // to the start counts as unsteady too.
      const isSteady = artifact.sources.every((source) => statSync(path.join(ROOT, source)).mtimeMs < began);
      if (isSteady) replaceFile(stampFile, JSON.stringify(stamp));
    }
    // Stamps hold paths relative to the root, whichever folder was built into, so they are
    // resolved against it here.
    const files = stamp.outputs.map((file) => path.join(ROOT, file));
    // Runs even when nothing was rebuilt, so that the version in use keeps a recent time.
    removeSuperseded(path.dirname(files[0] ?? ''));
    return files;
  });
  return (await Promise.all(built)).flat();
}
