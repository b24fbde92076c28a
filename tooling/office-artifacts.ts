// What a development build on Linux has in the place of the packaged Python and the computer-use driver.
import {
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import process from 'node:process';
import { pythonManifestName, type SystemPythonManifest } from '../main/engine/artifacts.ts';
import { cuaDriverPath } from '../main/office/computer-driver.ts';
import { sha256 } from '../main/support/digest.ts';
import { bundleProgram, platform, removeSuperseded, replaceFile } from './artifacts.ts';
import { fingerprint, replaceFolder } from './outputs.ts';
import { hasPythonModule, PYTHON_MODULES_FOLDER, SYSTEM_PYTHON } from './system-packages.mjs';
import { ROOT } from './tool.ts';

const EXCEL_SERVER = 'standins/excel-server/excel_mcp';
/**
 * These go into the fingerprint that buildDriver compares, so a change to one of them has the
 * driver bundled again.
 */
const DRIVER_SOURCES = ['standins/computer-driver', 'main/contracts/agents/toolsets.ts', 'package-lock.json'];

/** Each distribution with its module. Without one of these there is no managed Python. */
const REQUIRED = {
  openpyxl: 'openpyxl',
  python_docx: 'docx',
  pandas: 'pandas',
  lxml: 'lxml',
  Pillow: 'PIL',
  uvicorn: 'uvicorn',
};
/** What those need, as far as this system has it. */
const DEPENDENCIES = {
  numpy: 'numpy',
  python_dateutil: 'dateutil',
  pytz: 'pytz',
  six: 'six.py',
  et_xmlfile: 'et_xmlfile',
  jdcal: 'jdcal.py',
  click: 'click',
  h11: 'h11',
  asgiref: 'asgiref',
  typing_extensions: 'typing_extensions.py',
};

/**
 * One Python package as addDistribution lays it down. Name and version form its requirement line
 * and the name of its dist-info folder.
 */
interface Distribution {
  readonly name: string;
  readonly version: string;
  /**
   * A folder for a package, or a single file for a module such as six.py.
   */
  readonly source: string;
}

export async function buildOfficeArtifacts(resources: string): Promise<void> {
  if (process.platform === 'linux') await Promise.all([buildPython(resources), buildDriver(resources)]);
}

/**
 * Bundles the driver again only when its sources have changed since the last time, as the stamp
 * beside it tells.
 */
async function buildDriver(resources: string): Promise<void> {
  const program = cuaDriverPath(path.join(resources, 'artifacts'), platform());
  const [stamp, now] = [path.join(resources, 'cua-driver.stamp'), fingerprint(ROOT, DRIVER_SOURCES)];
  if (existsSync(program) && existsSync(stamp) && readFileSync(stamp, 'utf8') === now) return;
  replaceFile(program, await bundleProgram('standins/computer-driver/main.ts'), 0o555);
  // The stamp comes after the program. If bundling throws, the old stamp stays and the next run
  // tries again.
  replaceFile(stamp, now);
}

/**
 * Lays out a site-packages folder from the system's modules and the Excel server. The folder is
 * named after the hash of its requirements, so a new version of one part leads to a new folder.
 */
async function buildPython(resources: string): Promise<void> {
  const manifestFile = path.join(resources, 'manifests', pythonManifestName(platform()));
  const required = installed(REQUIRED);
  // installed() leaves out what it can't find, so a shorter list means that a required module is
  // missing. The manifest then goes as well, and one from an earlier build doesn't stay behind.
  if (required.length < Object.keys(REQUIRED).length || !hasPythonModule('ensurepip'))
    return rmSync(manifestFile, { force: true });

  const server = path.join(ROOT, EXCEL_SERVER);
  // The server's version comes from the contents of its files. An edit changes the version, then
  // the requirements and then the folder's name, which is what makes the server be copied again.
  const serverVersion = sha256(
    filesOf(server)
      .map((file) => readFileSync(path.join(server, file)))
      .join(),
  );
  const distributions = [
    ...required,
    ...installed(DEPENDENCIES),
    { name: 'excel_mcp_server', version: `0+${serverVersion.slice(0, 12)}`, source: server },
  ];
  // One line for each distribution, such as "six==1.16.0". The same text names the folder, lies in
  // it as requirements.txt and gives the manifest its hash.
  const requirements = distributions.map(({ name, version }) => `${name}==${version}\n`).join('');
  const directory = `python/${sha256(requirements).slice(0, 16)}`;
  const folder = path.join(resources, 'artifacts', directory);
  // A folder with this name can be used as it is: replaceFolder moves it into place only when it
  // has been filled.
  if (!existsSync(folder)) {
    await replaceFolder(folder, async (draft) => {
      const packages = path.join(draft, 'office', 'site-packages');
      for (const distribution of distributions) addDistribution(packages, distribution);
      writeFileSync(path.join(draft, 'office', 'requirements.txt'), requirements);
    });
  }
  removeSuperseded(folder);
  const manifest: SystemPythonManifest = {
    schema_version: 1,
    system_interpreter: realpathSync(SYSTEM_PYTHON),
    directory,
    office_requirements_sha256: sha256(requirements),
  };
  // Written last, when the folder that the manifest names is in place.
  replaceFile(manifestFile, `${JSON.stringify(manifest, null, 2)}\n`);
}

/**
 * Finds versions by the names of the metadata entries beside the modules, without starting Python.
 * A module that lacks its entry or its source is left out without an error: buildPython counts the
 * required ones and does without the others.
 */
function installed(modules: Readonly<Record<string, string>>): Distribution[] {
  const entries = existsSync(PYTHON_MODULES_FOLDER) ? readdirSync(PYTHON_MODULES_FOLDER) : [];
  return Object.entries(modules).flatMap(([name, module]) => {
    // The names are joined into one text, so "m" lets the pattern match a single line of it, and
    // "i" allows for another spelling of the name. "Pillow-9.4.0.egg-info" gives 9.4.0.
    const record = new RegExp(String.raw`^${name}-(.+)\.(?:egg|dist)-info$`, 'im');
    const version = record.exec(entries.join('\n'))?.[1];
    const source = path.join(PYTHON_MODULES_FOLDER, module);
    return version !== undefined && existsSync(source) ? [{ name, version, source }] : [];
  });
}

/** The system's packages are linked and take no room here; a base is built by copying what the links lead to. */
function addDistribution(packages: string, { name, version, source }: Distribution): void {
  const module = path.basename(source);
  const target = path.join(packages, module);
  const isFolder = statSync(source).isDirectory();
  // A system package gets a real folder with a link for each entry, not one link for the whole, so
  // that its tests can be left out. The server, which lies below ROOT, and single files are
  // copied.
  if (isFolder && !source.startsWith(ROOT)) {
    mkdirSync(target, { recursive: true });
    for (const entry of readdirSync(source).filter((one) => one !== 'tests'))
      symlinkSync(path.join(source, entry), path.join(target, entry));
  } else cpSync(source, target, { recursive: true });

  // Listed from the target, after the tests have been left out, and with paths relative to
  // site-packages, as RECORD has them.
  const files = isFolder ? filesOf(target).map((file) => `${module}/${file}`) : [module];
  const info = path.join(packages, `${name}-${version}.dist-info`);
  mkdirSync(info);
  // The least that Python's package metadata needs to find a distribution by name and version. The
  // hash and size in RECORD may be empty, hence the two bare commas.
  writeFileSync(path.join(info, 'METADATA'), `Metadata-Version: 2.1\nName: ${name}\nVersion: ${version}\n`);
  writeFileSync(path.join(info, 'RECORD'), files.map((file) => `"${file}",,\n`).join(''));
}

/** Follows links. */
function filesOf(folder: string): string[] {
  // The order is sorted because the server's version is a hash over the files in this order.
  // Python's bytecode caches are left out, or merely running the server could change that version.
  return readdirSync(folder)
    .filter((name) => name !== '__pycache__')
    .toSorted()
    .flatMap((name) => {
      const place = path.join(folder, name);
      return statSync(place).isDirectory() ? filesOf(place).map((file) => `${name}/${file}`) : [name];
    });
}
