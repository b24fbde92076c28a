// Who may import whom. The folder tree is the architecture; this rule keeps it true.
import path from 'node:path';
import { fileURLToPath } from 'node:url';

const root = path.resolve(path.dirname(fileURLToPath(import.meta.url)), '../..');

/** Read by the main process, the bridge, the engine plugin and the page alike: no files, no sockets, no host runtime. */
const PURE = 'main/contracts';
const PURE_PACKAGES = new Set(['zod']);

/** The subsystems of main/ from the ground up: each imports only those before it. */
const LAYERS = [
  'support',
  'scripts',
  'updates',
  'cloud',
  'repositories',
  'cloud-client',
  'local-data',
  'governance',
  'harness',
  'skills',
  'office',
  'engine',
  'data-broker',
  'projects',
  'harness-state',
  'connectors',
  'browser',
  'automations',
  'product-tools',
  'chat',
  'plugin',
  'generations',
  'plans',
  'tasks',
  'mail-calendar',
  'voice',
  'media',
  'meetings',
  'product',
  'ipc',
  'composition',
  'shell',
  'tools',
];

const within = (file, folder) => file === folder || file.startsWith(`${folder}/`);
const isPure = (file) => within(file, PURE);
const subsystemOf = (file) => /^main\/([^/]+)\//.exec(file)?.[1];
const isTest = (file) => /\.test\.tsx?$|\/testing\//.test(file);

/** Answers why `from` may not import `to`, or null. Both are paths below the root. */
function refusal(from, to, typeOnly) {
  const fromPure = isPure(from);
  const toPure = isPure(to);
  if (toPure) return null;
  if (fromPure) return 'this folder is pure and imports nothing from outside it';
  const [top] = from.split('/');
  const [target] = to.split('/');
  if (top === 'main') {
    if (target === 'platform') {
      if (typeOnly && to === 'platform/ports.ts') return null;
      return from === 'main/shell/entry.ts'
        ? null
        : 'services are handed their ports; import only types, from platform/ports.ts';
    }
    if (target !== 'main') return 'the main process imports nothing of the other top folders';
    const subsystem = subsystemOf(to);
    if (subsystem === subsystemOf(from) || subsystem === 'support') return null;
    if (!LAYERS.includes(subsystem)) return `main/${subsystem} has no place in the order of layers yet`;
    if (LAYERS.indexOf(subsystem) > LAYERS.indexOf(subsystemOf(from))) {
      return `main/${subsystem} lies above this layer; declare a port here and let the composition fill it`;
    }
    if (to.split('/').length === 3) return null;
    return `the public modules of main/${subsystem} are the files directly in that folder`;
  }
  const allowed = {
    platform: ['platform', 'main/support'],
    bridge: ['bridge', 'platform/page'],
    renderer: ['renderer'],
    // Its chats are kept like every other database that nothing else can fill again.
    'agent-engine': ['agent-engine', 'main/support', 'main/local-data/sqlite.ts'],
    // The cloud checks skill packages by the same rules as the desktop.
    standins: ['standins', 'main/support', 'main/skills/package.ts', 'main/skills/failures.ts'],
  }[top];
  if (!allowed || allowed.some((folder) => within(to, folder))) return null;
  if (top === 'renderer' && typeOnly && within(to, 'bridge')) return null;
  return `${top}/ imports only ${allowed.join(', ')} and ${PURE}`;
}

const imports = {
  meta: { type: 'problem' },
  create(context) {
    const file = path.relative(root, context.filename).split(path.sep).join('/');
    if (isTest(file)) return {};
    const check = (node) => {
      const source = node.source?.value;
      if (typeof source !== 'string') return;
      if (!source.startsWith('.')) {
        if (isPure(file) && !PURE_PACKAGES.has(source.split('/')[0])) {
          context.report({
            node,
            message: `"${source}": this folder is pure and uses no package but ${[...PURE_PACKAGES].join(', ')}.`,
          });
        }
        return;
      }
      if (/\.jsx?$/.test(source) && !file.endsWith('.js')) {
        context.report({ node, message: `"${source}": import the .ts file, Node.js runs it directly.` });
        return;
      }
      const target = path
        .relative(root, path.resolve(path.dirname(context.filename), source))
        .split(path.sep)
        .join('/');
      const specifiers = node.specifiers ?? [];
      const typeOnly =
        node.importKind === 'type' ||
        node.exportKind === 'type' ||
        (specifiers.length > 0 && specifiers.every((specifier) => specifier.importKind === 'type'));
      const why = refusal(file, target, typeOnly);
      if (why) context.report({ node, message: `"${source}": ${why}.` });
    };
    return {
      ImportDeclaration: check,
      ExportNamedDeclaration: check,
      ExportAllDeclaration: check,
      ImportExpression: check,
    };
  },
};

/** One claim about the system, made by platform/; anything else that reads the real one would contradict it. */
const realSystem = {
  meta: { type: 'problem' },
  create(context) {
    const file = path.relative(root, context.filename).split(path.sep).join('/');
    if (!/^(main|bridge|renderer)\//.test(file) || isTest(file)) return {};
    return {
      MemberExpression(node) {
        const object = node.object?.name;
        const property = node.property?.name;
        if ((object === 'process' || object === 'os') && (property === 'platform' || property === 'arch')) {
          context.report({
            node,
            message: `Read the system from the host port, not from ${object}.${property}.`,
          });
        }
      },
    };
  },
};

export default { meta: { name: 'ostrel' }, rules: { imports, 'real-system': realSystem } };
