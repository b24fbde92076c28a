import path from 'node:path';
import process from 'node:process';
import { zstdCompressSync } from 'node:zlib';
import type { PlanCliId } from '../../main/contracts/ipc/plan-providers.ts';
import {
  DEVELOPMENT_PLAN_TOOLS_VARIABLE,
  developmentSignatureLine,
  type DevelopmentPlanTools,
  type PlanCliRelease,
} from '../../main/contracts/plans/releases.ts';
import { sha256 } from '../../main/support/digest.ts';
import type { Backend } from '../backend/main.ts';
import { PLAN_SIGN_IN_PATH } from '../backend/sign-in/pages/plan-sign-in.ts';
import type { UpdateFeedServer } from './feed.ts';

const AGENTS = path.join(import.meta.dirname, '../plan-agents');
/** An agent starts anew for every turn, and would spend most of that on compiling itself. */
const COMPILED = path.join(import.meta.dirname, '../../node_modules/.cache/plan-agents');
const PLATFORM = 'darwin-arm64';
const SIGNER = { appleTeamId: 'STANDIN001', windowsSubject: 'Ostrel stand-ins' };

type Addresses = Pick<Backend, 'origin' | 'webOrigin'>;

const quoted = (word: string) => `'${word.replaceAll("'", String.raw`'\''`)}'`;
const pinned = (content: Buffer) => ({ bytes: content.length, sha256: sha256(content) });

/** Offers the stand-in agents for download. Returns the settings that make a development build pin them. */
export function publishPlanTools(
  feed: UpdateFeedServer,
  backend: Addresses,
): Readonly<Record<string, string>> {
  const tools: DevelopmentPlanTools = {
    releases: {
      'claude-code': publish(feed, backend, 'claude-code', 'claude', 'identity'),
      codex: publish(feed, backend, 'codex', 'codex', 'zstd'),
    },
    platform: PLATFORM,
    libraryPath: path.join(AGENTS, 'claude/library.ts'),
    signInPage: backend.webOrigin + PLAN_SIGN_IN_PATH,
  };
  return { [DEVELOPMENT_PLAN_TOOLS_VARIABLE]: JSON.stringify(tools) };
}

function publish(
  feed: UpdateFeedServer,
  { origin }: Addresses,
  id: PlanCliId,
  fileName: string,
  encoding: 'identity' | 'zstd',
): PlanCliRelease {
  const command = [process.execPath, path.join(AGENTS, fileName, 'main.ts')].map(quoted).join(' ');
  // Listed under the launcher's path like a real tool, so that it is found when left over.
  const launcher = Buffer.from(
    `#!/bin/bash\nexport OSTREL_STANDIN_BACKEND=${quoted(origin)} NODE_COMPILE_CACHE=${quoted(COMPILED)}\nexec -a "$0" ${command} "$@"${developmentSignatureLine(SIGNER)}`,
  );
  const binary = { fileName, ...pinned(launcher) };
  const download = encoding === 'zstd' ? zstdCompressSync(launcher) : launcher;
  const url = new URL(`/plan-tools/${id}`, feed.url);
  feed.publish(url.pathname, download);
  return {
    id,
    // Another checkout or backend makes another launcher, which must not read as a damaged copy of this one.
    version: `0.1.${Number.parseInt(binary.sha256.slice(0, 4), 16)}`,
    redirectHosts: [],
    signer: SIGNER,
    platforms: { [PLATFORM]: { url: url.href, ...pinned(download), encoding, binary } },
  };
}
