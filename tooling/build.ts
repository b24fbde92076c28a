import { cpSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { ChunkingContext } from 'rolldown';
import { HELPER_FOLDER, HELPER_NAME } from '../main/updates/helper-protocol.ts';
import { buildPageScripts, bundlePageScript } from '../platform/page-scripts.ts';
import { buildArtifacts, bundleUpdateHelper } from './artifacts.ts';
import { CommandError } from './command.ts';
import { embedTexts } from './embed-texts.ts';
import { buildOfficeArtifacts } from './office-artifacts.ts';
import { fingerprint, keepChunks, replaceFolder } from './outputs.ts';
import { ROOT } from './tool.ts';

export const OUTPUT = path.join(ROOT, 'out');
export const RESOURCES = path.join(OUTPUT, 'packed');
export const PACKED_APPLICATION = path.join(RESOURCES, 'app');
export const MAIN_ENTRY = 'main/shell/entry.ts';
/** Long work that must not hold up the window, each in a file beside the code that starts it. */
const THREADS = {
  'office-text-thread': 'main/office/office-text-thread.ts',
  'transform-thread': 'main/browser/snapshots/transform-thread.ts',
  'cache-conversion-thread': 'main/local-data/runtime/cache-conversion-thread.ts',
  'local-drafts-thread': 'main/product/templates/local-drafts-thread.ts',
};
/** The same, bundled: it is loaded in a quarter of the time. */
export const BUILT_MAIN_ENTRY = 'out/main/entry.js';

/** Each becomes one classic script that runs before anything of its page. */
const BRIDGE_SCRIPTS = {
  index: 'bridge/product-window.ts',
  'runtime-diagnostics': 'bridge/runtime-diagnostics.ts',
  'meeting-reminder': 'bridge/meeting-reminder.ts',
};

/** What page and bridge may import, see lint/borders.js. */
const PAGE_SOURCES = ['renderer', 'bridge', 'platform/page', 'main/contracts'];

/**
 * A packed build talks to no backend: the address can never exist, and the key opens nothing. A release replaces both.
 */
const PUBLIC_CONFIGURATION = {
  SUPABASE_URL: 'https://backend.invalid',
  SUPABASE_PUBLISHABLE_KEY: ['{"alg":"none"}', '{"role":"anon"}', 'unsigned']
    .map((part) => Buffer.from(part).toString('base64url'))
    .join('.'),
  OSTREL_INFERENCE_GATEWAY_URL: 'https://gateway.invalid',
  OSTREL_DESKTOP_BUILD_FLAVOR: 'release',
};

/** What a signed-in window begins with; each is loaded by the one before it. */
const FIRST_SCREEN = ['app/start.tsx', 'views/home/home.tsx', 'views/chats/composer/new-chat-composer.tsx'];

async function buildPage(folder: string): Promise<void> {
  const [{ build, normalizePath }, { default: react }] = await Promise.all([
    import('vite'),
    import('@vitejs/plugin-react'),
  ]);
  /** By module, which part of the first screen needs it first. */
  const firstScreen = new Map<string, string>();
  const addWithImports = (id: string, part: string, graph: ChunkingContext): void => {
    if (firstScreen.has(id)) return;
    firstScreen.set(id, part);
    for (const imported of graph.getModuleInfo(id)?.importedIds ?? []) addWithImports(imported, part, graph);
  };
  const partOfFirstScreen = (id: string, graph: ChunkingContext): string | undefined => {
    for (const file of FIRST_SCREEN) {
      addWithImports(normalizePath(path.join(ROOT, 'renderer', file)), path.parse(file).name, graph);
    }
    return firstScreen.get(id);
  };
  // A test that builds says "test" here, and the page would get the slow libraries that are meant for developers.
  const environment = process.env['NODE_ENV'];
  process.env['NODE_ENV'] = 'production';
  try {
    await build({
      configFile: false,
      root: path.join(ROOT, 'renderer'),
      logLevel: 'warn',
      plugins: [react()],
      build: {
        outDir: folder,
        emptyOutDir: true,
        target: 'es2024',
        // The page's policy allows no "data:" address, however small the file.
        assetsInlineLimit: 0,
        modulePreload: { polyfill: false },
        sourcemap: true,
        reportCompressedSize: false,
        rolldownOptions: {
          output: {
            // Every file reaches the browser in one message, and large messages are slow out of proportion.
            codeSplitting: {
              groups: [
                { name: 'base', test: /node_modules\/(react|react-dom|scheduler|zod)\//, maxSize: 500_000 },
                // What many views share would otherwise be dozens of tiny files, which compress badly.
                { name: 'icons', test: /node_modules\/lucide-react\//, minShareCount: 2 },
                {
                  // It is loaded with the first screen, which must not wait for what only other views share.
                  name: (id, graph) => (partOfFirstScreen(id, graph) ? 'shared' : null),
                  debugName: 'shared',
                  test: /(renderer\/(parts|data|app)|main\/contracts\/values)\/.*tsx?$/,
                  minShareCount: 6,
                },
                {
                  name: (id, graph) => {
                    const part = partOfFirstScreen(id, graph);
                    return part ? `for-${part}` : null;
                  },
                  debugName: 'first screen',
                  minShareCount: 2,
                },
              ],
            },
          },
        },
      },
    });
  } finally {
    if (environment === undefined) delete process.env['NODE_ENV'];
    else process.env['NODE_ENV'] = environment;
  }
}

async function buildBridge(folder: string): Promise<void> {
  for (const [name, source] of Object.entries(BRIDGE_SCRIPTS)) {
    const input = path.join(ROOT, source);
    if (existsSync(input)) writeFileSync(path.join(folder, `${name}.js`), await bundlePageScript(input));
  }
}

async function buildMain(folder: string): Promise<void> {
  const { build } = await import('rolldown');
  await build({
    input: Object.fromEntries(
      Object.entries({ entry: MAIN_ENTRY, ...THREADS }).map(([name, source]) => [
        name,
        path.join(ROOT, source),
      ]),
    ),
    platform: 'node',
    // Makes page scripts in a checkout only; a packed build brings them ready made.
    external: ['rolldown'],
    plugins: [embedTexts()],
    logLevel: 'warn',
    // All in one folder: the code finds its application two folders above itself.
    output: { dir: folder, format: 'esm', chunkFileNames: '[name]-[hash].js', sourcemap: true },
  });
  await buildPageScripts(folder);
}

/** Builds into a folder beside the old one, unless that was made from the same sources. */
async function refresh(
  folder: string,
  sources: readonly string[],
  build: (folder: string) => Promise<void>,
): Promise<void> {
  const stamp = `${folder}.stamp`;
  const now = fingerprint(ROOT, [...sources, 'package-lock.json', 'tooling/build.ts']);
  if (existsSync(folder) && existsSync(stamp) && readFileSync(stamp, 'utf8') === now) return;
  await replaceFolder(folder, build);
  writeFileSync(stamp, now);
}

/** Fails only once none runs any more: the page's build changes the environment that tests would start with. */
async function allEnded<Builds extends readonly Promise<unknown>[] | []>(builds: Builds) {
  await Promise.allSettled(builds);
  return Promise.all(builds);
}

/** Returns the files of the agents' programs, of which `OUTPUT` may hold older versions too. */
export async function buildDevelopment(): Promise<readonly string[]> {
  mkdirSync(OUTPUT, { recursive: true });
  writeFileSync(path.join(OUTPUT, '.gitignore'), '*\n');
  if (!existsSync(path.join(ROOT, 'renderer/index.html'))) {
    throw new CommandError('renderer/index.html is missing: there is no page to build.');
  }
  const [artifacts] = await allEnded([
    buildArtifacts(OUTPUT),
    buildOfficeArtifacts(OUTPUT),
    refresh(path.join(OUTPUT, 'renderer'), PAGE_SOURCES, buildPage),
    refresh(path.join(OUTPUT, 'bridge'), [...PAGE_SOURCES, 'platform/page-scripts.ts'], buildBridge),
  ]);
  return artifacts;
}

/** For the tests, which start the runtime so often that loading its sources each time would take longest. */
export async function buildForRoads(): Promise<void> {
  const main = path.join(OUTPUT, 'main');
  const rebuild = async (folder: string) => {
    await buildMain(folder);
    keepChunks(main, folder);
  };
  await allEnded([buildDevelopment(), refresh(main, ['main', 'platform', 'package.json'], rebuild)]);
}

export async function buildPacked(): Promise<void> {
  const artifacts = await buildDevelopment();
  const sources = [
    ...PAGE_SOURCES,
    'main',
    'agent-engine',
    'platform',
    'build',
    'package.json',
    'tooling/artifacts.ts',
    'out/whisper.stamp',
    'out/media-workers.stamp',
  ];
  await refresh(RESOURCES, sources, async (folder) => {
    for (const file of artifacts) cpSync(file, path.join(folder, path.relative(OUTPUT, file)));
    const application = path.join(folder, 'app');
    await buildMain(path.join(application, 'out/main'));
    for (const part of ['renderer', 'bridge']) {
      cpSync(path.join(OUTPUT, part), path.join(application, 'out', part), {
        recursive: true,
        filter: (file) => !file.endsWith('.map'),
      });
    }
    mkdirSync(path.join(folder, HELPER_FOLDER));
    writeFileSync(path.join(folder, HELPER_FOLDER, HELPER_NAME), await bundleUpdateHelper(), { mode: 0o755 });
    const icons = path.join(ROOT, 'build/icons');
    if (existsSync(icons)) cpSync(icons, path.join(folder, 'icons'), { recursive: true });
    const { name, version } = JSON.parse(readFileSync(path.join(ROOT, 'package.json'), 'utf8'));
    const write = (file: string, content: unknown) =>
      writeFileSync(path.join(application, file), `${JSON.stringify(content, null, 2)}\n`);
    write('package.json', { name, version, type: 'module', packaged: true });
    write('public-configuration.json', PUBLIC_CONFIGURATION);
  });
}
