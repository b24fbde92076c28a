/*
 * Runs the fetch action against a fake bridge that reports each requested path as downloaded. Each
 * row gives the paths passed in and the paths the bridge should see, with null where the call must
 * fail before a request goes out.
 */
import { expect, test } from 'vitest';
import { loadPlugin, startBridge } from '../testing/plugin.ts';

test.each([
  [Array.from({ length: 3 }, () => 'Reports/a.md'), ['Reports/a.md']],
  [undefined, null],
  [['../a.md'], null],
  [['/a.md'], null],
])(
  'a fetch of cloud files asks for each path once, and only for paths inside the folder (%#)',
  async (paths, asked) => {
    const bridge = await startBridge();
    bridge.answers['project_files.fetch'] = (request) => ({
      downloaded: request.paths,
      failed: [],
      missing: [],
    });
    const { call } = await loadPlugin(bridge);
    const outcome = await call('project_files', { action: 'fetch', paths }).catch(
      (error: Error) => error.message,
    );
    if (asked === null) expect(outcome).toMatch(/^Give fetch 1 to 50 file paths/);
    // toMatchObject also compares array lengths, so the empty list proves that nothing was sent.
    expect(bridge.requests.filter(({ action }) => action === 'project_files.fetch')).toMatchObject(
      asked ? [{ paths: asked }] : [],
    );
  },
);
