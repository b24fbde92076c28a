/** The parts of the data folder as they are told; the browser's own folders count as a few of them. */
const FOLDERS = {
  harness: ['harness'],
  workspaces: ['workspaces'],
  private: ['private'],
  logs: ['logs'],
  localdata: ['collaborative-cache'],
  projection: ['agent-projection'],
  voice: ['voice-models'],
  media: ['media'],
  update: ['update-install'],
  cache: [
    'cache',
    'code cache',
    'gpucache',
    'dawncache',
    'dawngraphitecache',
    'dawnwebgpucache',
    'grshadercache',
    'graphitedawncache',
    'shadercache',
    'component_crx_cache',
    'extensions_crx_cache',
  ],
  storage: [
    'local storage',
    'session storage',
    'indexeddb',
    'blob_storage',
    'shared dictionary',
    'sharedstorage',
    'webstorage',
    'databases',
    'service worker',
    'file system',
    'shared_proto_db',
  ],
  crashpad: ['crashpad'],
  network: ['network'],
  other: [],
} as const satisfies Record<string, readonly string[]>;

export type ProfileArea = keyof typeof FOLDERS;

/**
 * Keeps the order in which the keys are written above, and the folder events are recorded in this
 * order.
 */
export const AREA_ORDER = Object.keys(FOLDERS) as readonly ProfileArea[];

/**
 * Turns the table round, from folder name to area. The empty list of 'other' adds no entry, so
 * that area is reached only as a fallback.
 */
const AREAS: ReadonlyMap<string, ProfileArea> = new Map(
  AREA_ORDER.flatMap((area) => FOLDERS[area].map((folder) => [folder, area] as const)),
);

export function profileAreaForFolder(name: string): ProfileArea {
  // The table holds lower-case names, so the name is lowered first: GPUCache gives 'cache', while
  // an unlisted Foo gives 'other'.
  return AREAS.get(name.toLowerCase()) ?? 'other';
}
